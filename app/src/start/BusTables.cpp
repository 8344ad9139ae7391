/*
 * Turns the boards listed in the configuration into the Slave and Broadcast tables and the
 * master's two address masks. init_Variables_Slaves counts the active boards, allocates exactly
 * that many entries, fills and sorts them. init_Variables_Broadcasts must follow, since it groups
 * the finished entries by interface and board type, and update_DeviceFile comes last, once the
 * interfaces have descriptors. Errors in the configuration come back as a status, whereas a failed
 * allocation ends the start at once.
 */
#include "start/BusTables.h"
#include "Files.h"
#include "Log.h"
#include "comm/CanFraming.h"
#include "config/Settings.h"
#include "config/Slaves.h"
#include "records/Trouble.h"
#include <new>
#include <utility>
#include <vector>

namespace {
constexpr i32 BAD_DEVICE = -898, MAX_SLAVES = 255;
// Both bits are required: a State of 7 counts as active, a State of 1 or 2 does not.
constexpr u8 ACTIVE = 3; // in use, and started by the loader

[[noreturn]] void end_OutOfMemory(const char* text) {
    LOG_ERROR("%s", text);
    end_Start(-1);
}

// Logs the original status, then reports a missing markup as damage, because the callers treat
// that section as mandatory.
i32 log_Status(i32 status) {
    LOG_ERROR("Erreur : Status = %i", status);
    return status == XML_RET_MARKUP_NOT_FOUND ? XML_RET_DAMAGED : status;
}

i32 read_Slave(T_Slave* slave) {
    char device[200] = "";
    i32 status = read_AttributeContent_Int(&Config, "Index", &slave->Index);
    if (status == 0) status = read_AttributeContent_String(&Config, "Device", device);
    if (status == 0) {
        const i32 index = get_DeviceIndex(device);
        if (index < 0) {
            LOG_ERROR("Erreur : Device inconnu : %s", device);
            return BAD_DEVICE;
        }
        slave->Device = static_cast<u8>(index);
        status = read_AttributeContent_Byte(&Config, "AdFn", &slave->AdFn);
    }
    if (status == 0) {
        status = read_AttributeContent_Byte(&Config, "AdFnBN", &slave->AdFnBN);
        // AdFnBN may be left out; the field then keeps the value it had before the call.
        if (status == XML_RET_ATTR_NOT_FOUND) status = 0;
    }
    if (status == 0) status = read_AttributeContent_Int(&Config, "CommentNum", &slave->CommentNum);
    if (status == 0) return 0;
    log_Status(status);
    return XML_RET_DAMAGED;
}

// Mask is left out on purpose: it belongs to the position, so bit k still means entry k after
// sorting. Broadcast and File are not swapped either, as they are filled in after the sort.
void swap_Slave(T_Slave* a, T_Slave* b) {
    if (a == b) return;
    std::swap(a->Index, b->Index);
    std::swap(a->Device, b->Device);
    std::swap(a->AdFn, b->AdFn);
    std::swap(a->AdFnBN, b->AdFnBN);
    std::swap(a->CommentNum, b->CommentNum);
}

// Boards of one interface together, in the order in which the interfaces first occur; then each run by Index.
void sort_Slaves() {
    i32 first = 0, smallest = 32767;
    for (i32 i = 1; i < NbSlaves; ++i)
        if (Slave[i].Index < smallest) {
            smallest = Slave[i].Index;
            first = i;
        }
    if (first) swap_Slave(&Slave[first], &Slave[0]);

    for (i32 i = 0; i < NbSlaves;) {
        // Gathers the boards of this interface behind entry i. For interfaces A B A B, entry 2 is
        // swapped with entry 1, which gives A A B B with LastSlave = 1; the next round starts at
        // entry 2.
        T_Device& device = Device[Slave[i].Device];
        device.FirstSlave = device.LastSlave = i;
        for (i32 j = i + 1; j < NbSlaves; ++j)
            if (Slave[j].Device == Slave[i].Device) swap_Slave(&Slave[j], &Slave[++device.LastSlave]);
        i = device.LastSlave + 1;
    }
    for (i32 n = 0; n < NB_INTERFACES - 1; ++n) // the keys keep their order
        for (i32 p = Device[n].FirstSlave; p >= 0 && p < Device[n].LastSlave; ++p) {
            i32 least = p;
            for (i32 i = p + 1; i <= Device[n].LastSlave; ++i)
                if (Slave[i].Index < Slave[least].Index) least = i;
            swap_Slave(&Slave[least], &Slave[p]);
        }
}
}

