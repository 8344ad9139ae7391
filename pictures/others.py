"""The pictures that are files of their own: name, width, height, SVG."""
from shapes import *

# Header: the light at the left, title and messages, then names and time. Below it the menus lie on plain ground,
# since the program writes its texts on the page's colour.
HEADER = rect(0, 0, 800, 66, "url(#header)") + rect(0, 64, 800, 2, BLUE)
PLAIN = tag("defs", gradient("header", "#2c3f53", "#1a2735")) + rect(0, 0, 800, 600, PAGE)
MENUS = PLAIN + HEADER + rect(704, 8, 1, 48, SLATE_LIGHT) + rect(0, 66, 106, 534, "#cfd7de") + rect(105, 66, 1, 534, STEEL)
START = PLAIN + rect(0, 0, 800, 22, "url(#header)") + rect(0, 22, 800, 2, BLUE)

PICTURES = [("fond.png", 800, 600, MENUS), ("start.png", 800, 600, START)]
