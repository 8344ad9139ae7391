"""The sheets of the stitch-cam function test: per system and direction which cams a function moves in.

One column per system (the second one first), in it the system at rest, then the functions to the left and to the
right. The masks are those by which the program moves the cams (devices/SystCams_Pass.cpp).
"""
from shapes import *

NONE = None
# Selection code of each function of the screen; where one depends on system and direction: (system, to the right).
TEN_FUNCTIONS = [0, 1, {(1, 0): 13, (0, 1): 14}, {(1, 1): 15, (0, 0): 16}, {(0, 1): 20}, {(1, 0): 22}, 23, 21]
EIGHT_FUNCTIONS = TEN_FUNCTIONS[:4]


def ten_cams(gauge):
    g7 = 16 if gauge == 7 else 0
    left = {0: ((0, 0), (512, 512)), 1: ((68, 36), (580, 644)), 13: ((NONE, 448), (NONE, 572)), 16: ((g7, NONE), (256, NONE)),
            21: ((416, 40), (513, 512)), 22: ((NONE, 2), (NONE, 36)), 23: ((66, 0), (696, 640))}
    right = {0: ((512, 512), (0, 0)), 1: ((644, 580), (36, 68)), 14: ((572, NONE), (448, NONE)), 15: ((NONE, 256), (NONE, g7)),
             20: ((36, NONE), (2, NONE)), 21: ((640, 696), (0, 66)), 23: ((512, 513), (40, 416))}
    return lambda to_right, system, front, code: (right if to_right else left)[code][0 if front else 1][system]


def eight_cams(to_right, system, front, code):
    rows = [[(211, 51, 66, 66, 249, 66), (151, 59, 132, 132, 151, 132)], [(151, 132, 59, 151, 132, 132), (211, 66, 51, 249, 66, 66)]]
    column = {1: 0, 13: 1, 14: 2, 15: 3, 16: 4}.get(code, 5)
    return rows[to_right][front][column] ^ 146


def cam(x, y, number, active, front):
    shape = path("M3 4h40l-9 44h-22z", fill=BLUE if active else WHITE, stroke=BLUE_DARK if active else STEEL, width=2.5)
    if front:
        shape = tag("g", shape, transform="translate(0 52) scale(1 -1)")
    text = tag("text", number, x=23, y=34, fill=WHITE if active else SLATE, font_family="DejaVu Sans", font_size=19,
               font_weight="bold", text_anchor="middle")
    return at(x, y, shape + text)


def system_at(width, height, cams, front=0, back=0, way=None):
    """At rest with its plates, or (with a way) only what a function changes."""
    step, top, bottom = (width - 40) / cams, 62, height - 118
    body = ""
    if way is None:
        for y in (34, height - 140):
            body += rect(8, y, width - 16, 106, "url(#metal)", 6, "#5d6b78")
        body += "".join(rect(16 + 8 * i, y, 2, 14, "#5d6b78") for i in range(int((width - 30) / 8)) for y in (138, height - 152))
    for mask, y, is_front in ((back, top, False), (front, bottom, True)):
        for k in range(cams):
            active = mask >> (cams - 1 - k) & 1
            if way is None or active:
                body += cam(20 + step * k + (step - 46) / 2, y, k + 1, active, is_front)
    if way is not None:
        middle, ends = height / 2, (width / 2 + 70, width / 2 - 70)[::-1 if way else 1]
        tip = 14 if not way else -14
        body += path(f"M{ends[0]} {middle}H{ends[1]}M{ends[1] + tip} {middle - 10}L{ends[1]} {middle}L{ends[1] + tip} {middle + 10}",
                     stroke=GREEN, width=6)
    return body


def sheet(name, width, cams, functions, masks):
    height, body = 350, ""
    for system in range(2):
        x = width if system == 0 else 0
        cells = {0: system_at(width, height, cams)}
        for to_right in range(2):
            for f, code in enumerate(functions, 1):
                if isinstance(code, dict):
                    code = code.get((system, to_right))
                if code is not None:
                    cells[len(functions) * to_right + f] = system_at(width, height, cams, masks(to_right, system, 1, code) or 0,
                                                                     masks(to_right, system, 0, code) or 0, to_right)
        for row, cell in cells.items():
            body += tag("svg", cell, x=x, y=row * height, width=width, height=height, overflow="hidden")
    return name, 2 * width, height * (1 + 2 * len(functions)), body


SHEETS = [sheet("cams.png", 610, 10, TEN_FUNCTIONS, ten_cams(12)), sheet("cams_OBX_07.png", 610, 10, TEN_FUNCTIONS, ten_cams(7)),
          sheet("cams_NV2P_03.png", 579, 8, EIGHT_FUNCTIONS, eight_cams)]
