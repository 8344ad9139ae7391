"""The pictures that are files of their own: name, width, height, SVG."""
from shapes import *

# Header: the light at the left, title and messages, then names and time. Below it the menus lie on plain ground,
# since the program writes its texts on the page's colour.
HEADER = rect(0, 0, 800, 66, "url(#header)") + rect(0, 64, 800, 2, BLUE)
PLAIN = tag("defs", gradient("header", "#2c3f53", "#1a2735")) + rect(0, 0, 800, 600, PAGE)
MENUS = PLAIN + HEADER + rect(704, 8, 1, 48, SLATE_LIGHT) + rect(0, 66, 106, 534, "#cfd7de") + rect(105, 66, 1, 534, STEEL)
START = PLAIN + rect(0, 0, 800, 22, "url(#header)") + rect(0, 22, 800, 2, BLUE)

PICTURES = [("fond.png", 800, 600, MENUS), ("start.png", 800, 600, START)]


def greasing():
    """The rails that the carriage runs on, from above, with the points to grease."""
    body = rect(.5, .5, 499, 229, WHITE, 8, LINE)
    for y in (46, 168):
        body += rect(20, y, 460, 14, "url(#metal)", 3, "#5d6b78")
    body += rect(20, 84, 460, 26, "#d8dfe6", 3, LINE) + rect(20, 118, 460, 26, "#d8dfe6", 3, LINE)
    body += rect(190, 36, 120, 156, "url(#dark)", 8, SLATE_DARK, opacity=.92) + icon("carriage", WHITE, 226, 90, 48)
    for x in (60, 130, 370, 440):
        for y in (53, 175):
            body += circle(x, y, 17, BADGE, ORANGE, 2.5) + icon("oil", INK, x - 11, y - 12, 22)
    return body


PICTURES.append(("greasing.png", 500, 230, greasing()))
