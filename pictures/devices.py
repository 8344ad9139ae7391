"""The pictures of the machine's devices in the picture pack, for the screens that show or command them.

Beds are seen from above or from the front; what works is blue or green and closed, what rests is white, what says
nothing is dotted.
"""
from pack import *

PLATE, EDGE = "#d8dfe6", "#5d6b78"
ASK = "M-4.5 -4a4.5 4.5 0 1 1 6 4q-1.5 .9 -1.5 3.2M0 7.6v.1"


def ask(x, y, scale=1.0):
    return at(x, y, path(ASK, stroke=ORANGE, width=2.8), scale)


def mirror(h, body):
    """Upside down, for the other bed."""
    return tag("g", body, transform=f"translate(0 {h}) scale(1 -1)")


def needles_up(x, y, w, h, step=6, color=EDGE):
    return "".join(rect(x + step * i + step / 2 - .8, y, 1.6, h, color) for i in range(int(w / step)))


def arrow(x1, y1, x2, y2, color=BLUE, width=3, head=7):
    """Straight arrow along an axis."""
    dx, dy = (x2 > x1) - (x2 < x1), (y2 > y1) - (y2 < y1)
    tip = f"M{x2 - head * dx - head * .8 * dy} {y2 - head * dy - head * .8 * dx}L{x2} {y2}L{x2 - head * dx + head * .8 * dy} {y2 - head * dy + head * .8 * dx}"
    return path(f"M{x1} {y1}L{x2} {y2}" + tip, stroke=color, width=width)


# --- Knitting systems: cams and sinkers ---------------------------------------------------------------------------
# In the 86 x 85 of a bed's system, from the gap outwards: sinkers (28), cam (26), room for the stitch value.


def bed_half():
    return rect(0, 0, 277, 86, "url(#metal)", 4, EDGE) + needles_up(0, 76, 277, 12, 6)


put(835, 5, 277, 242, bed_half() + at(0, 156, rect(0, 0, 277, 86, "url(#metal)", 4, EDGE) + needles_up(0, -2, 277, 12, 6)))


def cam(state):  # 0 not known, 1 out, 2 in; front bed, the gap is above
    plate = rect(.5, .5, 85, 84, PLATE, 3, "#a3afba")
    if state == 2:
        return plate + path("M17 54L31 31h24L69 54z", fill=BLUE, stroke=BLUE_DARK, width=2)
    shape = path("M23 54L33 41h20L63 54z", fill=WHITE if state else PLATE, stroke=EDGE if state else STEEL, width=2,
                 **({} if state else {"stroke_dasharray": "1 4"}))
    return plate + shape


for x, back in ((1281, False), (1195, True)):
    column(x, 5, 86, 85, [mirror(85, cam(i)) if back else cam(i) for i in range(3)])


def sinker(state):  # half a pair
    ground = rect(1, 1, 41, 27, PLATE)
    if state == 2:
        return ground + "".join(rect(5 + 13 * i, 3, 8, 23, GREEN, 2, "#0f5c25") for i in range(3)) + rect(3, 3, 37, 4, "#0f5c25")
    return ground + "".join(rect(5 + 13 * i, 12, 8, 14, WHITE if state else PLATE, 2, EDGE if state else STEEL, 1.5,
                                 stroke_dasharray=None if state else "2 3") for i in range(3))


for x, back in ((926, False), (840, True)):
    column(x, 800, 43, 85, [mirror(85, sinker(i)) if back else sinker(i) for i in range(3)])

column(1045, 816, 41, 17, [
    "",  # a machine without these motors
    rect(.5, .5, 40, 16, "#e1e6ea", 4, STEEL) + line(14, 8.5, 27, 8.5, STEEL, 3),
    rect(.5, .5, 40, 16, "#d5efdc", 4, GREEN) + circle(20.5, 8.5, 4.5, GREEN),
    rect(.5, .5, 40, 16, "#d5efdc", 4, GREEN)])

# The cams of systems with six rows each: every state covers the same shape, since it is painted over the last one.
ROWS = [(0, 140, 100, "M8 8h48v44l-24 40h-24z"), (140, 165, 115, "M32 12h126l-40 90h-60z"), (305, 120, 140, "M60 10l48 60l-48 60l-48 -60z"),
        (425, 190, 175, "M95 12l84 70v80h-168v-80z"), (615, 155, 115, "M6 12h120l-26 90h-60z"), (770, 140, 100, "M84 8h48v84h-24l-24 -40z")]
