"""The pictures of menus, dialogs, messages and bars in the picture pack."""
from pack import *


def icon_key(name, w, h, size, kind="light", y=None, accent=None):
    def draw(ink):
        return icon(name, ink, (w - size) / 2, (h - size) / 2 if y is None else y, size, accent if ink in (INK, WHITE) else None)
    return keys(w, h, kind, draw)


# --- Menus, function keys, general buttons ----------------------------------------------------------------------

MAIN_W, MAIN_H, SUB_W, SUB_H, FN_W, FN_H = 98, 86, 76, 44, 110, 40

for i, name in enumerate(["work", "program", "production", "service", "settings", "machine"]):
    put(912 + i * MAIN_W, 1744, MAIN_W, 3 * MAIN_H, icon_key(name, MAIN_W, MAIN_H, 46, "dark", 10, "#ffc24a"))

for i, name in enumerate(["knitting", "auto-start", "press-on", "press-off", "panel-end", "yarning", "carriage"]):
    put(4 + i * SUB_W, 0, SUB_W, 3 * SUB_H, icon_key(name, SUB_W, SUB_H, 24, "light", 3, BLUE))
put(1433, 1465, SUB_W, 3 * SUB_H, icon_key("knit-off", SUB_W, SUB_H, 24, "light", 3, BLUE))
for menu in range(1, 6):  # the entries of the other main menus have captions only
    put(4, menu * 3 * SUB_H, SUB_W, 3 * SUB_H, keys(SUB_W, SUB_H))


def run_key(name, color):
    def state(i):
        fill = (f"url(#{color})", {"green": "#0f5c25", "red": "#7d070c"}[color], "#aab4be")[i]
        return (rect(1, 1, SUB_W - 2, SUB_H - 2, fill, 6, WHITE if i == 1 else SLATE_DARK, 2 if i == 1 else 1)
                + icon(name, WHITE, SUB_W / 2 - 14, SUB_H / 2 - 14, 28))
    return "".join(at(0, i * SUB_H, state(i)) for i in range(3))


put(606, 15, SUB_W, 3 * SUB_H, run_key("play", "green"))
put(688, 15, SUB_W, 3 * SUB_H, run_key("stop", "red"))

put(912, 2008, FN_W, 3 * FN_H, keys(FN_W, FN_H))
row(192, 220, 20, 24, [icon(name, INK, 0, 2, 20, BLUE) for name in ["power", "save", "load", "edit", "check", "user"]], 23)

put(600, 366, 60, 180, keys(60, 60))
put(604, 668, 30, 123, icon_key("up", 30, 41, 18))
put(640, 668, 30, 123, icon_key("down", 30, 41, 18))
put(516, 684, 80, 108, keys(80, 36, "dark"))

# --- Dialogs, lists, on-screen keyboard -------------------------------------------------------------------------

DIALOG = "#f4f6f8"  # the value dialogs write on it in the same colour


def frame(w, h, body, edge, band):
    return (rect(1, 1, w - 2, h - 2, body, 7, edge, 2) + path(f"M2 10v-2a6 6 0 0 1 6 -6h{w - 16}a6 6 0 0 1 6 6v2z", fill=band))


put(174, 375, 91, 72, frame(91, 72, DIALOG, SLATE_DARK, SLATE))
put(176, 450, 89, 73, frame(89, 73, "#a5141a", "#5d0c10", "#5d0c10"))
put(88, 251, 79, 117, keys(79, 39, "dark"))
put(172, 251, 79, 117, keys(79, 39, "alarm"))
put(100, 1056, 40, 42, rect(1, 2, 38, 39, STEEL, 6) + rect(1, 1, 38, 38, "#fbfcfd", 6, LINE))
put(141, 1056, 39, 42, rect(.5, .5, 38, 41, WHITE, 3, LINE))
put(181, 1056, 39, 42, rect(1, 1, 37, 40, PAGE, 5, LINE, 2))
put(99, 1105, 104, 108, keys(104, 36))

put(605, 159, 45, 90, "".join(at(0, 45 * i, key(45, 45, i, "night")) for i in range(2)))
put(654, 159, 55, 80, "".join(at(0, 40 * i, key(55, 40, i, "night")) for i in range(2)))
put(712, 159, 110, 80, "".join(at(0, 40 * i, key(110, 40, i, "night")) for i in range(2)))
put(521, 1322, 275, 80, "".join(at(0, 40 * i, key(275, 40, i, "night")) for i in range(2)))

