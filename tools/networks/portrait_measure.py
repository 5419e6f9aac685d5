"""How much of the skin's detail the whole-portrait retouch keeps, and how much of drawn spots it leaves. Half a minute.

usage: portrait_measure.py FOLDER [NAME...]     FOLDER: files of `gallery teach`, by default A, B and the people held out

Detail of s pixels is grey blurred with s, minus grey blurred with 2 s; the share that is still there. Spots are drawn on bare
skin; the share of their contrast that is left, in full and in dim light. One drawing says little: on the same face the share
varies by 0.03 to 0.07, so the mean of many counts.
"""
import sys

import cv2
import numpy as np
import torch

import portrait_data
import portrait_train
from skin_train import go_on

MOST = 330      # pixels: narrower faces get smaller spots
DRAWINGS = 40
AROUND = 160    # pixels round the face's skin that the network sees, more than it looks at


def retouch(net, bgr, gate):
    with torch.no_grad():
        out = net(*planes(bgr, gate))[0].numpy()
    return np.clip((out[::-1].transpose(1, 2, 0) + 1) * 127.5 + 0.5, 0, 255).astype(np.uint8)


def planes(bgr, gate):
    x = np.ascontiguousarray(bgr[..., ::-1].transpose(2, 0, 1)[None].astype(np.float32)) / 127.5 - 1
    return torch.from_numpy(x), torch.from_numpy(gate[None, None])


def work(stem):
    """The photo and its label map at the network's size, the face's width there and its first points. Small photos keep
    their size and stand in the middle."""
    photo, _, mask, faces = portrait_data.read(stem)
    (height, width), size = photo.shape[:2], portrait_data.WIDE
    to = size if width > 1000 else (width, height)
    labels = portrait_data.label_map(mask, faces, (width, height), to)
    photo = cv2.resize(photo, to, interpolation=cv2.INTER_LINEAR)
    top, left = (size[1] - to[1]) // 2, (size[0] - to[0]) // 2
    around = (top, size[1] - to[1] - top, left, size[0] - to[0] - left)
    p = faces[0][1] * (to[0] / width, to[1] / height) + (left, top)
    return (cv2.copyMakeBorder(photo, *around, cv2.BORDER_REFLECT_101),
            cv2.copyMakeBorder(labels, *around, cv2.BORDER_CONSTANT, value=0), p)


def detail(before, after, skin):
    shares = []
    for size in (1, 2, 4, 8):
        a, b = ((cv2.GaussianBlur(g, (0, 0), size) - cv2.GaussianBlur(g, (0, 0), 2 * size))[skin]
                for g in (cv2.cvtColor(v, cv2.COLOR_BGR2GRAY).astype(np.float32) for v in (before, after)))
        shares.append((a * b).mean() / (a * a).mean())
    return " ".join(f"{s:.2f}" for s in shares)


def spots_left(net, photo, gate, skin, face, light):
    seen, shares = np.clip(photo * light + 0.5, 0, 255).astype(np.uint8), []
    clean = retouch(net, seen, gate).astype(np.float32)
    for seed in range(20, 20 + DRAWINGS):
        spoilt = portrait_data.add_spots(np.random.default_rng(seed), seen.astype(np.float32), skin, 25, (2, 8 * min(1, face / MOST)))
        spoilt = np.clip(spoilt, 0, 255).astype(np.uint8)
        put = np.abs(spoilt.astype(np.float32) - seen).sum(2)
        left = np.abs(retouch(net, spoilt, gate) - clean).sum(2)
        shares.append(left[put > 24 * light].sum() / put[put > 24 * light].sum())
    return np.mean(shares)


def main(folder, *names):
    torch.set_num_threads(2)    # more wait for each other on a busy machine
    net = None
    for name in names or ("A", "B", "031m", "015f", "071m"):
        photo, labels, p = work(f"{folder}/{name}")
        face = np.ptp(p[:37, 0])
        bare = ((labels == 42) | (labels == 210) | (labels == 225)).astype(np.uint8)
        if name.endswith("m") or name == "B":
            bare[int(p[90][1]):] = 0        # below the nose may be a beard
        side = max(5, int(0.07 * face)) | 1
        skin = cv2.erode(bare, np.ones((side, side))).astype(np.float32)
        near = tuple(slice(max(0, rows.min() - AROUND) // 16 * 16, (rows.max() + AROUND) // 16 * 16) for rows in np.nonzero(skin))
        photo, gate, skin = photo[near], portrait_data.gate(labels[near]), skin[near]
        net = net or go_on(portrait_train.Net(), portrait_train.shipped(), *planes(photo, gate)).eval()
        left = [spots_left(net, photo, gate, skin, face, light) for light in (1, 0.35)]
        print(f"{name:6} face {face:3.0f}   detail kept: {detail(photo, retouch(net, photo, gate), skin > 0)}   "
              f"spots left: {left[0]:.2f}, at 35 % light {left[1]:.2f}", flush=True)


if __name__ == "__main__":
    main(*sys.argv[1:])
