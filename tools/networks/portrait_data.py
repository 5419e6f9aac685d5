"""Pictures for the whole-portrait retouch: the label map, the network's gate, and skin that is spoilt on purpose.

`gallery teach PHOTO -o STEM.png` writes what `read` wants: STEM-photo.png, -taught.png, -mask.png, -points.txt.
"""
import cv2
import numpy as np

WIDE = (1472, 1120)
# Landmarks and what the label map says of them, as the library draws it; later parts cover earlier ones. The library also
# spares nostrils and the place of bindis, from which there is nothing to learn.
PARTS = ((37, 47, 84), (47, 57, 84), (57, 69, 126), (69, 81, 126), (93, 105, 168), (105, 113, 180), (81, 93, 210))


def read(stem):
    """(photo, what our own road makes of it, skin mask, [(irises, points)])"""
    faces = []
    for line in open(f"{stem}-points.txt"):
        numbers = [float(w) for w in line.split()]
        if len(numbers) == 6:
            faces.append((numbers, []))
        else:
            faces[-1][1].append(numbers)
    photo, taught = (cv2.imread(f"{stem}-{name}.png") for name in ("photo", "taught"))
    return photo, taught, cv2.imread(f"{stem}-mask.png", 0), [(eyes, np.array(p)) for eyes, p in faces]


def forehead(p):
    """A curve from the jaw's second end over the forehead to its first."""
    top = (p[0] + p[36]) / 2 + 2 / 3 * ((p[0] + p[36]) / 2 - p[18])
    a, b = top + (top - p[5]) / 4, top + (top - p[31]) / 4
    t = np.linspace(0, 1, 24)[:, None]
    return (1 - t) ** 3 * p[36] + 3 * (1 - t) ** 2 * t * (1.33 * a - 0.33 * p[36]) + \
        3 * (1 - t) * t ** 2 * (1.33 * b - 0.33 * p[0]) + t ** 3 * p[0]


def label_map(mask, faces, size, to):
    """What the network is told of each pixel, with plain polygons. size: of the photo; to: of the map."""
    labels, scale = cv2.resize(mask, to, interpolation=cv2.INTER_LINEAR), np.array(to) / size

    def inside(outline):
        drawn = np.zeros_like(labels)
        cv2.fillPoly(drawn, [np.round(outline * 16).astype(np.int32)], 255, cv2.LINE_8, 4)
        return drawn > 0

    for eyes, points in faces:
        p = points * scale
        face = inside(np.concatenate([p[:37], forehead(p)]))
        labels[face] = np.minimum(labels[face], 42)
        for first, end, value in PARTS:
            labels[inside(p[first:end])] = value
        irises = np.zeros_like(labels)
        for x, y, radius in (eyes[:3], eyes[3:]):
            cv2.ellipse(irises, (int(x * scale[0]), int(y * scale[1])), (int(radius * scale[0]), int(radius * scale[1])), 0, 0,
                        360, 255, -1)
        labels[(irises > 0) & (labels >= 84)] = 28
        for first in (57, 69):
            ring = p[first:first + 12]
            along = np.roll(ring, -1, 0) - np.roll(ring, 1, 0)
            away = np.stack([along[:, 1], -along[:, 0]], 1)
            upper, lower = ring + away / 2, ring + away
            labels[inside(np.concatenate([upper[:7], ring[6::-1]]))] = 100
            labels[inside(np.concatenate([upper[6:7], lower[7:], upper[:1], ring[:1], ring[:5:-1]]))] = 225
    return labels


def gate(labels):
    """1 where the network may change something: bare skin of faces and below the eyes, 0 elsewhere. Computed, not learnt."""
    v, relu6 = labels.astype(np.float32), lambda x: np.clip(x, 0, 6)
    return (relu6(0.6 * (v - 30)) - relu6(0.5 * (v - 48)) + relu6(0.5 * (v - 195))) / 6


