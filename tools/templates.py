"""Draws the materials in data/templates/: light and shadow for skin gloss, reflections for eye lighting, brow hair, and the
pack that every makeup context starts with.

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


BROW_X = 64, 107, 170, 235, 296, 336
BROW_MIDDLE = 88, 64, 52, 61, 78, 94
BROW_HALF_HEIGHT = 1, 7, 10, 12, 13, 9
BROW_DIRECTION = -26, -10, 5, 25, 45, 65  # degrees above "to the left"


def along_brow(values, x):
    """The value at x, between the nearest two of the table."""
    i = max(k for k in range(len(BROW_X) - 1) if BROW_X[k] <= x)
    share = (x - BROW_X[i]) / (BROW_X[i + 1] - BROW_X[i])
    return values[i] + share * (values[i + 1] - values[i])


def hair(dice, scale):
    """Ink by pixel of one hair: a slightly bent stroke that thins and pales towards its tip."""
    x = 64 + 272 * dice.random() ** 0.85
    height = dice.uniform(-1, 1)  # 1: at the upper edge
    y = along_brow(BROW_MIDDLE, x) - height * along_brow(BROW_HALF_HEIGHT, x)
    angle = along_brow(BROW_DIRECTION, x) + 20 * height + dice.gauss(0, 5)
    length = dice.uniform(14, 26) * (0.6 + 0.4 * min((x - 64) / 43, 1))
    width, ink, bend = dice.uniform(1, 1.9), dice.uniform(0.3, 0.7), dice.uniform(-12, 12)
    stroke = {}
    steps = int(2 * length * scale)
    for i in range(steps):
        share = i / steps
        radius = scale * width * (1 - 0.8 * share) / 2
        reach = int(radius) + 1
        column, row = round(x * scale), round(y * scale)
        for v in range(row - reach, row + reach + 1):
            for u in range(column - reach, column + reach + 1):
                if math.hypot(u - x * scale, v - y * scale) <= radius:
                    stroke[u, v] = max(stroke.get((u, v), 0), ink * (1 - 0.5 * share))
        turned = math.radians(angle + bend * share)
        x -= math.cos(turned) * length / steps
        y -= math.sin(turned) * length / steps
    return stroke


def brow_hair(name, hairs=700, scale=3):
    """400 x 150, grey: a brow whose outer end lies on the left, drawn larger and averaged."""
    dice = random.Random(1)
    bare = [[1.0] * (400 * scale) for _ in range(150 * scale)]
    for _ in range(hairs):
        for (u, v), ink in hair(dice, scale).items():
            bare[v][u] *= 1 - ink
    pixels = bytearray()
    for y in range(150):
        for x in range(400):
            block = sum(sum(row[x * scale:(x + 1) * scale]) for row in bare[y * scale:(y + 1) * scale])
            pixels.append(int(250 - 208 * (1 - block / scale**2) + 0.5))
    (FOLDER / name).write_bytes(pixels)


grey("gloss_nose_sides.bin", nose_sides)
grey("gloss_nose_light.bin", nose_light)
colour("eye_light_glow.bin", 20, 33, 47, 44, 84, 60)
colour("eye_light_spot.bin", 180, 180, 180, 64, 40, 24)
colour("eye_light_window.bin", 150, 150, 150, 52, 44, 30)
colour("eye_light_ring.bin", 120, 120, 120, 64, 64, 44)
brow_hair("brow_hair.bin")