for x, w, h, shape in ROWS:
    cx, cy = {0: (32, 34), 140: (92, 50), 305: (60, 70), 425: (95, 110), 615: (68, 50), 770: (108, 34)}[x]
    column(x, 1608, w, h, [
        path(shape, fill="#f7efe6", stroke=ORANGE, width=3, stroke_dasharray="7 6") + ask(cx, cy, 1.6),
        path(shape, fill="#f7f9fa", stroke=STEEL, width=3),
        path(shape, fill=BLUE, stroke=BLUE_DARK, width=3) + path(f"M{cx - 10} {cy}l7 8l13 -16", stroke=WHITE, width=4),
        path(shape, fill="#fbd9da", stroke=RED, width=3) + path(f"M{cx - 8} {cy - 8}l16 16m0 -16l-16 16", stroke=RED, width=4)])
column(910, 1608, 10, 10, [circle(5, 5, 4, WHITE, ORANGE, 1.5), circle(5, 5, 4, WHITE, SLATE, 1.5), circle(5, 5, 4.7, GREEN),
                           path("M5 0L10 5L5 10L0 5z", fill=RED)])


def tab(selected, back):
    beds = "".join(rect(12, y, 41, 17, BLUE if own and selected else SLATE if own else "#d5dce2", 2, SLATE_DARK if own else STEEL)
                   for y, own in ((14, back), (36, not back)))
    return rect(2, 2, 61, 61, BLUE_PALE if selected else "url(#light)", 5, BLUE if selected else LINE, 3 if selected else 1) + beds


for selection in range(4):
    for system in range(2):
        for back in (True, False):
            put(920 + 130 * selection + 65 * system, 1608 if back else 1673, 65, 65, tab(selection == 2 * system + back, back))

# --- Carriage -----------------------------------------------------------------------------------------------------


def carriage(x, y, w, h, fill="url(#dark)", edge=SLATE_DARK):
    return rect(x, y, w, h, fill, 5, edge, 1.5) + (rect(x + 6, y + 5, w - 12, 3, WHITE, 1, opacity=.35) if fill != "none" else "")


for i, (left, empty) in enumerate(((True, False), (False, False), (True, True), (False, True))):
    body = carriage(20, 5, 30, 17, WHITE if empty else "url(#dark)") + rect(4, 24, 62, 3, EDGE)
    tip = path("M4 36l14 -9v5h48v8h-48v5z" if left else "M66 36l-14 -9v5h-48v8h48v5z", fill=WHITE if empty else GREEN,
               stroke=GREEN, width=2)
    put(221 + 70 * i, 1167, 70, 46, body + tip)


def travel(longer):
    bed = rect(60, 92, 380, 34, "url(#metal)", 4, EDGE) + needles_up(60, 86, 380, 12, 8)
    rail = rect(10, 76, 480, 5, SLATE, 2)
    reach = 6 if longer else 78
    ends = line(reach, 12, reach, 70, BLUE, 3) + line(500 - reach, 12, 500 - reach, 70, BLUE, 3)
    way = arrow(205, 26, reach + 5, 26) + arrow(295, 26, 495 - reach, 26)
    return rail + bed + carriage(205, 46, 90, 38) + ends + way


put(823, 1292, 500, 150, travel(False))
put(823, 1442, 500, 150, travel(True))

# The carriage over both beds, from above; its middle is also the diagram of the needle sensors.
SENSORS = "".join(circle(x, y, 7, WHITE, BLUE, 3) + circle(x, y, 2.5, BLUE) for x in (116, 381) for y in (52, 114))
put(823, 1126, 500, 166, "".join(rect(0, y, 500, 26, "url(#metal)", 2, EDGE) for y in (38, 102)) + needles_up(0, 60, 500, 10, 8)
    + needles_up(0, 96, 500, 10, 8) + rect(98, 30, 301, 106, SLATE, 8, SLATE_DARK, 2, opacity=.9) + rect(150, 40, 197, 86, PLATE, 5, EDGE) + SENSORS)

nozzles = "".join(path(f"M{x} 4h14l-4 12h-6z", fill=SLATE) + path(f"M{x} 70h14l-4 -12h-6z", fill=SLATE) for x in (14, 42, 70))
put(1400, 0, 98, 74, rect(.5, .5, 97, 73, WHITE, 5, STEEL) + nozzles + line(24, 37, 74, 37, STEEL, 3, stroke_dasharray="2 7"))
put(1400, 74, 98, 74, rect(1.5, 1.5, 95, 71, BLUE_PALE, 5, BLUE, 3) + nozzles
    + "".join(path(f"M{x} 20q4 5 0 10t0 10t0 10", stroke=BLUE, width=3) for x in (18, 24, 46, 52, 74, 80)))

