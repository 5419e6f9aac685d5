"""Labelled faces for the age and gender network.

usage: attributes_data.py FACES OUT.npz [COUNT]     FACES holds folders male and female; about 10 minutes for 6000

The teacher (faceres) gives the age, as an expected value, and how sure the gender is; pairs of one
gender take it from the folder's name.
"""
import sys

import cv2
import numpy as np
import torch

import people
from graph import Graph, same_pads


class FaceRes:
    def __init__(self):
        self.nodes = Graph("faceres").nodes
        self.consts = []
        for n in self.nodes:
            c = [np.ascontiguousarray(a) for a in n["consts"]]
            if n["op"] == "Conv2D":
                c[0] = np.ascontiguousarray(c[0].transpose(3, 2, 0, 1))
            elif n["op"] == "DepthwiseConv2dNative":
                c[0] = np.ascontiguousarray(c[0].transpose(2, 3, 0, 1))
            elif c and n["op"] in ("Mul", "Add"):
                c[0] = c[0].reshape(1, -1, 1, 1)
            self.consts.append([torch.from_numpy(a) if a.dtype == np.float32 else a for a in c])

    def __call__(self, rgb):
        """rgb: N x 224 x 224 x 3 bytes. Returns the chance of a man and the age in years."""
        y = {}
        with torch.no_grad():
            for i, (n, c) in enumerate(zip(self.nodes, self.consts)):
                x = y[n["inputs"][0]] if n["inputs"] else None
                if n["op"] == "Placeholder":
                    r = torch.from_numpy(rgb.astype(np.float32)).permute(0, 3, 1, 2)
                elif n["op"] in ("Conv2D", "DepthwiseConv2dNative"):
                    k, s = c[0].shape[2], n["stride"]
                    a, b = same_pads(x.shape[2], k, s)
                    x = torch.nn.functional.pad(x, (a, b, a, b))
                    r = torch.nn.functional.conv2d(x, c[0], stride=s, groups=x.shape[1] if n["op"][0] == "D" else 1)
                elif n["op"] == "Mean":
                    r = x.mean((2, 3))
                elif n["op"] == "_FusedMatMul":
                    r = x @ c[0] + c[1]
                    r = r.relu() if "Relu" in n["fused"] else r
                else:
                    r = {"Mul": lambda: x * c[0], "Add": lambda: x + c[0], "Relu": lambda: x.relu(),
                         "Minimum": lambda: torch.minimum(x, c[0]), "Maximum": lambda: torch.maximum(x, c[0]),
                         "Sigmoid": lambda: x.sigmoid(), "Softmax": lambda: x.softmax(1)}[n["op"]]()
                y = {k: v for k, v in y.items() if any(k in m["inputs"] for m in self.nodes[i + 1:i + 6])}
                y[i] = r
                if n["op"] == "Sigmoid":
                    gender = r[:, 0].numpy()
                if n["op"] == "Softmax":
                    age = (r @ torch.arange(r.shape[1], dtype=torch.float32)).numpy()
        return gender, age


def teacher_crop(frame):
    side, top = 3.6 * people.EYES, people.SIDE / 2 + 0.45 * people.EYES
    m = np.array([[side / 224, 0, people.SIDE / 2 - side / 2], [0, side / 224, top - side / 2]])
    return cv2.warpAffine(frame, m, (224, 224), flags=cv2.INTER_LINEAR | cv2.WARP_INVERSE_MAP,
                          borderMode=cv2.BORDER_REPLICATE)


if __name__ == "__main__":
    torch.set_num_threads(3)
    folder, out, count = sys.argv[1], sys.argv[2], int(sys.argv[3]) if len(sys.argv) > 3 else 6000
    random, teach = np.random.default_rng(1), FaceRes()
    known = people.load(folder)
    print(len(known), "people", flush=True)
    frames, genders, ages = [], [], []
    while len(frames) < count:
        batch, own = [], []
        for _ in range(16):
            a, b = (known[i] for i in random.choice(len(known), 2, replace=False))
            batch.append(people.mix(random, a, b)[0])
            own.append(a[2] if a[2] == b[2] else -1)
        man, age = teach(np.stack([teacher_crop(f) for f in batch]))
        for f, g, m, a in zip(batch, own, man, age):
            frames.append(f[20:180, 20:180])
            genders.append(g if g >= 0 else 1 - m)      # 0 male, 1 female
            ages.append(a)
        if len(frames) % 320 == 0:
            print(len(frames), flush=True)
    np.savez(out, frames=np.stack(frames), gender=np.array(genders, np.float32), age=np.array(ages, np.float32))
