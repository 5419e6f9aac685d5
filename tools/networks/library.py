"""What the library does round its networks, in numpy: sampling, crops, decoding. For measuring and
for training pictures that look as the library's own crops do."""
import cv2
import numpy as np

import points
import ravel
import shapes

NETS = points.HERE / "../../data/networks"
SHAPES = shapes.all_shapes()
_loaded = {}


def net(name):
    if name not in _loaded:
        _loaded[name] = ravel.read(str(NETS / name))
    return _loaded[name]


def to_grey(rgb):
    r, g, b = (rgb[..., i].astype(np.int64) for i in range(3))
    return ((306 * r + 601 * g + 117 * b) >> 10).astype(np.uint8)


def nearest(image, x0, y0, side, size):
    """The detector's sampling: nearest neighbour, black outside."""
    at = np.arange(size) * side / size
    x, y = (x0 + at).astype(int), (y0 + at).astype(int)
    out = np.zeros((size, size) + image.shape[2:], image.dtype)
    ok_x, ok_y = (x0 + at >= 0) & (x < image.shape[1]), (y0 + at >= 0) & (y < image.shape[0])
    out[np.ix_(ok_y, ok_x)] = image[np.ix_(y[ok_y], x[ok_x])]
    return out


def detect(rgb, threshold=0.6, verify=True, name="fd_net4", size=192, mean=(104, 117, 123), norm=1, limit=20):
    """Boxes (left, top, right, bottom, score, class), best first, as a still's detection finds them."""
    found = detect_all([rgb], threshold, name, size, mean, norm, limit)[0]
    return [f for f in found if is_face(rgb, f)] if verify else found


def detect_all(pictures, threshold=0.6, name="fd_net4", size=192, mean=(104, 117, 123), norm=1, limit=20):
    """The same for many pictures, without the second look. Sixteen at once take a third of the time."""
    frames = [(max(rgb.shape[:2]), np.subtract(rgb.shape[1::-1], max(rgb.shape[:2])) / 2) for rgb in pictures]
    x = np.stack([nearest(rgb[..., ::-1], *corner, side, size) for rgb, (side, corner) in zip(pictures, frames)])
    x = (x.transpose(0, 3, 1, 2).astype(np.float32) - np.float32(mean)[:, None, None]) * np.float32(norm)
    model = net(name)
    out = ravel.run(model, **{next(iter(model.names_in)): x})["detection_out"]
    return [distinct(rows, threshold, limit, *frame) for rows, frame in zip(out, frames)]


def distinct(rows, threshold, limit, side, corner):
    found = []
    for label, score, *box in rows[rows[:, 1] >= threshold][:limit]:
        box = np.array(box) * side + np.tile(corner, 2)
        if all(joined(box, other) <= 0.65 for other in found):
            found.append((*box, score, int(label)))
    return found


def mistaken(random, photos, threshold=0.3):
    """Endlessly: parts of photos without people, any way up, and a box in each that the detector takes for a face."""
    while True:
        parts = []
        for i in random.integers(len(photos), size=16):
            side = int(random.uniform(0.2, 1) * min(photos[i].shape[:2]))
            y, x = (random.integers(0, n - side + 1) for n in photos[i].shape[:2])
            parts.append(np.ascontiguousarray(np.rot90(photos[i][y:y + side, x:x + side], random.integers(4))))
        for part, found in zip(parts, detect_all(parts, threshold)):
            yield from ((part, one) for one in found)


def joined(a, b):
    w, h = min(a[2], b[2]) - max(a[0], b[0]), min(a[3], b[3]) - max(a[1], b[1])
    inter = max(w, 0) * max(h, 0)
    areas = [(q[2] - q[0]) * (q[3] - q[1]) for q in (a, b)]
    return max(inter / (sum(areas) - inter), inter / min(areas))


def square(box):
    side = max(box[2] - box[0], box[3] - box[1])
    return (box[0] + box[2] - side) / 2, (box[1] + box[3] - side) / 2, side


def stand_up(crop, label):
    """The detector's transforms 1 to 3, by class."""
    if label == 2:
        return crop.transpose(1, 0)          # a mirror image, as the library's own transform is
    if label == 3:
        return crop[::-1]
    return crop.transpose(1, 0)[::-1] if label == 4 else crop


def stretched(crop):
    crop = crop.astype(np.float32)
    low, high = crop.min(), crop.max()
    return (crop - low) * 255 / (high - low) if high > low else np.full_like(crop, 127.5)


def second_look(rgb, found):
    """The crop in which the detector looks at a box again, stretched to 0 to 255."""
    crop = nearest(rgb.astype(np.float64) @ [0.299, 0.587, 0.114], *square(found), 64).astype(np.uint8)
    return stretched(stand_up(crop, found[5]))


def is_face(rgb, found):
    crop = second_look(rgb, found)
    prob = ravel.run(net("fd_net7"), data=((crop - 128) / 128)[None, None])["prob"][0]
    return prob[1] > prob[0]