def soft_noise(random, shape, size):
    step = max(1, int(size / 2))
    noise = random.standard_normal([n // step + 8 for n in shape]).astype(np.float32)
    noise = cv2.resize(cv2.GaussianBlur(noise, (0, 0), size / step), shape[::-1], interpolation=cv2.INTER_CUBIC)
    return (noise - noise.mean()) / (noise.std() + 1e-6)


def add_spots(random, picture, skin, count, sizes):
    """Half inflamed, most others brown, a few light: soft uneven edges, radii between the two sizes."""
    out, rows, columns = picture.copy(), *np.nonzero(skin > 0.95)
    for i in random.integers(len(rows), size=count) if len(rows) else ():
        y, x = rows[i], columns[i]
        radius = np.exp(random.uniform(*np.log(sizes)))
        reach = int(radius * 2.2 + 3)
        at = np.s_[max(0, y - reach):y + reach + 1, max(0, x - reach):x + reach + 1]
        v, u = np.mgrid[at].astype(np.float32)
        v, u = v - y, u - x
        v, u = v[:skin.shape[0] - at[0].start], u[:skin.shape[0] - at[0].start]
        part = out[at]
        v, u = v[:, :part.shape[1]], u[:, :part.shape[1]]
        angle = np.arctan2(v, u)
        far = np.hypot(u, v / random.uniform(0.7, 1)) * (1 + 0.12 * np.sin(2 * angle + random.uniform(0, 6)) +
                                                         0.1 * np.sin(3 * angle + random.uniform(0, 6)))
        share = (skin[at] / (1 + np.exp((far - radius) / (radius * random.uniform(0.12, 0.4)))))[..., None]
        kind = random.random()
        if kind < 0.5:          # green and blue fall, red hardly; some have a bright middle
            part = part * (1 - share * random.uniform(0.08, 0.34) * np.float32([0.9, 1, random.uniform(-0.1, 0.35)]))
            if random.random() < 0.35:
                part = part + np.exp(-(far / (0.4 * radius)) ** 2)[..., None] * random.uniform(8, 35) * share
        elif kind < 0.9:
            part = part * (1 - share * random.uniform(0.08, 0.5) * np.float32([1.1, 1, 0.75]))
        else:
            part = part + share * random.uniform(8, 24)
        out[at] = part
    return out


def add_blotches(random, picture, skin):
    """Small red patches, then skin that is lighter here and darker there."""
    if random.random() < 0.7:
        patches = np.maximum(soft_noise(random, skin.shape, np.exp(random.uniform(*np.log([3, 14])))) - random.uniform(-0.5, 0.8), 0)
        share = np.minimum(skin * random.uniform(0.01, 0.09) * patches, 0.3)[..., None]
        picture = picture * (1 - share * np.float32([0.9, 1, random.uniform(0, 0.3)]))
    if random.random() < 0.5:
        uneven = skin * soft_noise(random, skin.shape, np.exp(random.uniform(*np.log([3, 12])))) * random.uniform(0, 0.02)
        picture = picture * (1 + uneven[..., None])
    return picture


def add_ornaments(random, pictures, skin):
    """Painted dots, bindis, studs: crisp, and far from the skin's colour. The same in every picture, since they stay."""
    rows, columns = np.nonzero(skin > 0.95)
    for i in random.integers(len(rows), size=random.integers(1, 4)) if len(rows) else ():
        drawn, size = np.zeros(skin.shape, np.uint8), np.exp(random.uniform(*np.log([3.5, 14])))
        sides = (int(16 * size), int(16 * size * random.uniform(0.5, 1)))
        cv2.ellipse(drawn, (int(16 * columns[i]), int(16 * rows[i])), sides, random.uniform(0, 180), 0, 360, 255, -1, cv2.LINE_AA, 4)
        share = cv2.GaussianBlur(drawn, (0, 0), random.uniform(0.5, 1))[..., None] / np.float32(255)
        colour = np.where(random.random(3) < 0.2, random.uniform(120, 250, 3), random.uniform(5, 60, 3)).astype(np.float32)
        pictures = [p + share * (colour - p) for p in pictures]
    return pictures


def tint(random, skin):
    """Factors of rouge, of red cheeks, of shade: so wide that they belong to the face."""
    wide = soft_noise(random, skin.shape, np.exp(random.uniform(*np.log([24, 70]))))[..., None]
    return 1 - skin[..., None] * wide * random.uniform(0, 0.07) * np.float32([0.9, 1, random.uniform(0, 0.5)])


def pores(random, shape, strength):
    noise, size = random.standard_normal(shape).astype(np.float32), random.uniform(0.5, 1)
    noise = cv2.GaussianBlur(noise, (0, 0), size) - cv2.GaussianBlur(noise, (0, 0), 2 * size)
    return noise / noise.std() * strength
