"""The mean shapes that landmark networks and tracker share: what a network gives is the difference to them."""
import numpy as np
from scipy.interpolate import RBFInterpolator

import points

# Values other parts of the library were tuned with; the shapes run exactly through them.
MAIN = {18: (63.72, 107.87), 190: (63.93, 34.05), 0: (22.02, 35.57), 36: (106.05, 35.56)}
INITIAL = {3: (63.79, 106.81), 27: (63.86, 31.23)}
EYE = {0: (9.26, 34.18), 6: (31.77, 24.92), 12: (54.75, 34.18), 18: (32.08, 39.05), 24: (32.55, 31.39), 25: (25.73, 30.64)}
MOUTH = {0: (19.207, 60.1238), 1: (26.2587, 54.588)}
NOSE = {0: (23.9, 13.1), 11: (32.07, 53.55), 22: (40.06, 13.07), 23: (31.98, 9.23), 26: (31.86, 41.65)}
BROW = {0: (9.20832, 37.2205), 1: (12.5233, 32.8518), 10: (54.7783, 37.2205), 19: (13.5704, 36.9118)}

# The initial network's points are built on the eyes' centre e and the way v from there to the mouth.
CHIN, CIRCLE_CENTRE, CIRCLE_RADIUS = 1.7, 0.4, 1.36


def initial_points():
    """29 x 2 x 2: how much of e and of v a point takes, and 29 values: how much of v turned by a quarter."""
    of_e, of_v, of_turned = np.ones(29), np.zeros(29), np.zeros(29)
    of_v[3] = CHIN
    ring = [k for k in range(29) if k not in (3, 27)]
    for k, angle in zip(ring, np.linspace(0, 2 * np.pi, len(ring), endpoint=False)):
        of_v[k], of_turned[k] = CIRCLE_CENTRE + CIRCLE_RADIUS * np.cos(angle), CIRCLE_RADIUS * np.sin(angle)
    return of_e, of_v, of_turned


def bend(shape, fixed):
    """Moves the shape smoothly so that the fixed points lie where they must."""
    ids, goal = list(fixed), np.array(list(fixed.values()))
    move = goal - shape[ids]
    if len(ids) < 3:
        away = np.linalg.norm(shape[:, None] - shape[None, ids], axis=2) + 1e-9
        weight = away ** -2.0
        return shape + (weight / weight.sum(1, keepdims=True)) @ move
    return shape + RBFInterpolator(shape[ids], move, kernel="linear", degree=0)(shape)


def similarity(shape, side, size, centre, across, middle):
    """Into a part's crop: turned level, scaled by its own extent, centred."""
    line = shape[across[1]] - shape[across[0]]
    c, s = line / np.linalg.norm(line)
    return (shape - centre) @ np.array([[c, -s], [s, c]]) * (size / side) + middle


def all_shapes():
    mesh = points.from_mesh(points.mean_mesh())
    low, high = mesh.min(0), mesh.max(0)
    goal_low, goal_high = np.array([21.7, 20.9]), np.array([106.4, 107.9])
    main = bend((mesh - low) / (high - low) * (goal_high - goal_low) + goal_low, MAIN)

    length = lambda s, a, b: np.linalg.norm(s[a] - s[b])
    eye = np.concatenate([main[77:101], main[188:189], main[194:210]])
    eye = similarity(eye, 1.3 * max(length(eye, 0, 12), length(eye, 6, 18)), 64, eye[:24].mean(0), (0, 12), 31.5)
    mouth = main[148:188]
    centre = np.array([(mouth[0, 0] + mouth[12, 0]) / 2, mouth[[0, 6, 12, 18], 1].mean()])
    mouth = similarity(mouth, 1.3 * max(length(mouth, 0, 12), length(mouth, 6, 18)), 128, centre, (0, 12), 64)
    box = main[125:148]
    nose = np.concatenate([box, main[190:194]])
    nose = (nose - (box.min(0) + box.max(0)) / 2) * 64 / (1.4 * max(np.ptp(box, 0))) + 31.5
    brow = similarity(main[37:57], length(main, 37, 47), 40, main[37], (0, 10), (12, 34))

    e, v = np.array(INITIAL[27]), (np.array(INITIAL[3]) - INITIAL[27]) / CHIN
    of_e, of_v, of_turned = initial_points()
    initial = of_e[:, None] * e + of_v[:, None] * v + of_turned[:, None] * np.array([-v[1], v[0]])
    lids = bend(eye[:25], {k: v for k, v in EYE.items() if k < 25})
    eye = np.concatenate([lids, eye[25:] + lids[24] - eye[24]])
    eye[25] = EYE[25]
    shapes = dict(main=main, initial=initial, eye=eye, mouth=bend(mouth, MOUTH),
                  nose=bend(nose, NOSE), brow=bend(brow, BROW))
    return {name: shape.astype(np.float32) for name, shape in shapes.items()}


if __name__ == "__main__":
    out = points.HERE / "../../data/tables/mean_shapes.bin"
    with open(out, "wb") as file:
        for name, shape in all_shapes().items():
            print(name, shape.shape, shape.min(0).round(1), shape.max(0).round(1))
            file.write(shape.astype("<f4").tobytes())