for i, column_x in enumerate((1400, 1438)):
    for y, good in ((392, True), (430, False)):
        color = GREEN if good else RED
        sign = arrow(25, 9, 6, 9, color, 3, 5) if i == 0 else arrow(7, 9, 26, 9, color, 3, 5)
        mark = path("M11 21l3.5 4l7 -8" if good else "M12 17.5l8 8m0 -8l-8 8", stroke=color, width=2.8)
        put(column_x, y, 32, 28, rect(.5, .5, 31, 27, WHITE, 4, color) + sign + mark)

# --- Yarn guides, transfers ---------------------------------------------------------------------------------------


def guide(x, color, top=0, height=50):
    return (rect(x - 4.5, top, 9, height * .45, color, 2) + rect(x - 1.5, top + height * .4, 3, height * .38, color)
            + path(f"M{x - 4} {top + height * .76}h8l-3 {height * .22}h-2z", fill=color))


for shift, color in ((0, SLATE), (1327, "#1c4fc4"), (1427, "#b3661c")):
    put(shift, 1125, 71, 51, rect(0, 6, 71, 3, STEEL) + guide(14, color) + guide(35.5, color) + guide(57, color))
    trap = rect(3, 2, 33, 25, WHITE, 3, SLATE, 1.5)
    put(shift, 1176, 39, 51, trap + guide(13, color) + guide(26, color) + path("M9 46h-7v-18", stroke=color))
    put(shift + 40, 1176, 15, 51, guide(7.5, color))
    put(shift + 56, 1176, 39, 51, trap + guide(13, color) + guide(26, color) + path("M30 46h7v-18", stroke=color))

for y, tips in ((160, (34,)), (197, (17, 51)), (234, (21,))):
    body = "".join(at(x - 7, 20, path("M0 0h14l-4 8h-6z", fill=SLATE) + rect(6, 7, 2, 9, SLATE)) for x in tips)
    put(1400, y, 68, 37, body + (path("M46 22v12M40 28h12", stroke=BLUE, width=3) if y == 234 else ""))


def loop(x, y, up):
    return path(f"M{x - 5} {y}q0 {-9 if up else 9} 5 {-9 if up else 9}t5 {9 if up else -9}", stroke=SLATE, width=2.5)


def hook(x, y, up):
    return path(f"M{x - 5} {y - (7 if up else -7)}L{x} {y}L{x + 5} {y - (7 if up else -7)}", stroke=ORANGE, width=2.5)


def stitches(back, front):  # k = stitches, t = tuck loops, b = both
    kinds = {"k": (loop, loop, loop), "t": (hook, hook, hook), "b": (loop, hook, loop)}
    return (line(11, 18.5, 57, 18.5, STEEL, 1) + "".join(f(20 + 14 * i, 15, True) for i, f in enumerate(kinds[back]))
            + "".join(f(20 + 14 * i, 22, False) for i, f in enumerate(kinds[front])))


def transfer(up, double):
    beds = rect(10, 3, 48, 5, SLATE, 1) + rect(10, 29, 48, 5, SLATE, 1)
    ways = ((24,), (44,)) if double else ((34,),)
    return beds + "".join(arrow(x, 27 if up else 10, x, 10 if up else 27, GREEN, 3, 5) for x, in ways)


put(1334, 1255, 68, 37, stitches("k", "t"))
put(1334, 1292, 68, 37, stitches("t", "k"))
put(1334, 1329, 68, 37, stitches("b", "b"))
put(1454, 1255, 68, 37, transfer(True, False))
put(1454, 1292, 68, 37, transfer(False, False))
put(1394, 1292, 68, 37, transfer(True, True))
put(1394, 1255, 68, 37, transfer(False, True))

# --- Comb, take-down, yarn pickers, relays ------------------------------------------------------------------------

# Low, so that the numbers of the bounds stay readable above it.
put(0, 1000, 430, 55, rect(1, 41, 428, 13, "url(#dark)", 4, SLATE_DARK)
    + "".join(path(f"M{10 + 10 * i} 41v-9q0 -5 4 -5", stroke=SLATE, width=2) for i in range(41)))


def roller(y, h, fill="url(#metal)"):
    return rect(34, y, 250, h, fill, 8, EDGE) + "".join(rect(50 + 22 * i, y + 3, 10, h - 6, EDGE, 2, opacity=.35) for i in range(11)) \
        + rect(20, y + h / 2 - 4, 14, 8, EDGE) + rect(284, y + h / 2 - 4, 14, 8, EDGE)