# Value selector: a white field between two keys; check box; scroll bar
put(743, 1409, 66, 110, rect(.5, .5, 65, 109, "url(#light)", 4, LINE) + rect(1, 35, 64, 42, WHITE) + rect(1, 35, 64, 1, LINE)
    + rect(1, 76, 64, 1, LINE))
put(579, 1495, 158, 42, rect(.5, .5, 157, 41, "url(#light)", 5, LINE) + rect(51, 1, 56, 40, WHITE) + rect(51, 1, 1, 40, LINE)
    + rect(106, 1, 1, 40, LINE))
for x, name, ink in (651, "up", SOFT), (674, "down", SOFT), (697, "up", BLUE_DARK), (720, "down", BLUE_DARK):
    put(x, 1419, 22, 20, path("M11 3L20 17H2z" if name == "up" else "M11 17L20 3H2z", fill=ink))
for x, checked, ink in (517, True, STEEL), (562, False, INK), (607, True, BLUE):
    box = rect(3, 3, 34, 34, WHITE if ink != STEEL else "#e1e6ea", 5, SLATE if ink != STEEL else SOFT, 2)
    put(x, 1410, 40, 40, box + (path("M10 21L17.5 28.5L31 11", stroke=ink, width=5) if checked else ""))
scroll = [rect(1, 0, 28, 432, "#d5dce2", 6, SOFT) + path("M15 5l7 8h-14z", fill=SLATE) + path("M15 427l7 -8h-14z", fill=SLATE),
          rect(1, 0, 28, 432, SLATE, 0) + "".join(rect(8, y, 14, 1, STEEL) for y in range(4, 430, 6)), rect(1, 0, 28, 432, ORANGE)]
row(717, 556, 30, 432, scroll)

# --- Icons of messages and of the header -----------------------------------------------------------------------

for x, y, name in ((670, 250, "warning"), (720, 250, "picker"), (770, 250, "load-up"), (670, 300, "bolt"), (670, 350, "hand"),
                   (720, 350, "take-down"), (670, 400, "air"), (720, 400, "cover"), (670, 450, "needles"), (720, 450, "yarning")):
    put(x, y, 49, 43, icon(name, WHITE, 5, 2, 39))
put(200, 165, 44, 44, icon("warning", WHITE, 1, 1, 42))
put(773, 350, 44, 44, icon("oil", WHITE, 1, 1, 42))

HEADER_INK = "#ffd479"
for y, name in ((306, "power"), (360, "clock"), (386, "oil"), (435, "saved"), (460, "flag"), (485, "repeat-exit")):
    put(565, y, 24, 24, icon(name, HEADER_INK, 1, 1, 22))
# Network: not there, searching, connected, working; the mark tells them apart.
for y, mark in ((204, "no"), (228, "ask"), (252, "yes"), (276, "gear"), (336, None)):
    put(565, y, 24, 24, icon("network", WHITE, 0, 0, 20) + (at(12, 12, MARKS[mark], .5) if mark else ""))
bulb = icon("bulb", "#ffe9a8", 9, 8, 40)
rays = "".join(line(29 + 24 * c, 24 + 21 * s, 29 + 27 * c, 24 + 24 * s, "#ffd95e", 2.5)
               for c, s in ((-1, 0), (1, 0), (-.7, -.7), (.7, -.7), (0, -1)))
LAMP = rect(1, 1, 56, 55, "#263748", 8, SLATE_LIGHT)
put(1310, 267, 58, 57, LAMP + circle(29, 23, 13, "#ffd95e") + bulb + rays)
put(1310, 324, 58, 57, LAMP + icon("bulb", STEEL, 9, 8, 40))


def spinner(k):
    dots = []
    for i in range(8):
        x, y = ((0, -9), (6.4, -6.4), (9, 0), (6.4, 6.4), (0, 9), (-6.4, 6.4), (-9, 0), (-6.4, -6.4))[i]
        age = (k - i) % 8
        dots.append(circle(13 + x, 13 + y, 3 - age * .2, BLUE if age == 0 else ("#3e8fca", "#6daad6", "#93bfde", "#adcbe2",
                                                                              "#bfd3e2", "#c8d6e1", "#d0dae2")[age - 1]))
    return rect(0, 0, 26, 26, PAGE) + "".join(dots)


row(180, 604, 26, 26, [spinner(k) for k in range(8)])