def warp_grey(grey, m, size):
    """m: crop pixels to picture pixels, a similarity. Black where the prefilter would leave the picture."""
    scale = np.hypot(m[0, 0], m[0, 1])
    n = 5 if scale > 5.5 else 3 if scale > 3 else 1
    v, u = np.mgrid[0:size, 0:size].astype(np.float64)
    x, y = m[0, 0] * u + m[0, 1] * v + m[0, 2], m[1, 0] * u + m[1, 1] * v + m[1, 2]
    ix, iy = np.floor(x).astype(int), np.floor(y).astype(int)
    h, w = grey.shape
    inside = (ix - n // 2 >= 0) & (ix + n // 2 <= w - 2) & (iy - n // 2 >= 0) & (iy + n // 2 <= h - 2)
    blurred = cv2.blur(grey, (n, n)) if n > 1 else grey
    out = cv2.remap(blurred, x.astype(np.float32), y.astype(np.float32), cv2.INTER_LINEAR)
    return np.where(inside, out, 0).astype(np.uint8)


def brighten(crop):
    if crop.reshape(-1)[::8].mean() >= 70:
        return crop
    return np.minimum(255, np.log(crop.astype(np.float32) + 1) * 46).astype(np.uint8)


def normal(crop):
    return ((crop.astype(np.float32) - 128) / 256)[None, None]


def rotation(angle, size):
    c, s, half = np.cos(angle), np.sin(angle), size / 2
    return np.array([[c, -s, half - c * half + s * half], [s, c, half - s * half - c * half]])


def compose(a, b):
    """a after b."""
    return np.concatenate([a[:, :2] @ b[:, :2], (a[:, :2] @ b[:, 2] + a[:, 2])[:, None]], 1)


def apply(m, p):
    return p @ m[:, :2].T + m[:, 2]


QUARTER = {1: 0.0, 2: 3 * np.pi / 2, 3: np.pi / 2, 4: np.pi}


def landmarks(rgb, found, refine=("iris",)):
    """226 points in picture pixels, face score. found: a row of detect()."""
    grey = to_grey(rgb) if rgb.ndim == 3 else rgb
    return regress(grey, *placed(grey, found), refine)


def placed(grey, found):
    """Where the initial network puts the main one's crop: left, top, side, angle."""
    left, top, side = (int(v) for v in square(found))
    code = {1: 1, 2: 2, 3: 4, 4: 3}[found[5]]
    x, y, w = int(left - 0.15 * side), int(top - 0.15 * side), int(1.3 * side)
    m = np.array([[w / 64, 0, x], [0, w / 64, y]])
    m = compose(m, rotation(QUARTER[code], 64))
    o = ravel.run(net("lt_initial"), data=normal(brighten(warp_grey(grey, m, 64))))["fc58"].reshape(29, 2)
    p = apply(m, o + 0.5 * SHAPES["initial"])
    angle = np.arctan2(p[3, 1] - p[27, 1], p[3, 0] - p[27, 0]) - np.pi / 2
    low, high = p.min(0), p.max(0)
    size = int(1.25 * max(high - low))
    centre = (low + high) / 2
    return int(centre[0] - size / 2), int(centre[1] - size / 2), size, angle


def seen(grey, left, top, side, angle):
    """The main network's crop, and its pixels to the picture's."""
    to_frame = compose(np.array([[side / 256, 0, left], [0, side / 256, top]]), rotation(angle, 256))
    return brighten(warp_grey(grey, to_frame, 256)), to_frame


def regress(grey, left, top, side, angle, refine=("iris",)):
    """The main network on a square of the picture turned by angle, then the part networks."""
    crop, to_frame = seen(grey, left, top, side, angle)
    out = ravel.run(net("lt_main"), data=normal(crop))
    p = apply(to_frame, out["fc452"].reshape(226, 2) + 2 * SHAPES["main"])
    c = out["ip2_cls_2"][0]
    if "iris" in refine:
        for right in (0, 1):
            refine_iris(grey, p, right)
    return p, 1 / (1 + np.exp(c[0] - c[1]))


def eye_map(eye):
    """Crop pixels to picture pixels for 24 eye points."""
    wide, high = np.linalg.norm(eye[12] - eye[0]), np.linalg.norm(eye[18] - eye[6])
    s = 1.3 * max(wide, high) / 64
    a = np.arctan2(*(eye[12] - eye[0])[::-1])
    c, n, (x, y) = s * np.cos(a), s * np.sin(a), eye.mean(0)
    return np.array([[c, -n, x - 31.5 * c + 31.5 * n], [n, c, y - 31.5 * n - 31.5 * c]])


def refine_iris(grey, p, right):
    m = eye_map(p[101:125] if right else p[77:101])
    crop = warp_grey(grey, m, 64)
    o = ravel.run(net("lt_iris"), data=normal(crop[:, ::-1] if right else crop))["fc34"].reshape(17, 2)
    q = o + SHAPES["eye"][24:]
    if right:
        q[:, 0] = 63 - q[:, 0]
        q[1:] = q[:0:-1]
    q = apply(m, q)
    p[188 + right], p[194 + 16 * right:210 + 16 * right] = q[0], q[1:]
