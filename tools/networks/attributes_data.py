"""Labelled faces for the age and gender network.

usage: attributes_data.py FACES OUT.npz [COUNT]     FACES comes from gather.py; about 10 minutes for 6000

The teacher (faceres) gives the age, as an expected value, and how sure the gender is; pairs of one
gender take it from the folder's name.
"""
import sys

import cv2
import numpy as np
import torch

import people
from graph import Graph, evaluate


def teach(graph, rgb):
    """rgb: N x 224 x 224 x 3 bytes. Returns the chance of a man and the age in years."""
    ends = [i for i, n in enumerate(graph.nodes) if n["op"] in ("Sigmoid", "Softmax")]
    man, years = evaluate(graph, rgb.astype(np.float32).transpose(0, 3, 1, 2), ends)
    return man[:, 0], years @ np.arange(years.shape[1])


def teacher_crop(frame):
    side, top = 3.6 * people.EYES, people.SIDE / 2 + 0.45 * people.EYES
    m = np.array([[side / 224, 0, people.SIDE / 2 - side / 2], [0, side / 224, top - side / 2]])
    return cv2.warpAffine(frame, m, (224, 224), flags=cv2.INTER_LINEAR | cv2.WARP_INVERSE_MAP,
                          borderMode=cv2.BORDER_REPLICATE)


if __name__ == "__main__":
    torch.set_num_threads(3)
    folder, out, count = sys.argv[1], sys.argv[2], int(sys.argv[3]) if len(sys.argv) > 3 else 6000
    random, graph = np.random.default_rng(1), Graph("faceres")
    known = people.load(folder)
    print(len(known), "people", flush=True)
    frames, genders, ages = [], [], []
    while len(frames) < count:
        batch, own = [], []
        for _ in range(16):
            a, b = (known[i] for i in random.choice(len(known), 2, replace=False))
            batch.append(people.mix(random, a, b)[0])
            own.append(a[2] if a[2] == b[2] else -1)
        man, age = teach(graph, np.stack([teacher_crop(f) for f in batch]))
        for f, g, m, a in zip(batch, own, man, age):
            frames.append(f[20:180, 20:180])
            genders.append(g if g >= 0 else 1 - m)      # 0 male, 1 female
            ages.append(a)
        if len(frames) % 320 == 0:
            print(len(frames), flush=True)
    np.savez(out, frames=np.stack(frames), gender=np.array(genders, np.float32), age=np.array(ages, np.float32))
