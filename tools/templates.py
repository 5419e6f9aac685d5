"""Draws the materials in data/templates/: light and shadow for skin gloss, reflections for eye lighting, and the pack
that every makeup context starts with.

    python3 tools/templates.py
"""
import math
import pathlib
import random
import struct

FOLDER = pathlib.Path(__file__).parent.parent / "data" / "templates"


def bell(distance, reach):
    """A Gaussian of width reach / 2.5 that comes down to exactly 0 at `reach`."""
    if abs(distance) >= reach:
        return 0.0
    floor = math.exp(-0.5 * 2.5**2)
    return (math.exp(-0.5 * (2.5 * distance / reach) ** 2) - floor) / (1 - floor)


def fade(position, start, end, soft):
    """0 at both ends, 1 between them, with soft shoulders."""
    edge = min(position - start, end - position) / soft
    return 0.0 if edge <= 0 else 1.0 if edge >= 1 else 0.5 - 0.5 * math.cos(math.pi * edge)


def grey(name, value):
    """384 x 448, in the frame of the face whose key points stand in the engine."""
    pixels = bytearray(384 * 448)
    for y in range(448):
        for x in range(384):
            pixels[y * 384 + x] = int(value(x, y) + 0.5)
    (FOLDER / name).write_bytes(pixels)


def nose_sides(x, y):
    """Two bands that part from the bridge down to the wings: columns 148 to 238, rows 168 to 287."""
    centre = 14 + 16 * (y - 168) / 119
    return 34 * fade(y, 168, 287, 34) * max(bell(x - 193 - centre, 15), bell(x - 193 + centre, 15))


def nose_light(x, y):
    """A spot on the tip and a faint line up the bridge: columns 175 to 211, rows 208 to 284."""
    spot = 119 * bell(x - 193, 18) * bell(y - 271, 13)
    line = 30 * bell(x - 193, 11) * fade(y, 208, 284, 30)
    return min(119, max(spot, line) + 0.25 * min(spot, line))


def colour(name, blue, green, red, centre_x, centre_y, reach):
    """128 x 128, bytes B, G, R: one soft glow."""
    pixels = bytearray()
    for y in range(128):
        for x in range(128):
            value = bell(math.hypot(x - centre_x, y - centre_y), reach)
            pixels += bytes(int(part * value + 0.5) for part in (blue, green, red))
    (FOLDER / name).write_bytes(pixels)


def record(kind, points, width, height, value):
    """One grey template of a material pack: kind, key points, no colours, size, format 17, and the plane."""
    words = [kind, len(points), *(at for point in points for at in point), 0, width, height, 17, width]
    pixels = bytes(value(x, y) for y in range(height) for x in range(width))
    return struct.pack(f"<{len(words)}i", *words) + pixels


def nothing(x, y):
    """Of some templates only the key points are read."""
    return 0


def lid_light(x, y):
    """On the middle of the lid, above the lashes."""
    return int(200 * bell(x - 128, 70) * bell(y - 85, 40) + 0.5)


def shimmer(seed=7):
    """Dark grains on a ground that does not shine: one pixel in twelve."""
    numbers = random.Random(seed)

    def grain(x, y):
        return numbers.randint(0, 100) if numbers.randrange(12) == 0 else 160

    return grain


MOUTH = [(-2, 36), (59, 4), (120, 36), (59, 96), (59, 40), (59, 66)]
(FOLDER / "makeup_pack.bin").write_bytes(
    record(14, [(-4, 52), (102, -2), (200, 60), (94, 88)], 200, 86, nothing)
    + record(9, [], 608, 608, shimmer())
    + record(8, [(25, 170), (231, 170)], 256, 184, lid_light)
    + record(10, MOUTH, 128, 112, nothing)
    + record(15, MOUTH, 120, 100, nothing)
)
grey("gloss_nose_sides.bin", nose_sides)
grey("gloss_nose_light.bin", nose_light)
colour("eye_light_glow.bin", 20, 33, 47, 44, 84, 60)
colour("eye_light_spot.bin", 180, 180, 180, 64, 40, 24)
colour("eye_light_window.bin", 150, 150, 150, 52, 44, 30)
colour("eye_light_ring.bin", 120, 120, 120, 64, 64, 44)
