"""Fits turned.csv: how a detector branch knows that a face is not upright in its own frame. Four minutes.

usage: turned.py FACES SCENES

The teacher's score says "face" for large faces however they are turned. On its coarse feature map a
weighted sum tells the turned ones apart; what it says against a face is taken off the score.
"""
import sys
from pathlib import Path

import cv2
import numpy as np

import faces
import measure
import people
import points
import ravel
from graph import Graph

SIDE, SAMPLES = 192, 1300


def features():
    """The detector's coarse feature map and its scores, for one upright branch."""
    graph, net = Graph("blazeface"), ravel.Writer()
    x = net.input("data", 3, SIDE, SIDE)
    for i, t in enumerate(graph.write(net, x, [136, 140])):
        net.output(t, f"n{i}")
    return net.model()


def cells(model, picture, nose, size):
    """Features of the three cells in the face that score highest, and their scores."""
    at = np.arange(SIDE) * len(picture) // SIDE
    out = ravel.run(model, data=faces.planes(picture[np.ix_(at, at)]) / 127.5 - 1)
    maps, best = out["n0"][0], out["n1"][0].max(0)
    n = maps.shape[1]
    rows, columns = np.mgrid[0:n, 0:n] + 0.5
    away = np.hypot(columns / n - nose[0], rows / n - nose[1])
    best = np.where(away < max(0.35 * size, 0.8 / n), best, -99).reshape(-1)
    return [(maps.reshape(96, -1)[:, i], best[i]) for i in np.argsort(-best)[:3]]


def fit(x, y, weights, ridge=3.0):
    """Logistic regression by Newton steps; the last weight is the constant."""
    scale = x.std(0) + 1e-3
    a = np.concatenate([x / scale, np.ones((len(x), 1))], 1)
    w = np.zeros(a.shape[1])
    for _ in range(12):
        p = 1 / (1 + np.exp(-np.clip(a @ w, -30, 30)))
        h = (a * (weights * p * (1 - p))[:, None]).T @ a + ridge * np.eye(len(w))
        w -= np.linalg.solve(h, a.T @ (weights * (p - y)) + ridge * w)
    return np.concatenate([w[:-1] / scale, w[-1:]])


if __name__ == "__main__":
    cv2.setNumThreads(1)
    random, model = np.random.default_rng(21), features()
    scenes = [np.ascontiguousarray(cv2.imread(str(p))[:, :, ::-1]) for p in sorted(Path(sys.argv[2]).glob("*-500.jpg"))]
    known = []
    for held_out in (False, True):
        for _, _, _, path in people.load(sys.argv[1], held_out):
            rgb = np.ascontiguousarray(cv2.imread(path)[:, :, ::-1])
            known.append((rgb, faces.mesh(rgb)[0], held_out))
    cases = []
    for _ in range(SAMPLES):
        rgb, mesh, held_out = known[random.integers(len(known))]
        size, quarter = np.exp(random.uniform(np.log(0.25), np.log(0.9))), random.choice(4, p=[0.4, 0.2, 0.2, 0.2])
        picture, at = measure.scene(random, people.camera(random, rgb), mesh, scenes[random.integers(len(scenes))], size, quarter,
                                    random.uniform(-40, 40))
        for f, score in cells(model, picture, at[4] / measure.FRAME, size):
            if score > -1:
                cases.append((f, quarter > 0, held_out))
    x, turned, held = (np.array(a) for a in zip(*cases))
    balance = np.where(turned, 1 / turned[~held].mean(), 1 / (~turned[~held]).mean()) / 2
    w = fit(x[~held], turned[~held].astype(float), balance[~held])
    says = x @ w[:-1] + w[-1] > 0
    print(f"{len(x)} cases, right on {np.mean(says == turned):.0%}, held out {np.mean(says[held] == turned[held]):.0%}; "
          f"upright ones doubted {np.mean(says[held & ~turned]):.0%}")
    np.savetxt(points.HERE / "turned.csv", w[None], "%.6g", ",")
