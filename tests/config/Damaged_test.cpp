// A damaged "config.txt", as a failing storage, an editor or a power cut may leave it. Reading it may fail with a
// status or with an assertion, but must not crash.
#include "Fixture.h"
#include "carriage/SecuritySettings.h"
#include "common/Damage.h"
#include "config/Carriage.h"
#include "config/Components.h"
#include "config/Machine.h"
#include "config/NeedleBed.h"
#include "config/Ramps.h"
#include "config/Slaves.h"
#include "config/Systems.h"
#include "screens/production/LastWork.h"
#include "start/BusTables.h"

namespace {
void forget_Tables() {
    delete[] Slave;
    delete[] Broadcast;
    Slave = nullptr;
    Broadcast = nullptr;
    NbSlaves = NbBroadcasts = NbComponents = 0;
    remove(CRASH_MARKER);
}

void use_All() {
    if (init_Variables_Master() || init_Variables_Slaves()) return; // the start ends here
    init_Variables_Broadcasts();
    init_Variables_Machine();
    init_Variables_NeedleBed();
    init_Variables_System();
    init_Variables_Carriage();
    init_Variables_Components();
    init_Variables_Knit();
    init_Variables_Security();
    for (const char* ramp : MOT_RAMP_TABLE_Names) {
        T_MotRampParams params = {};
        ConfigCursor cursor;
        if (find_Path({"Ramps", ramp}) == 0) get_Mot_Ramp_Params(params);
    }
    for (i32 id = 0; id >= 0 && id < NbComponents; ++id) id = get_ID_St_in_Group(id, 3, 1, nullptr);
    update_Variables_Machine();
    update_Variables_NeedleBed();
    update_Variables_System();
    update_Variables_Carriage();
    insert_Component(TRAP_R_ENC, CAR_INIT, "IO", "IN", 1);
    insert_const_ramp(CAR_MOT_RAMP_AUTO_2, CAR_MOT_RAMP_ERR, 10, 4);
    remove_Component(COVER_SEC);
    find_or_insert_board(&Config,
                         {"a", "b", "1", "cana", "6", "4", "1", "17", "1", 5, "8", "M", "1", "5", "3"},
                         YF_1_ENC, YARN_FEEDER_SEC_1);
}

bool is_Quiet(const std::string& text) { // false: an assertion has failed
    forget_Tables();
    catch_Asserts();
    write_File("/home/user/damaged.txt", text);
    close_RamFile(&Config);
    try {
        if (open_ConfigFile(&Config, "/home/user/damaged.txt") == 0) use_All();
    } catch (const Broken&) {
        return false;
    }
    return true;
}
}

TEST(Damaged, RandomDamage) {
    const std::string machine = read_File(CONFIG_FILE);
    ASSERT_TRUE(is_Quiet(machine));
    EXPECT_GT(open_Damaged(machine, 200, is_Quiet), 50); // most damage hits a value or a comment
}

// A start with a damaged file does not change the stored file.
TEST(Damaged, StoredFileSurvives) {
    std::string text = read_File(CONFIG_FILE);
    text.resize(text.size() / 2);
    write_File(CONFIG_FILE, text);
    ASSERT_EQ(open_ConfigFile(&Config, CONFIG_FILE), 0);
    EXPECT_EQ(find_Path({"Missing"}), XML_RET_DAMAGED);
    EXPECT_EQ(Config.Data, nullptr);
    Config.Modified = 1;
    EXPECT_EQ(update_ConfigFile(), XML_RET_NO_FILE);
    EXPECT_EQ(read_File(CONFIG_FILE), text);
}