# --- Pictures of the icon grid ----------------------------------------------------------------------------------


def grid(x, y, name, size=48):
    if name:
        put(x, y, size, size, icon(name, SLATE_DARK, 3, 3, 42, BLUE))


FIVE = (272, 320, 368, 416, 465)
for y, names in ((444, ["storage", "usb", "server", "network-work", "folder"]),
                 (394, ["boards", "statistics", "save", "backup", "processor"]),
                 (339, ["trash", "network", "settings", "globe", "globe"]), (495, ["usb-no-driver", "usb-none", "network-setup"])):
    for x, name in zip(FIVE, names):
        grid(x, y, name)
for x, names in ((1200, ["cams", "picker", "take-down", "carriage", "blow"]), (1250, ["globe", "load-up", "sinker", "relay", "globe"]),
                 (1300, ["globe", "trap", "guide-gear"]), (1475, ["feeder-gear", "length", "selector", "motor-gear", "sensor"])):
    for i, name in enumerate(names):
        grid(x, 500 + 50 * i, name, 49 if x < 1400 and name != "globe" else 48)


def stripes(colors, across=False):
    n = len(colors)
    return "".join(rect(i * 41 / n, 0, 41 / n + .1, 22, c) if across else rect(0, i * 22 / n, 41, 22 / n + .1, c)
                   for i, c in enumerate(colors))


def star(x, y, r, color):
    points = " ".join(f"{x + r * a:.2f},{y + r * b:.2f}" for a, b in (
        (0, -1), (.22, -.31), (.95, -.31), (.36, .12), (.59, .81), (0, .38), (-.59, .81), (-.36, .12), (-.95, -.31), (-.22, -.31)))
    return tag("polygon", points=points, fill=color)


