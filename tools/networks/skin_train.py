"""Trains the skin network and writes it. Forty minutes on three threads.

usage: skin_train.py LABELS.npz SCENES PORTRAIT SKIN [MINUTES [START.pt]]
LABELS from skin_labels.py; SCENES: photos without people; PORTRAIT and SKIN: a check picture and its mask;
START.pt: weights to go on from, as each run leaves them in /tmp/skin_seg.pt

People are cut out and put before other scenes, walls and wood, at all sizes and in skin-coloured
clothes: colour alone must not decide.
"""
import sys
import time
from pathlib import Path

import cv2
import numpy as np
import torch
import torch.nn as nn
import torch.nn.functional as F

import people
import points
import ravel

SIDE = 512
UNKNOWN = 2
CROP, CROPPED = 320, 0.6     # most of the training sees a part of the picture: three times as many


def surface(random, vivid=False):
    """A wall, boards, sand or cloth in a colour near skin, or in any other."""
    u, v = np.meshgrid(np.linspace(0, 1, SIDE, dtype=np.float32), np.linspace(0, 1, SIDE, dtype=np.float32))
    tone = np.array([200, 150, 115]) * np.exp(random.normal(0, [0.25, 0.3, 0.4])) if random.random() < 0.7 else random.uniform(20, 240, 3)
    if vivid and random.random() < 0.6:
        tone = np.array([225, random.uniform(60, 170), random.uniform(20, 110)]) * random.uniform(0.4, 1.1)
    noise = lambda w, h: cv2.resize(random.normal(0, 1, (h, w)).astype(np.float32), (SIDE, SIDE), interpolation=cv2.INTER_CUBIC)
    kind = random.integers(4)
    if kind == 0:                                        # boards with a grain
        grain = noise(int(random.uniform(30, 200)), int(random.uniform(2, 8))) * 0.12 + noise(6, 3) * 0.1
        gaps = np.where((u * random.uniform(3, 12)) % 1 < 0.03, 0.5, 1)
        x = (1 + grain) * gaps
    elif kind == 1:                                      # sand, plaster
        x = 1 + noise(5, 5) * 0.08 + noise(SIDE // 2, SIDE // 2) * random.uniform(0, 0.12)
    elif kind == 2:                                      # bricks
        rows = random.uniform(6, 20)
        shift = (np.floor(v * rows) % 2) * 0.5
        joint = ((v * rows) % 1 < 0.1) | ((u * rows / 2 + shift) % 1 < 0.05)
        x = np.where(joint, 1.25, 1) * (1 + noise(24, 24) * 0.1)
    else:                                                # folds
        x = 1 + 0.2 * np.sin(noise(4, 4) * 3 + u * random.uniform(5, 30)) * random.uniform(0.2, 1)
    x = x * (1 + (u - 0.5) * random.uniform(-0.6, 0.6) + (v - 0.5) * random.uniform(-0.6, 0.6))
    x = x[..., None] * tone
    return np.clip(np.rot90(x) if random.random() < 0.5 else x, 0, 255).astype(np.uint8)


def scenery(random, scenes):
    if random.random() < 0.45:
        return surface(random)
    s = scenes[random.integers(len(scenes))]
    h = int(random.uniform(0.3, 1) * s.shape[0])
    w = int(random.uniform(0.3, 1) * s.shape[1])
    y, x = random.integers(s.shape[0] - h + 1), random.integers(s.shape[1] - w + 1)
    return cv2.resize(s[y:y + h, x:x + w], (SIDE, SIDE), interpolation=cv2.INTER_AREA)


def litter(random, picture, cloth, largest):
    """Things of any outline, many of them round as badges, balls and heads are: none is skin. Also where they lie."""
    mask = np.zeros((SIDE, SIDE), np.uint8)
    for _ in range(random.integers(1, 6)):
        middle, size = random.uniform(0, SIDE, 2), np.exp(random.uniform(np.log(10), np.log(largest)))
        if random.random() < 0.4:
            cv2.ellipse(mask, (middle, 2 * size * random.uniform(0.5, 1, 2), random.uniform(0, 180)), 255, -1)
            continue
        angles = np.sort(random.uniform(0, 2 * np.pi, random.integers(3, 12)))
        outline = middle + size * random.uniform(0.4, 1, (len(angles), 1)) * np.stack([np.cos(angles), np.sin(angles)], 1)
        cv2.fillPoly(mask, [outline.astype(np.int32)], 255)
    mask = cv2.GaussianBlur(mask, (0, 0), random.uniform(0.6, 3)).astype(np.float32)[..., None] / 255
    return (picture * (1 - mask) + cloth * mask).astype(np.uint8), mask[..., 0] > 0.5


def body(random, picture, label, cloth, m, face):
    """A clothed trunk below a head, as the portraits end at the shoulders. Returns its breast."""
    height, middle = face[3] - face[1], (face[0] + face[2]) / 2
    half = np.array([0.25, random.uniform(0.7, 1.2), random.uniform(0.8, 1.6), random.uniform(0.7, 1.6)])
    down = np.array([0.02, random.uniform(0.3, 0.5), 1.8, 5])
    outline = np.stack([np.concatenate([-half, half[::-1]]), np.concatenate([down, down[::-1]])], 1) * height + [middle, face[3]]
    mask = cv2.fillPoly(np.zeros((SIDE, SIDE), np.uint8), [(outline @ m[:, :2].T + m[:, 2]).astype(np.int32)], 255)
    mask = cv2.GaussianBlur(mask, (0, 0), 1).astype(np.float32)[..., None] / 255
    label[mask[..., 0] > 0.5] = 0
    picture = (picture * (1 - mask) + np.clip(cloth * np.float32(random.uniform(0.5, 1.2)), 0, 255) * mask).astype(np.uint8)
    return picture, m[:, :2] @ [middle + random.uniform(-0.7, 0.7) * height, face[3] + random.uniform(0.5, 2) * height] + m[:, 2]


def badges(random, picture, label, breasts):
    """Emblems, buttons and dials: round, with fine drawing inside, as small faces are."""
    for place in [random.uniform(0, SIDE, 2) for _ in range(random.integers(1, 5))] + breasts:
        (x, y), size = place, np.exp(random.uniform(np.log(6), np.log(50)))
        sides = size * random.uniform(0.6, 1, 2)
        colour = lambda: random.uniform(0, 255, 3) if random.random() < 0.6 else random.uniform(0, 255) * np.ones(3)
        cv2.ellipse(picture, ((x, y), 2 * sides, 0), colour(), -1, cv2.LINE_AA)
        cv2.ellipse(picture, ((x, y), 2 * sides * random.uniform(0.6, 0.9), 0), colour(), -1, cv2.LINE_AA)
        cv2.ellipse(label, ((x, y), 2 * sides, 0), 0, -1)
        for _ in range(random.integers(2, 9)):
            a, b = (np.array([x, y]) + random.uniform(-0.6, 0.6, (2, 2)) * sides).astype(int).tolist()
            if random.random() < 0.5:
                cv2.line(picture, a, b, colour(), int(1 + size * random.uniform(0, 0.2)), cv2.LINE_AA)
            else:
                cv2.ellipse(picture, (a, sides * random.uniform(0.1, 0.6, 2), random.uniform(0, 180)), colour(), -1, cv2.LINE_AA)
    return picture, label


def lamps(random, rgb, strength):
    """Light of two colours from two sides, as in bars and at parties."""
    h, w = rgb.shape[:2]
    v, u = np.mgrid[-1:1:h * 1j, -1:1:w * 1j].astype(np.float32)
    a = random.uniform(0, 2 * np.pi)
    ramp = 1 / (1 + np.exp(-random.uniform(1, 6) * (u * np.cos(a) + v * np.sin(a) + random.uniform(-0.5, 0.5))))
    one, other = np.exp(random.normal(0, strength, (2, 3)) + random.normal(-0.1, 0.2, (2, 1))).astype(np.float32)
    return np.clip(rgb * (other + ramp[..., None].astype(np.float32) * (one - other)), 0, 255).astype(np.uint8)


def tinted(random, rgb, label, person, face):
    """Another skin tone for the whole person, now and then other hair and another cloth."""
    x = rgb.astype(np.float32)
    if random.random() < 0.6:
        dark = random.uniform(0, 0.75) if random.random() < 0.6 else random.uniform(-0.3, 0)
        x = 255 * (x / 255) ** (1 + dark * np.array([0.7, 1, 1.15])) * (1 - 0.25 * max(dark, 0))
    middle, half = (face[:2] + face[2:]) / 2, (face[2:] - face[:2]) / 2
    v, u = np.mgrid[:rgb.shape[0], :rgb.shape[1]].astype(np.float32)
    around = ((u - middle[0]) / half[0]) ** 2 + ((v - middle[1]) / half[1]) ** 2 > 0.7
    hair = around & (label == 0) & (person > 128) & (v < face[3])
    if random.random() < 0.5 and hair.any():
        tone = np.array([165, 125, 85]) * np.exp(random.normal(0, [0.3, 0.3, 0.4]))
        shade = x.mean(2, keepdims=True) / max(x[hair].mean(), 1)
        x[hair] = (tone * np.clip(shade, 0.1, 2.5) ** random.uniform(0.3, 0.9))[hair]
    below = (np.arange(len(rgb))[:, None] > face[3] + 0.12 * (face[3] - face[1])) & (label == 0) & (person > 128)
    if random.random() < 0.5 and below.any():
        cloth = surface(random, True)[:rgb.shape[0], :rgb.shape[1]].astype(np.float32)
        shade = x.mean(2, keepdims=True) / max(x[below].mean(), 1)
        x[below] = (cloth * (0.3 + 0.7 * np.clip(shade, 0.3, 1.7)))[below]
    return np.clip(x, 0, 255).astype(np.uint8)


def scene(random, data, scenes, ids):
    """(RGB picture, label 0, 1 or 2) of 512 x 512."""
    picture = scenery(random, scenes)
    if random.random() < 0.4:
        picture, _ = litter(random, picture, surface(random, True), 250)
    label = np.zeros((SIDE, SIDE), np.uint8)
    count = random.choice(6, p=[0.06, 0.44, 0.16, 0.2, 0.09, 0.05])
    stretch = np.exp(random.uniform(-0.6, 0.6))           # the library squeezes every photo into the square
    group = np.exp(random.uniform(np.log(0.08), np.log(0.3)))
    places = random.permutation(count) + random.uniform(0.2, 0.8, count)
    cloth, breasts = surface(random, True), []
    for k in range(count):
        i = ids[random.integers(len(ids))]
        x0, y0, x1, y1 = data["face"][i]
        size = np.exp(random.uniform(np.log(0.08), np.log(0.85))) if count == 1 else group * random.uniform(0.8, 1.25)
        goal = np.array([(places[k] / count) if count > 1 else random.uniform(0.1, 0.9), random.uniform(0.15, 0.75)]) * SIDE
        k = size * SIDE / (y1 - y0) / max(stretch, 1)
        a = np.deg2rad(random.normal(0, 10))
        flip = random.choice([-1, 1])
        m = np.array([[k * np.cos(a) * flip, -k * np.sin(a)], [k * np.sin(a) * flip, k * np.cos(a)]]) * [[stretch], [1]]
        middle = np.array([(x0 + x1) / 2, (y0 + y1) / 2])
        m = np.concatenate([m, (goal - m @ middle)[:, None]], 1)
        rgb = tinted(random, data["rgb"][i], data["skin"][i], data["person"][i], data["face"][i])
        if random.random() < 0.6:
            picture, breast = body(random, picture, label, cloth, m, data["face"][i])
            breasts.append(breast)
        if random.random() < 0.6:
            rgb = lamps(random, rgb, 0.25)
        cover = np.full(rgb.shape[:2], 255, np.uint8) if random.random() < 0.2 else data["person"][i]
        if k < 0.6:
            rgb = cv2.GaussianBlur(rgb, (0, 0), 0.4 / k)
        put = lambda a, way: cv2.warpAffine(a, m, (SIDE, SIDE), flags=way)
        alpha = put(cover, cv2.INTER_LINEAR)
        alpha = cv2.GaussianBlur(alpha, (0, 0), random.uniform(0.5, 2)).astype(np.float32)[..., None] / 255
        picture = (picture * (1 - alpha) + put(rgb, cv2.INTER_LINEAR) * alpha).astype(np.uint8)
        label = np.where(alpha[..., 0] > 0.5, put(data["skin"][i], cv2.INTER_NEAREST), label)
    if random.random() < 0.2:
        picture, hidden = litter(random, picture, scenery(random, scenes), 40)
        label[hidden] = 0
    if random.random() < 0.5:
        picture, label = badges(random, np.ascontiguousarray(picture), label, breasts)
    if random.random() < 0.35:
        picture = lamps(random, picture, 0.25)
    return people.camera(random, picture, 0.8), label


class Pair(nn.Sequential):
    """Depthwise 3x3 and 1x1, each with batch norm and ReLU."""

    def __init__(self, inputs, outputs, stride=1):
        super().__init__(nn.Conv2d(inputs, inputs, 3, stride, 1, groups=inputs, bias=False), nn.BatchNorm2d(inputs), nn.ReLU(),
                         nn.Conv2d(inputs, outputs, 1, bias=False), nn.BatchNorm2d(outputs), nn.ReLU())


WIDE = 176


class Net(nn.Module):
    """A chain down to a sixteenth and up again; a short cut brings the fine edges from a quarter."""

    def __init__(self):
        super().__init__()
        self.early = nn.Sequential(nn.Conv2d(3, 16, 3, 2, 1, bias=False), nn.BatchNorm2d(16), nn.ReLU(), *Pair(16, 32, 2), *Pair(32, 32))
        self.deep = nn.Sequential(*Pair(32, 80, 2), *Pair(80, 80), *Pair(80, WIDE, 2),
                                  *(layer for _ in range(8) for layer in Pair(WIDE, WIDE)), nn.ConvTranspose2d(WIDE, 24, 4, 4))
        self.last = nn.Sequential(nn.Conv2d(56, 24, 1, bias=False), nn.BatchNorm2d(24), nn.ReLU(), *Pair(24, 24),
                                  nn.ConvTranspose2d(24, 2, 4, 4))

    def forward(self, x):
        fine = self.early(x)
        return self.last(torch.cat([fine, self.deep(fine)], 1))


def write_chain(net, x, layers):
    for i, layer in enumerate(layers):
        if isinstance(layer, nn.ReLU):
            x = net.relu(x)
        if not isinstance(layer, (nn.Conv2d, nn.ConvTranspose2d)):
            continue
        kernel, bias = layer.weight.detach().clone(), None if layer.bias is None else layer.bias.detach().clone()
        norm = layers[i + 1] if i + 1 < len(layers) and isinstance(layers[i + 1], nn.BatchNorm2d) else None
        if norm is not None:
            gain = norm.weight.detach() / (norm.running_var + norm.eps).sqrt()
            kernel, bias = kernel * gain[:, None, None, None], norm.bias.detach() - norm.running_mean * gain
        if layer.in_channels == 3:
            kernel = kernel / 64         # trained on (byte - 128) / 64
        if isinstance(layer, nn.Conv2d):
            x = net.conv(x, kernel, bias, layer.stride[0], (layer.padding[0],) * 4, layer.groups)
        else:
            x = net.deconv(x, kernel, bias, layer.stride[0])
    return x


def export(model, stem):
    net = ravel.Writer(ravel.GPU)
    fine = write_chain(net, net.input("data", 3, SIDE, SIDE), model.early)
    coarse = write_chain(net, fine, model.deep)
    net.output(write_chain(net, net.concat([fine, coarse]), model.last), "clftopout")
    return net.save(stem)


def agreement(found, label):
    found, skin = found & (label != UNKNOWN), label == 1
    return (found & skin).sum() / max((found | skin).sum(), 1)


def to_input(rgb):
    """Planes blue, green, red, minus 128."""
    return rgb[..., ::-1].transpose(2, 0, 1).astype(np.float32) - 128


def check(model, data, portrait, skin):
    """Overlap on held-out people in their own pictures, and on the portrait."""
    def one(rgb, label):
        rgb, label = cv2.resize(rgb, (SIDE, SIDE)), cv2.resize(label, (SIDE, SIDE), interpolation=cv2.INTER_NEAREST)
        out = ravel.run(model, data=to_input(rgb)[None])["clftopout"][0]
        return agreement(out[1] >= out[0], label)
    def wide(rgb, label):
        """In the middle of a 16:9 photo, so that the person comes out narrow."""
        side = int(rgb.shape[1] * 0.39)
        return (cv2.copyMakeBorder(rgb, 0, 0, side, side, cv2.BORDER_REFLECT),
                cv2.copyMakeBorder(label, 0, 0, side, side, cv2.BORDER_CONSTANT, value=UNKNOWN))
    known = [(data["rgb"][i], data["skin"][i]) for i in np.flatnonzero(data["held"])]
    held, squeezed = [one(*p) for p in known], [one(*wide(*p)) for p in known]
    return (f"held out {np.mean(held):.3f} (least {min(held):.3f}), in wide photos {np.mean(squeezed):.3f} "
            f"(least {min(squeezed):.3f}), portrait {one(portrait, skin):.3f}")


def batches(data, scenes, count, queue, seed):
    cv2.setNumThreads(1)
    random, ids = np.random.default_rng(seed), np.flatnonzero(~data["held"])
    while True:
        pairs = [scene(random, data, scenes, ids) for _ in range(count)]
        queue.put((np.stack([to_input(p) for p, _ in pairs]).astype(np.int8), np.stack([a for _, a in pairs])))


if __name__ == "__main__":
    labels, folder, portrait, skin, *rest = sys.argv[1:]
    minutes = float(rest[0]) if rest else 40
    data = dict(np.load(labels))
    scenes = [cv2.cvtColor(cv2.imread(str(p)), cv2.COLOR_BGR2RGB) for p in sorted(Path(folder).glob("*-500.jpg"))]
    portrait, skin = cv2.cvtColor(cv2.imread(portrait), cv2.COLOR_BGR2RGB), (cv2.imread(skin, 0) > 127).astype(np.uint8)
    torch.manual_seed(1)
    torch.set_num_threads(1)     # more of them mostly wait for each other: three were eight times slower on a busy machine
    context = torch.multiprocessing.get_context("spawn")
    queue = context.Queue(6)
    makers = [context.Process(target=batches, args=(data, scenes, 8, queue, seed), daemon=True) for seed in (2, 3, 4)]
    for maker in makers:
        maker.start()
    net, stem = Net().to(memory_format=torch.channels_last), str(points.HERE / "../../data/networks/skin_seg")
    rate = 1e-3 if len(rest) > 1 else 3e-3
    if len(rest) > 1:
        print(net.load_state_dict(torch.load(rest[1]), strict=False))
    best = torch.optim.AdamW(net.parameters(), 3e-3, weight_decay=0.01)
    mean = torch.optim.swa_utils.AveragedModel(net, avg_fn=lambda old, new, _: old + 0.01 * (new - old), use_buffers=True).eval()
    start, step, total = time.time(), 0, 0.0
    while (done := (time.time() - start) / 60 / minutes) < 1:
        for group in best.param_groups:
            group["lr"] = rate * min(1, step / 100) * 0.5 * (1 + np.cos(np.pi * done)) + 1e-5
        x, label = (torch.from_numpy(a) for a in queue.get())
        if done < CROPPED:
            r, c = torch.randint(0, (SIDE - CROP) // 16 + 1, (2,)).tolist()
            x, label = (a[..., 16 * r:16 * r + CROP, 16 * c:16 * c + CROP] for a in (x, label))
        out = net((x.float() / 64).to(memory_format=torch.channels_last))
        loss = F.cross_entropy(out, label.long(), ignore_index=UNKNOWN)
        chance = out.softmax(1)[:, 1]
        known, is_skin = (label != UNKNOWN).float(), (label == 1).float()
        both = (chance * is_skin).sum((1, 2))
        either = (chance * known).sum((1, 2)) + is_skin.sum((1, 2)) - both
        loss = loss + 0.5 * (1 - (both + 200) / (either + 200)).mean()
        best.zero_grad()
        loss.backward()
        best.step()
        mean.update_parameters(net)
        step, total = step + 1, total + float(loss)
        if step % 400 == 0:
            found = check(export(mean.module, "/tmp/skin_seg"), data, portrait, skin)
            print(f"{step} steps, {done:.0%}, loss {total / 400:.3f}, {found}", flush=True)
            torch.save(mean.module.state_dict(), "/tmp/skin_seg.pt")
            total = 0.0
    print("written:", check(export(mean.module, stem), data, portrait, skin))
    for maker in makers:
        maker.terminate()
