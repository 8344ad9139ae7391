"""Vector shapes that all pictures of the screen are made of: colours, keys, frames, and one set of icons.

Every function returns SVG text. Icons are drawn on a grid of 24 x 24 with lines 2 wide and round ends.
"""

# The page is light, what is pressed is dark or bordered, blue marks a selection. A state never depends on its
# colour alone: it also changes its shape, its frame or its mark.
PAGE = "#e8ecf0"
INK = "#15202b"
WHITE = "#ffffff"
SLATE, SLATE_DARK, SLATE_LIGHT = "#34465a", "#1c2936", "#4c6178"
LINE, SOFT, STEEL = "#8593a1", "#c6ced6", "#a9b5c1"
BLUE, BLUE_DARK, BLUE_PALE = "#0a74bd", "#064f84", "#c9e4f7"
GREEN, RED, AMBER, ORANGE = "#1d8a3a", "#c4161c", "#f5a800", "#d9730d"
BADGE = "#fcc75f"  # behind the counters; the program writes on it in the same colour


def tag(name, body=None, **attributes):
    text = "".join(f' {key.replace("_", "-")}="{value}"' for key, value in attributes.items() if value is not None)
    return f"<{name}{text}/>" if body is None else f"<{name}{text}>{body}</{name}>"


def rect(x, y, w, h, fill="none", r=0, stroke=None, width=1, **more):
    return tag("rect", x=x, y=y, width=w, height=h, rx=r, fill=fill, stroke=stroke,
               stroke_width=width if stroke else None, **more)


def circle(x, y, r, fill="none", stroke=None, width=1, **more):
    return tag("circle", cx=x, cy=y, r=r, fill=fill, stroke=stroke, stroke_width=width if stroke else None, **more)


def path(d, fill="none", stroke=None, width=2, **more):
    return tag("path", d=d, fill=fill, stroke=stroke, stroke_width=width if stroke else None,
               stroke_linecap="round" if stroke else None, stroke_linejoin="round" if stroke else None, **more)


def line(x1, y1, x2, y2, stroke, width=2, **more):
    return path(f"M{x1} {y1}L{x2} {y2}", stroke=stroke, width=width, **more)


def at(x, y, body, scale=1, turn=0, about=(0, 0)):
    rotation = f" rotate({turn} {about[0]} {about[1]})" if turn else ""
    return tag("g", body, transform=f"translate({x} {y}) scale({scale}){rotation}")


def gradient(name, *colors, across=False):
    stops = "".join(tag("stop", offset=i / (len(colors) - 1), stop_color=c) for i, c in enumerate(colors))
    return tag("linearGradient", stops, id=name, x1=0, y1=0, x2=int(across), y2=int(not across))


DEFINITIONS = tag("defs", "".join([
    gradient("light", WHITE, "#dfe5eb"), gradient("dark", SLATE_LIGHT, SLATE), gradient("night", "#2b3a49", "#141d26"), gradient("blue", "#1c8ad6", BLUE),
    gradient("metal", "#f3f6f8", "#b8c3cd", "#93a1ae"), gradient("metal-across", "#93a1ae", "#eef2f5", "#93a1ae", across=True),
    gradient("green", "#2fa550", "#187832"), gradient("red", "#de3a3f", "#a90f15"), gradient("alarm", "#8f2a2d", "#5d0c10"),
    gradient("tube", "#6f7e8c", "#dfe6ec", "#6f7e8c"), gradient("yarn", "#f2a65a", "#c9701f"),
]))


# --- Keys -----------------------------------------------------------------------------------------------------

def key(w, h, state, kind="light", r=6):
    """A touch key; state 0 normal, 1 pressed or selected, 2 disabled."""
    if state == 2:
        fill, edge = ("#e1e6ea", SOFT) if kind == "light" else ("#aab4be", "#97a3af")
        return rect(1.5, 1.5, w - 3, h - 3, fill, r, edge, stroke_dasharray="4 3" if kind == "light" else None)
    if state == 1:
        if kind == "light":
            return rect(2, 2, w - 4, h - 4, BLUE_PALE, r, BLUE, 3) + rect(2, 4, 5, h - 8, BLUE, 2)
        return rect(1, 1, w - 2, h - 2, "url(#blue)", r, WHITE, 2)
    fill, edge, shade = {"light": ("url(#light)", LINE, STEEL), "dark": ("url(#dark)", SLATE_DARK, SLATE_DARK),
                         "night": ("url(#night)", "#0c1218", "#0c1218"),
                         "alarm": ("url(#alarm)", WHITE, WHITE)}[kind]
    return (rect(1, 2, w - 2, h - 3, shade, r) + rect(1, 1, w - 2, h - 4, fill, r, edge)
            + rect(3, 2, w - 6, 1, WHITE, opacity=0.5 if kind == "light" else 0.25))