i32 init_Variables_Master() {
    ConfigCursor cursor;
    my_assert(Config.Length >= 0);
    i32 status = find_Path({"Master"});
    if (status) return log_Status(status);
    i32 nb = 0;
    // The children are asked for before the first interface; after that the loop runs until
    // find_Markup fails. Once one interface has been read, that failure counts as the normal end.
    while (has_Children() || nb) {
        status = find_Markup(&Config, "Interface", "Master");
        if (status) break;
        char device[200] = "";
        read_AttributeContent_String(&Config, "Device", device);
        if (!begins_with(device, DEVICE_Names[CAN_A])) {
            LOG_ERROR("Erreur : Device inconnu : %s", device);
            return BAD_DEVICE;
        }
        u8 function = 0, board = 0;
        status = read_AttributeContent_Byte(&Config, "AdFn", &function);
        status += read_AttributeContent_Byte(&Config, "AdFnBN", &board);
        if (status) {
            log_Status(status);
            return XML_RET_DAMAGED;
        }
        // The two entries carry board and function in opposite argument pairs. With several
        // interfaces the last one read stays in force.
        Master[0] = make_CanA_IdMask(0, 0, board, function);
        Master[1] = make_CanA_IdMask(board, function, 0, 0);
        ++nb;
    }
    return nb ? 0 : XML_RET_DAMAGED;
}

i32 init_Variables_Slaves() {
    ConfigLock lock(mutex_Config);
    my_assert(Config.Length >= 0);
    i32 nb = 0;
    SlaveDefs count;
    while (count.next()) {
        u8 state = 0;
        const i32 status = read_AttributeContent_Byte(&Config, "State", &state);
        if (status) return log_Status(status);
        nb += (state & ACTIVE) == ACTIVE;
    }
    // Running out of entries is the normal end of the count; another status means that the list
    // could not be read through.
    if (count.status != XML_RET_MARKUP_NOT_FOUND) return log_Status(count.status);
    if (nb == 0) {
        LOG_ERROR("Error : pas de salve actif");
        return XML_RET_DAMAGED;
    }
    if (nb > MAX_SLAVES) {
        LOG_ERROR("Error : %i slaves, at most %i", nb, MAX_SLAVES);
        return XML_RET_DAMAGED;
    }

    my_assert_Text(Slave == nullptr, "Slave == ((void *)0)");
    Slave = new (std::nothrow) T_Slave[static_cast<size_t>(nb)];
    if (!Slave) end_OutOfMemory("Allocation : Slave");
    NbSlaves = nb;
    SlaveDefs def;
    // Inactive entries are passed over without advancing i, so the table has no gaps, and i < nb
    // keeps the writes inside the array.
    for (i32 i = 0; i < nb && def.next();) {
        u8 state = 0;
        read_AttributeContent_Byte(&Config, "State", &state);
        if ((state & ACTIVE) != ACTIVE) continue;
        // Entry 5 gets mask 32. From entry 64 on the mask is 0, since shifting a 64-bit value that
        // far is undefined.
        Slave[i].Mask = i < NB_SLAVE_MASKS ? u64{1} << i : 0;
        const i32 status = read_Slave(&Slave[i]);
        if (status) return status;
        ++i;
    }
    sort_Slaves();
    return 0;
}

void init_Variables_Broadcasts() {
    std::vector<T_Broadcast> groups(NB_INTERFACES);
    for (i32 n = 0; n < NB_INTERFACES; ++n) groups[static_cast<size_t>(n)].Device = static_cast<u8>(n);
    for (i32 i = 0; i < NbSlaves; ++i) {
        T_Slave& slave = Slave[i];
        if (slave.Device == NO_INTERFACE) continue;
        groups[0].Mask |= slave.Mask;
        groups[slave.Device].Mask |= slave.Mask;
        if (!slave.Mask) continue; // beyond the 64th: cannot be addressed, belongs to no group
        // The search starts behind the interface groups, which must keep their fixed places. Three
        // boards of one interface with AdFn 4, 4, 7 open two groups, and the first two boards
        // share one.
        size_t k = NB_INTERFACES;
        while (k < groups.size() && (groups[k].Device != slave.Device || groups[k].AdFn != slave.AdFn)) ++k;
        if (k == groups.size()) {
            groups.emplace_back();
            groups[k].Device = slave.Device;
            groups[k].AdFn = slave.AdFn;
        }
        groups[k].Mask |= slave.Mask;
        slave.Broadcast = static_cast<i32>(k);
    }
    my_assert_Text(Broadcast == nullptr, "Broadcast == ((void *)0)");
    Broadcast = new (std::nothrow) T_Broadcast[groups.size()];
    if (!Broadcast) end_OutOfMemory("Allocation : Broadcast");
    NbBroadcasts = static_cast<i32>(groups.size());
    for (size_t k = 0; k < groups.size(); ++k) Broadcast[k] = groups[k];
}

void update_DeviceFile() {
    for (i32 n = 1; n < NB_INTERFACES; ++n) {
        const i32 file = Device[n].File;
        Broadcast[n].File = file;
        // For an interface that is not open, its own group takes the negative descriptor while its
        // boards and type groups keep their previous File.
        if (file < 0) continue;
        for (i32 k = NB_INTERFACES; k < NbBroadcasts; ++k)
            if (Broadcast[k].Device == n) Broadcast[k].File = file;
        for (i32 i = 0; i < NbSlaves; ++i)
            if (Slave[i].Device == n) Slave[i].File = file;
    }
}