FLAGS = [
    stripes(["#0055a4", WHITE, "#ef4135"], True),
    rect(0, 0, 41, 22, "#012169") + path("M0 0L41 22M41 0L0 22", stroke=WHITE, width=5) + path("M0 0L41 22M41 0L0 22", stroke="#c8102e", width=2)
    + path("M20.5 0v22M0 11h41", stroke=WHITE, width=7) + path("M20.5 0v22M0 11h41", stroke="#c8102e", width=4),
    stripes(["#009246", WHITE, "#ce2b37"], True),
    rect(0, 0, 16, 22, "#046a38") + rect(16, 0, 25, 22, "#da291c") + circle(16, 11, 4.5, "#ffe900") + circle(16, 11, 2.5, WHITE, "#da291c"),
    rect(0, 0, 41, 22, "#aa151b") + rect(0, 5.5, 41, 11, "#f1bf00") + rect(9, 8, 5, 6, "#aa151b", 1),
    stripes(["#000000", "#dd0000", "#ffce00"]),
    rect(0, 0, 41, 22, "#e30a17") + circle(15, 11, 6, WHITE) + circle(16.7, 11, 4.8, "#e30a17") + star(23, 11, 3.2, WHITE),
    rect(0, 0, 41, 22, "#de2910") + star(8, 8, 4.5, "#ffde00") + star(15, 3.5, 1.6, "#ffde00") + star(17.5, 7, 1.6, "#ffde00")
    + star(17.5, 11, 1.6, "#ffde00") + star(15, 14.5, 1.6, "#ffde00"),
    stripes([WHITE, "#0039a6", "#d52b1e"]),
    stripes([WHITE, "#dc143c"]),
    stripes([WHITE, "#d7141a"]) + path("M0 0L20 11L0 22z", fill="#11457e"),
]
for i, body in enumerate(FLAGS):
    put(420 + i % 3 * 47, 548 + i // 3 * 28, 47, 28, at(3, 3, body) + rect(2.5, 2.5, 42, 23, r=1, stroke=LINE))

# --- Bars and marks ---------------------------------------------------------------------------------------------


def gauge(fill, edge):
    ticks = "".join(line(3, y, 9 if i % 5 else 14, y, edge, 1) for i, y in enumerate(range(1, 242, 12)))
    return rect(.5, .5, 29, 241, fill, 0, edge) + ticks


row(81, 536, 30, 242, [gauge("#f7f9fa", LINE), gauge("#4ba3dc", BLUE_DARK), gauge("#f2b04a", "#8a5200")])
put(189, 762, 70, 13, rect(0, 4, 30, 5, INK, opacity=.25) + path("M35 1v11l-8 -5.5z", fill=INK) + rect(0, 5.5, 30, 2, INK))
put(175, 762, 14, 13, path("M2 2.5l11 4l-11 4z", fill=ORANGE, stroke="#8a5200", width=1))
column(176, 666, 327, 25, [rect(.5, .5, 326, 24, "#f7f9fa", 4, LINE), rect(.5, .5, 326, 24, "url(#blue)", 4, BLUE_DARK),
                           rect(.5, .5, 326, 24, AMBER, 4, "#8a5200")])


def needle_bed(part):
    fill, ink, edge = (("url(#metal)", "#74838f", "#5d6b78"), ("#4ba3dc", WHITE, BLUE_DARK), ("#f2b04a", "#8a5200", "#8a5200"))[part]
    ends = "".join(rect(x, 8, 112, 49, "url(#dark)", 5, SLATE_DARK) + "".join(rect(x + 14 + 22 * i, 16, 12, 33, SLATE_DARK, 3)
                   for i in range(4)) for x in (.5, 547.5))
    needles = "".join(rect(113 + 7 * i + 3, 9, 1.5, 47, ink) for i in range(62))
    return ends + rect(113, 2, 434, 61, fill) + needles + rect(113, 2, 434, 2, edge) + rect(113, 61, 434, 2, edge)


column(0, 800, 660, 65, [needle_bed(i) for i in range(3)])

# Marks stand on the needle they name: their pole is at the bed's side of the picture.
put(274, 743, 20, 20, rect(0, 0, 2, 20, INK) + path("M2 1h15l-4 4.5l4 4.5h-15z", fill=BLUE))
put(254, 743, 20, 20, rect(18, 0, 2, 20, INK) + path("M18 1h-15l4 4.5l-4 4.5h15z", fill=BLUE))
for x, right, edit in ((334, True, False), (294, False, False), (414, True, True), (374, False, True)):
    pole, flag = (rect(0, 0, 2, 18, INK), "M2 8h15l-4 4.5l4 4.5h-15z") if right else (rect(38, 0, 2, 18, INK), "M38 8h-15l4 4.5l-4 4.5h15z")
    pencil = rect(20.5 if right else .5, .5, 19, 18, WHITE, 3, BLUE) + icon("edit", INK, 22 if right else 2, 2, 15, BLUE) if edit else ""
    put(x, 743, 40, 57, pole + path(flag, fill=ORANGE) + pencil)

put(3, 997, 628, 2, rect(0, 0, 628, 1, LINE) + rect(0, 1, 628, 1, WHITE))
put(210, 1110, 2, 4, rect(0, 0, 1, 4, LINE) + rect(1, 0, 1, 4, WHITE))
put(210, 1191, 2, 4, rect(0, 0, 1, 4, LINE) + rect(1, 0, 1, 4, WHITE))
put(506, 1451, 220, 31, rect(.5, .5, 219, 30, BADGE, 4, "#b87c1a"))
put(529, 1509, 16, 20, icon("clock", INK, 0, 2, 16))
put(529, 1532, 32, 23, icon("knitting", INK, 4, 0, 23, BLUE))
put(610, 260, 15, 15, circle(7.5, 7.5, 7, GREEN) + path("M4 8l2.5 2.5l4.5 -5.5", stroke=WHITE, width=2))
put(625, 260, 15, 15, rect(.5, .5, 14, 14, RED, 2) + path("M4.5 4.5l6 6M10.5 4.5l-6 6", stroke=WHITE, width=2))
put(610, 280, 24, 15, path("M1 7.5l9 -7v4h13v6h-13v4z", fill=SLATE))
put(634, 280, 24, 15, path("M23 7.5l-9 -7v4h-13v6h13v4z", fill=SLATE))
put(422, 224, 22, 22, icon("power", GREEN, 1, 1, 20))
put(444, 224, 22, 22, circle(11, 11, 8, stroke=SLATE, width=2.5) + line(5.5, 16.5, 16.5, 5.5, SLATE, 2.5))
# The yarn picker goes up, half-way down, and home to its base.
for x, arrow in ((467, "M9.5 17v-14M5 7l4.5 -4.5l4.5 4.5"), (486, "M9.5 1v10M5 7l4.5 4.5l4.5 -4.5"), (505, "M9.5 1v15M5 12l4.5 4.5l4.5 -4.5")):
    put(x, 224, 19, 22, rect(2, 18, 15, 3, SLATE) + path(arrow, stroke=BLUE, width=2.5))
