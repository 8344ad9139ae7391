#pragma once
// Yarn guides as a configuration text describes them: gauge 12, 4 counts a needle, 616 needles, first trap 91 mm
// right and 50 mm left of the bed.
#include "config/Components.h"
#include "config/Fixture.h"
#include "devices/yarn/YarnGuides.h"
#include "devices/yarn/YarnTraps.h"
#include "records/Machine.h"
#include "records/Sides.h"
#include <map>

// `guides`: attributes by number; those up to `right` are called 1R, 2R .., the others 1L, 2L ..
inline void make_Guides(const std::string& conf, i32 nb, i32 right,
                        const std::map<i32, std::string>& guides = {}, const std::string& constants = "") {
    exit_Variables_YarnGuides();
    Mc.Gauge = 12;
    Mc.NbNeedles = 616;
    System.Nb = 2;
    Cnt.Per_Needle = 4;
    Cnt.Half_Needle = 2;
    Cnt.Offset = 1200;
    Cnt.Pos_First = 1204;
    Cnt.Pos_Last = 3664;
    Cnt.Pos_Sel_End = 4000;
    for (T_Component& component : Component) component.Mask = 1;
    Component[TRAP_MOT_R_MVT].Mask = Component[TRAP_MOT_L_MVT].Mask = 0; // no trap units
    NbComponents = NB_COMPONENT_NAMES;
    std::string text = "<YarnGuides>\n<Conf Nb=\"" + std::to_string(nb) + "\" Nb_R=\"" +
                       std::to_string(right) + "\" " + conf + "/>\n<Const " + constants + "/>\n";
    for (i32 i = 1; i <= nb; i++) {
        const auto own = guides.find(i);
        const std::string attributes = own == guides.end() ? "" : own->second;
        text += "<YG" + std::to_string(i) + " ";
        if (attributes.find("Name=") == std::string::npos)
            text += "Name=\"" + std::to_string(i <= right ? i : i - right) + (i <= right ? "R" : "L") + "\" ";
        text += attributes + "/>\n";
    }
    set_Config(text +
               "</YarnGuides>\n<YarnTraps>\n<Conf With_OnBed=\"1\" Nb_R=\"12\" Nb_L=\"12\"/>\n"
               "<Const/>\n</YarnTraps>\n<Components>\n<YG1_MOT>\n<Conf/>\n</YG1_MOT>\n</Components>\n");
    init_Variables_YarnGuides();
    init_Variables_YarnTrap();
    init_Variables_YarnPick();
    calc_YG_PosPark();
}
constexpr char MOTORS[] = "With_Motor=\"1\" ";