FABRIC = rect(60, 2, 198, 118, "url(#yarn)", 2, opacity=.45)
put(840, 571, 318, 122, FABRIC + roller(28, 28) + roller(64, 28) + arrow(159, 98, 159, 118, BLUE, 4, 7)
    + path("M14 30q-10 12 0 24M14 66q-10 12 0 24", stroke=BLUE, width=3))
put(840, 449, 318, 122, FABRIC + roller(46, 28) + at(262, 32, icon("motor", SLATE_DARK, 0, 0, 54, BLUE)))
put(1020, 700, 140, 105, "".join(circle(x, 52, 24, "url(#metal)", EDGE, 2) + circle(x, 52, 5, EDGE) for x in (36, 104))
    + arrow(30, 92, 8, 92, BLUE, 3.5, 6) + arrow(110, 92, 132, 92, BLUE, 3.5, 6) + rect(67, 4, 6, 78, "url(#yarn)", 2))

put(835, 260, 345, 160, rect(20, 118, 305, 40, "url(#dark)", 6, SLATE_DARK) + rect(8, 84, 329, 30, "url(#metal)", 4, EDGE)
    + needles_up(10, 66, 325, 20, 8) + carriage(120, 18, 105, 46) + rect(0, 58, 345, 5, SLATE, 2))
for x, left in ((1200, True), (1250, False)):
    head = path("M25 2l15 14h-30z" , fill=BLUE, stroke=BLUE_DARK, width=1.5) + rect(15, 18, 20, 20, BLUE, 3, BLUE_DARK)
    claw = path("M15 26h-9v-10" if left else "M35 26h9v-10", stroke=BLUE_DARK, width=4)
    put(x, 260, 50, 230, rect(19, 36, 12, 194, "url(#metal-across)", 0, EDGE) + "".join(rect(19, y, 12, 1, EDGE) for y in range(50, 230, 20))
        + head + claw)


def relay(state):
    contact = {0: "M28 24L48 12", 1: "M28 24L52 8", 2: "M28 24L56 24"}[state]
    color = (ORANGE, SLATE, GREEN)[state]
    frame_ = rect(1.5, 1.5, 83, 82, "#e6f4ea" if state == 2 else WHITE, 6, color, 3 if state == 2 else 1.5,
                  stroke_dasharray=None if state else "5 4")
    coil = rect(22, 46, 42, 24, GREEN if state == 2 else "#dfe5eb", 3, EDGE, 1.5) + path("M8 58h14M64 58h14", stroke=EDGE)
    return frame_ + path("M10 24h18M58 24h18", stroke=SLATE_DARK, width=3) + path(contact, stroke=color, width=4) + coil \
        + (ask(43, 57) if state == 0 else "")


column(1370, 495, 86, 85, [relay(i) for i in range(3)])

# --- Before and during a run --------------------------------------------------------------------------------------

put(830, 708, 100, 90, path("M50 8L94 84H6z", fill=AMBER, stroke=INK, width=5) + path("M50 34v24M50 70v.2", stroke=INK, width=8))


def run_mode(mode):
    frame_ = rect(.5, .5, 114, 69, WHITE, 6, LINE)
    rail = rect(12, 46, 91, 4, SLATE)
    if mode == 1:
        sign = path("M40 60h36m-6 -5l6 5l-6 5M40 60", stroke=GREEN, width=3) + path("M75 11h-36m6 -5l-6 5l6 5", stroke=GREEN, width=3)
        return frame_ + rail + carriage(40, 22, 35, 22) + sign
    if mode == 2:
        return frame_ + rail + carriage(20, 22, 35, 22) + arrow(60, 33, 84, 33, BLUE, 4) + icon("flag", INK, 86, 20, 24, GREEN)
    left = mode == 3
    return frame_ + rail + carriage(66 if left else 14, 22, 35, 22) + (arrow(60, 33, 16, 33, BLUE, 5, 9) if left else arrow(55, 33, 99, 33, BLUE, 5, 9))


for x, mode in ((0, 4), (115, 2), (230, 1), (345, 3)):
    put(x, 1230, 115, 70, run_mode(mode))

for x, name in ((296, "carriage"), (370, "take-down"), (444, "comb"), (518, "motor")):
    put(x, 163, 74, 34, key(74, 34, 0) + icon(name, INK, 9, 5, 23, BLUE) + icon("edit", BLUE_DARK, 42, 7, 19))
