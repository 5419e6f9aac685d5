"""The teachers' view of a photo: boxes and the 468-point mesh of the largest face."""
import cv2
import numpy as np

import ravel
from graph import teacher

_nets = {}


def _net(name, size, wanted):
    key = (name, size)
    if key not in _nets:
        _nets[key] = teacher(name, size, wanted)
    return _nets[key]


def planes(image):
    return np.ascontiguousarray(image.transpose(2, 0, 1)[None], np.float32)


def detect(rgb, size=256):
    """(score, box centre and size, six points) of the best face, in pixels of the picture."""
    side = max(rgb.shape[:2])
    square = np.zeros((side, side, 3), np.uint8)
    square[:rgb.shape[0], :rgb.shape[1]] = rgb
    x = cv2.resize(square, (size, size), interpolation=cv2.INTER_AREA)
    out = ravel.run(_net("blazeface", size, [131, 132, 140, 139]), data=planes(x) / 127.5 - 1)
    best = None
    for logits, values, anchors, cell in ((out["n0"], out["n1"], 2, 16), (out["n2"], out["n3"], 6, 32)):
        _, _, h, w = logits.shape
        v = values[0].reshape(anchors, 16, h, w)
        a, r, c = np.unravel_index(logits[0].argmax(), logits[0].shape)
        score = float(logits[0, a, r, c])
        if best is None or score > best[0]:
            centre = np.array([(c + 0.5) * cell, (r + 0.5) * cell])
            box = v[a, :, r, c]
            points = box[4:].reshape(6, 2) + centre
            best = (score, (box[:2] + centre) * side / size, box[2:4] * side / size, points * side / size)
    return best


def crop_map(centre, side, angle, size):
    """2 x 3 map from crop pixels to picture pixels: a turned square round a centre."""
    c, s = np.cos(angle) * side / size, np.sin(angle) * side / size
    half = (size - 1) / 2
    return np.array([[c, -s, centre[0] - c * half + s * half], [s, c, centre[1] - s * half - c * half]], np.float64)


def apply(m, points):
    return points @ m[:, :2].T + m[:, 2]


def mesh_in(rgb, centre, side, angle):
    m = crop_map(centre, side, angle, 192)
    scale = side / 192
    source = cv2.GaussianBlur(rgb, (0, 0), 0.4 * scale) if scale > 1.3 else rgb
    crop = cv2.warpAffine(source, m, (192, 192), flags=cv2.INTER_LINEAR | cv2.WARP_INVERSE_MAP)
    out = ravel.run(_net("facemesh", 192, [116, 101]), data=planes(crop) / 255)
    return apply(m, out["n0"].reshape(468, 3)[:, :2]), float(out["n1"].reshape(()))


def depth(rgb, found):
    """How far behind the picture each mesh point lies, in its pixels."""
    m = crop_map(*frame(found), 192)
    crop = cv2.warpAffine(rgb, m, (192, 192), flags=cv2.INTER_LINEAR | cv2.WARP_INVERSE_MAP)
    seen = ravel.run(_net("facemesh", 192, [116, 101]), data=planes(crop) / 255)["n0"]
    return seen.reshape(468, 3)[:, 2] * np.hypot(*m[0, :2])


def mesh(rgb, rounds=3, average=0, seed=0):
    """The mesh in picture pixels, its crop following the mesh itself; and the face logit."""
    _, centre, size, points = detect(rgb)
    eyes = points[1] - points[0]
    angle, side = np.arctan2(eyes[1], eyes[0]), 1.5 * max(size)
    for _ in range(rounds):
        found, logit = mesh_in(rgb, centre, side, angle)
        centre, side, angle = frame(found)
    if average:
        random, all_found = np.random.default_rng(seed), []
        for _ in range(average):
            shift = random.uniform(-0.03, 0.03, 2) * side
            all_found.append(mesh_in(rgb, centre + shift, side * random.uniform(0.93, 1.07),
                                     angle + random.uniform(-0.06, 0.06))[0])
        found = np.mean(all_found, 0)
    return found, logit


def frame(found):
    """Centre, side and angle of the crop the teacher wants for a mesh."""
    line = found[263] - found[33]
    angle = np.arctan2(line[1], line[0])
    turn = np.array([[np.cos(angle), np.sin(angle)], [-np.sin(angle), np.cos(angle)]])
    upright = found @ turn.T
    low, high = upright.min(0), upright.max(0)
    return turn.T @ ((low + high) / 2), 1.5 * max(high - low), angle
