"""Where a photographed brow lies: the dark band near the teacher's rows, which follow brows only roughly."""
import cv2
import numpy as np

import people
from points import BROWS

STEPS, ACROSS = 56, np.arange(-0.06, 0.125, 0.0075)     # along the brow; and off its lower row, in eye distances, upwards
BEYOND = 0.25            # how far past the teacher's outer end a brow may reach, of its length
EXPECTED, SPREAD = 0.02, 0.035
BLUR, THIN, THICK = 0.022, 0.014, 0.045   # half widths
# Where the points stand along a brow, from its outer end: closer there and at the inner one, as in the mean shape.
SHARES = np.array([0, 0.08, 0.165, 0.275, 0.385, 0.5, 0.615, 0.725, 0.835, 0.92, 1])
LEAN = 0.012         # a point of the upper row stands farther out than the lower one's by twice this share of the brow


def along(line, t):
    """Points at shares t of a polyline's length; past its start it goes straight on."""
    steps = np.linalg.norm(np.diff(line, axis=0), axis=1)
    at = np.concatenate([[0], np.cumsum(steps)]) / steps.sum()
    found = np.stack([np.interp(t, at, line[:, k]) for k in (0, 1)], 1)
    return found + np.minimum(t, 0)[:, None] * (line[1] - line[0]) / at[1]


def _smooth(t, values, weights, degree):
    return np.polynomial.Polynomial.fit(t, values, degree, w=np.sqrt(weights + 1e-6))


def outline(centre, half, outwards):
    """20 points from 11 on the middle line, left to right, and half the height there. outwards: -1 on the image's left."""
    way = np.gradient(centre, axis=0)
    up = np.stack([way[:, 1], -way[:, 0]], 1) / np.linalg.norm(way, axis=1, keepdims=True)
    off = up * np.reshape(half, (-1, 1)) + outwards * LEAN * (centre[-1] - centre[0])
    off[[0, -1]] = 0
    return np.concatenate([centre + off, (centre - off)[9:0:-1]])


def left(grey, rows):
    """20 points of the image-left brow in a level frame. rows: the teacher's upper and lower one, from the outer end."""
    lower, unit = rows[1], len(grey) * people.EYES / people.SIDE
    t = np.linspace(-BEYOND, 1, STEPS)
    line = along(lower, t)
    way = np.gradient(cv2.blur(line, (1, 9), borderType=cv2.BORDER_REPLICATE), axis=0)
    up = np.stack([way[:, 1], -way[:, 0]], 1) / np.linalg.norm(way, axis=1, keepdims=True)
    at = (line[:, None] + up[:, None] * ACROSS[:, None] * unit).astype(np.float32)
    value = cv2.remap(grey, at[..., 0], at[..., 1], cv2.INTER_LINEAR, borderMode=cv2.BORDER_REPLICATE).astype(np.float32)
    value = cv2.GaussianBlur(value, (0, 0), sigmaX=1.0, sigmaY=1.5)
    dark = np.maximum(np.percentile(value, 75, axis=1, keepdims=True) - value, 0)
    wanted = dark * np.exp(-0.5 * ((ACROSS - EXPECTED) / SPREAD) ** 2)

    # The darkest way through the band that does not jump.
    best, back = wanted[0], []
    jump = 0.15 * wanted.max() * np.abs(np.subtract.outer(np.arange(len(ACROSS)), np.arange(len(ACROSS)))) ** 2
    for row in wanted[1:]:
        reach = best[None] - jump
        back.append(reach.argmax(1))
        best = row + reach.max(1)
    path = [int(best.argmax())]
    for step in reversed(back):
        path.append(int(step[path[-1]]))
    path = np.array(path[::-1])

    peak = dark[np.arange(STEPS), path]
    usual = np.median(peak[(t > 0.25) & (t < 0.75)])
    faint = np.flatnonzero((peak < 0.45 * usual) & (t < 0.3))
    end = float(np.clip(t[faint.max()] if len(faint) else -BEYOND, -0.2, 0.15))
    shut = dark <= 0.5 * peak[:, None]          # the band ends where it has faded by half, less what blur adds
    far = np.abs(np.arange(len(ACROSS)) - path[:, None])
    reach = [np.where(shut & side, far, 9).min(1) for side in (np.arange(len(ACROSS)) < path[:, None], np.arange(len(ACROSS)) > path[:, None])]
    half = np.sqrt(np.maximum(((reach[0] + reach[1] - 1) / 2 * (ACROSS[1] - ACROSS[0])) ** 2 - BLUR ** 2, 0))
    seen = peak * (t >= end)
    centre = _smooth(t, ACROSS[path], seen, 3)
    thick = _smooth(t, np.clip(half, THIN, THICK), seen, 1)

    t = end + (1 - end) * SHARES
    line = along(lower, t)
    way = np.gradient(line, axis=0)
    up = np.stack([way[:, 1], -way[:, 0]], 1) / np.linalg.norm(way, axis=1, keepdims=True)
    middle = line + up * np.clip(centre(t), ACROSS[0], ACROSS[-1])[:, None] * unit
    return outline(middle, np.clip(thick(t), THIN, THICK) * unit, -1)


def mirror(points, side):
    """Of one brow: the other one's points in the mirror image."""
    turned = points[..., [*range(10, -1, -1), *range(19, 10, -1)], :].copy()
    turned[..., 0] = side - 1 - turned[..., 0]
    return turned


def both(rgb, mesh):
    """Points 37 to 76 in a level frame of a face."""
    grey = rgb.astype(np.float32).mean(2)
    first = left(grey, mesh[np.array(BROWS[0])])
    turned = mesh * [-1, 1] + [len(grey) - 1, 0]
    second = left(np.ascontiguousarray(grey[:, ::-1]), turned[np.array(BROWS[1])][:, ::-1])
    return np.concatenate([first, mirror(second, len(grey))])