def keys(w, h, kind="light", icon=None):
    """The three states of a key, one below the other; `icon` draws on each, given the ink of the state."""
    ink = {"light": (INK, BLUE_DARK, STEEL), "dark": (WHITE, WHITE, "#dfe4e9"), "alarm": (WHITE, WHITE, "#dfe4e9")}[kind]
    return "".join(at(0, i * h, key(w, h, i, kind) + (icon(ink[i]) if icon else "")) for i in range(3))


# --- Icons ----------------------------------------------------------------------------------------------------

def icon(name, ink, x=0, y=0, size=24, accent=None):
    """An icon in one ink; `accent` colours its telling part."""
    return at(x, y, ICONS[name](ink, accent or ink), size / 24)


def strokes(*parts):
    """Lines in ink; a part that begins with "!" takes the accent, with "#" it is filled, with "!#" both."""
    def draw(ink, accent):
        out = []
        for d in parts:
            color = accent if d.startswith("!") else ink
            d = d.lstrip("!")
            out.append(path(d[1:], fill=color, stroke=color, width=1) if d.startswith("#") else path(d, stroke=color))
        return "".join(out)
    return draw


def round_path(x, y, r):
    return f"M{x - r} {y}a{r} {r} 0 1 0 {2 * r} 0a{r} {r} 0 1 0 {-2 * r} 0"


def over(base, mark):
    """An icon with a small mark at its lower right."""
    def draw(ink, accent):
        return at(0, 0, ICONS[base](ink, ink), 0.88) + at(12, 12, MARKS[mark], 0.5)
    return draw


MARKS = {
    "no": circle(12, 12, 12, RED) + path("M7 7L17 17M17 7L7 17", stroke=WHITE, width=3.5),
    "ask": circle(12, 12, 12, ORANGE) + path("M8 9a4 4 0 1 1 5.5 3.7q-1.5 .8 -1.5 2.3M12 19v.1", stroke=WHITE, width=3),
    "yes": circle(12, 12, 12, GREEN) + path("M6 12.5L10.5 17L18 8", stroke=WHITE, width=3.5),
    "gear": circle(12, 12, 12, BLUE) + path("M12 6v12M6 12h12M8 8l8 8M16 8l-8 8", stroke=WHITE, width=2.6),
}

