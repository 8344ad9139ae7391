"""The picture pack BIG.png: every picture with its place. The program cuts them out by these places."""
from shapes import *

WIDTH, HEIGHT = 1540, 2308
PICTURES = []  # (x, y, width, height, SVG of the picture from 0,0); the modules that import this one fill it


def put(x, y, w, h, body):
    PICTURES.append((x, y, w, h, body))


def column(x, y, w, h, bodies):
    """States one below the other, each h high."""
    for i, body in enumerate(bodies):
        put(x, y + i * h, w, h, body)


def row(x, y, w, h, bodies, step=None):
    for i, body in enumerate(bodies):
        put(x + i * (step or w), y, w, h, body)