ICONS = {
    # Main menus
    "work": strokes("M2 8h20M2 16h20", "M5 8v8M9 8v8M13 8v8M17 8v8M21 8v8", "!#M7 3h10v5h-10z", "!M4 20h12M13 17.5L16 20L13 22.5"),
    "program": strokes("M5 2h10l5 5v15h-15zM15 2v5h5", "!#M8 11h2.5v2.5h-2.5zM13 11h2.5v2.5h-2.5zM10.5 13.5h2.5v2.5h-2.5zM8 16h2.5v2.5h-2.5zM13 16h2.5v2.5h-2.5z"),
    "production": strokes("M3 3v18h18", "#M6.5 13h2.5v5h-2.5z", "!#M11.5 9h2.5v9h-2.5z", "#M16.5 5h2.5v13h-2.5z"),
    "service": strokes("M14.5 6.5a4.7 4.7 0 0 1 6 -3.6l-3 3l1.6 2l2.4 -1.6a4.7 4.7 0 0 1 -6.3 4.8l-8.4 9.2a2.2 2.2 0 0 1 -3.2 -3.2l9.2 -8.4"),
    "settings": strokes("M3 6h8M17 6h4M3 12h2M11 12h10M3 18h10M19 18h2", "!" + round_path(14, 6, 2.6), "!" + round_path(8, 12, 2.6), "!" + round_path(16, 18, 2.6)),
    "machine": strokes("M2 8h20v6h-20zM4 14v8M20 14v8M4 19h16", "!#M8 4h8v4h-8z"),
    # Works
    "knitting": strokes("M8 3L3 6v6l3 -1v10h12v-10l3 1v-6l-5 -3q-4 4 -8 0z", "!M9 13h6M9 17h6"),
    "auto-start": strokes("M3 20h18M5 20v-4M9 20v-4M13 20v-4M17 20v-4M21 20v-4", "!#M9 3l8 5l-8 5z"),
    "press-on": strokes("M3 21h18M4 21v-5M8 21v-5M12 21v-5M16 21v-5M20 21v-5", "!M12 2v9M8 7.5l4 4l4 -4"),
    "press-off": strokes("M3 21h18M4 21v-5M8 21v-5M12 21v-5M16 21v-5M20 21v-5", "!M12 12v-9M8 6.5l4 -4l4 4"),
    "panel-end": strokes("M5 22v-20", "!#M5 3h14l-4 4.5l4 4.5h-14z"),
    "yarning": strokes("M8 3h8l3 16h-14zM4 22h16M7 8h10M6.2 13h11.6", "!M16 4q6 1 5 9"),
    "carriage": strokes("M6 7h12v8h-12zM2 19h20", "!M5 3L2 3M2 3M9 3H2M4.5 .8L2 3L4.5 5.2M15 3H22M19.5 .8L22 3L19.5 5.2"),
    "knit-off": strokes("M4 3l11 13M20 3l-11 13", round_path(6.5, 18.5, 3), round_path(17.5, 18.5, 3)),
    # Places and files
    "storage": strokes("M3 6h18v12h-18zM3 13h18", "!#M16 15h2v1h-2z"),
    "usb": strokes("M8 9h8v13h-8zM9.5 9v-6h5v6", "!M12 13v5M12 5.5v.1"),
    "server": strokes("M4 3h16v7h-16zM4 14h16v7h-16z", "!M7.5 6.5h.1M7.5 17.5h.1M11 6.5h6M11 17.5h6"),
    "network-work": strokes("M3 4h18v11h-18zM12 15v4M7 21.5h10", "!#M10 7l5 2.5l-5 2.5z"),
    "folder": strokes("M2 5h7l2.5 3h10.5v12h-20z", "!M7 14h10"),
    "save": strokes("M5 13v8h14v-8", "!M12 2v12M7.5 10l4.5 4.5l4.5 -4.5"),
    "load": strokes("M5 13v8h14v-8", "!M12 15v-12M7.5 7l4.5 -4.5l4.5 4.5"),
    "backup": strokes("M4 4h13l3 3v13h-16zM8 4v5h7v-5", "!M8 20v-7h8v7"),
    "trash": strokes("M3 6h18M9 6v-3h6v3M5.5 6l1 16h11l1 -16", "!M10 10v8M14 10v8"),
    # Electronics
    "boards": strokes("M3 5h18v14h-18z", "!#M6.5 8.5h5v7h-5z", "M15 9h3M15 12h3M15 15h3"),
    "processor": strokes("M6 6h12v12h-12zM9 6v-4M15 6v-4M9 22v-4M15 22v-4M6 9h-4M6 15h-4M22 9h-4M22 15h-4", "!#M10 10h4v4h-4z"),
    "statistics": strokes("M3 3v18h18", "!M6 16l4 -5l4 3l6 -8"),
    "network": strokes("M9 3h6v5h-6zM3 16h6v5h-6zM15 16h6v5h-6z", "!M12 8v4M6 16v-4h12v4"),
    "relay": strokes("M2 17h6l8 -8M16 17h6", "!M8 4h8v4h-8zM12 8v4"),
    "motor": strokes("M3 7h13v10h-13zM16 10h3v4h-3zM19 12h3", "!M7 7v10M11 7v10"),
    # Devices
    "cams": strokes("M2 5h20M2 19h20", "!#M4 15l5 -6h6l5 6z"),
    "picker": strokes("M4 22v-17l4 -3", "!M8 2q8 3 5 10t4 10"),
    "take-down": strokes("M4 3h16v7h-16z", round_path(7.5, 16, 3), round_path(16.5, 16, 3), "!M12 12v10M9.5 19.5L12 22l2.5 -2.5"),
    "blow": strokes("!M2 8h11a3 3 0 1 0 -3 -3M2 12h17a3 3 0 1 1 -3 3M2 16h8a3 3 0 1 1 -3 3"),
    "load-up": strokes("M2 21h20M5 21v-5M10 21v-5M14 21v-5M19 21v-5", "!M4 9q8 -8 16 0M20 3.5v5.5h-5.5"),
    "sinker": strokes("M4 3v18M9 3v18M15 3v18M20 3v18", "!M2 10q5 5 10 0t10 0"),
    "trap": strokes("M3 3h18M12 3v6", "!M6 9h12v5l-4 3v5M10 17l-4 -3"),
    "guide": strokes("M3 4h18M9 4v5h6v-5", "!M10 9l2 12l2 -12"),
    "feeder": strokes(round_path(9, 12, 6), "!M15 12h7M9 6q12 -4 13 4", "M9 10v4M7 12h4"),
    "length": strokes("M2 8h20v8h-20zM6 8v3M10 8v4M14 8v3M18 8v4", "!M3 20h18M5.5 18L3 20l2.5 2M18.5 18L21 20l-2.5 2"),
    "selector": strokes("M4 2v13M9 2v13M14 2v13M19 2v13", "!#M2 18h4v4h-4zM12 18h4v4h-4z", "M7 20h4M17 20h4"),
    "sensor": strokes("M3 21h18M6 21v-6M12 21v-9M18 21v-6", "!M12 8v.1M8.5 6q3.5 -3.5 7 0M6 3.5q6 -5 12 0"),
    "needles": strokes("M3 21h18M5 21v-14q0 -3 2.5 -3M11 21v-14q0 -3 2.5 -3M17 21v-14q0 -3 2.5 -3"),
    "comb": strokes("M2 6h20v4h-20z", "!M4 10v9M8 10v9M12 10v9M16 10v9M20 10v9"),
    # Signs
    "power": strokes("M7 5.5a9 9 0 1 0 10 0", "!M12 2v10"),
    "edit": strokes("M4 20l1 -5l11.5 -11.5l4 4l-11.5 11.5z", "!M14 6l4 4"),
    "check": strokes("!M4 12.5l5.5 5.5l10.5 -12"),
    "user": strokes(round_path(12, 7.5, 4.5), "M3.5 22q0 -8 8.5 -8t8.5 8"),
    "clock": strokes(round_path(12, 12, 9.5), "!M12 6v6l4.5 2.5"),
    "play": strokes("!#M6 3l15 9l-15 9z"),
    "stop": strokes("!#M5 5h14v14h-14z"),
    "flag": strokes("M5 22v-20", "!#M5 3h14v9h-14z"),
    "repeat-exit": strokes("M20 12a8 8 0 1 1 -8 -8", "!M12 12L21 3M15 3h6v6"),
    "saved": strokes("M4 4h13l3 3v13h-16z", "!#M9 10l6 3.5l-6 3.5z"),
    "oil": strokes("!M12 2q7 9 7 13a7 7 0 0 1 -14 0q0 -4 7 -13z", "M12 18a3.5 3.5 0 0 1 -3.5 -3.5"),
    "bulb": strokes("M9 18h6M10 21.5h4", "!M9 18q0 -3 -2.2 -5a7 7 0 1 1 10.4 0q-2.2 2 -2.2 5z"),
    "bolt": strokes("!#M13 2L4 14h6l-1.5 8L19 9.5h-6z"),
    "air": strokes("M4 17a10 10 0 1 1 16 0", "!M12 13l5 -5", "M12 13v.1M7 21h10"),
    "cover": strokes("M3 21h18v-10h-18z", "!M3 11l14 -8"),
    "warning": strokes("M12 2.5L22.5 21h-21z", "!M12 9v5.5M12 17.8v.1"),
    "hand": strokes("M8 12v-7a1.7 1.7 0 0 1 3.4 0v5v-7a1.7 1.7 0 0 1 3.4 0v7v-5a1.7 1.7 0 0 1 3.4 0v10q0 7 -6 7q-4 0 -6 -4l-3 -5.5a1.6 1.6 0 0 1 2.8 -1.5z"),
    "up": strokes("!M4 16l8 -8l8 8"), "down": strokes("!M4 8l8 8l8 -8"),
    "left": strokes("!M16 4l-8 8l8 8"), "right": strokes("!M8 4l8 8l-8 8"),
    "globe": strokes(round_path(12, 12, 9.5), "M2.5 12h19M12 2.5q-7 9.5 0 19M12 2.5q7 9.5 0 19"),
}
ICONS |= {"usb-no-driver": over("usb", "ask"), "usb-none": over("usb", "no"), "network-setup": over("network", "gear"),
          "guide-gear": over("guide", "gear"), "feeder-gear": over("feeder", "gear"), "motor-gear": over("motor", "gear")}
