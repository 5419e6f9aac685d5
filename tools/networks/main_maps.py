"""Keeps what the main network sees of many faces halfway through, for heads that learn from it in minutes: bend_train.py.

usage: main_maps.py FACES.npz SCENES OUTLINES PHOTOS OUT [CROPS]      the first four as in main_train.py
Four minutes on three busy cores, 40 KB a crop. Called again, it adds more. OUT also gets maps of people held out.
"""
import sys
from pathlib import Path

import cv2
import numpy as np
import torch

import covers
import library
import main_train
import parts_data
import ravel
from skin_labels import PEOPLE_NOT_OUTLINED, WITH_FACE

PROCESSES = 3
FROM, BETWEEN = 42, 32              # the layer to go on with; the tensor it reads
FACE, DOUBT, WRONG = range(3)       # a whole face; none, or half of one; what the detector mistook for one
MISTAKEN, TESTS = 150, 1024


def choose(random, data):
    """A row to draw: three in ten are drawn heads."""
    kind = data["kind"]
    drawn = random.random() < 0.3
    while (kind[i := random.integers(len(kind))] == parts_data.DRAWN) != drawn or kind[i] == parts_data.HELD:
        pass
    return i


def crops(random, data, photos, limbs, doubts, count, held=None):
    """As the network takes them, with points, hidden points, what each shows, and which points count."""
    rows = []
    for k in range(count):
        i = choose(random, data) if held is None else random.choice(held)
        grey, p = data["grey"][i].copy(), data["points"][i].astype(float)
        shows = FACE if held is not None else random.choice(3, p=(0.8, 0.12, 0.08))
        counts, hidden = np.ones(226, bool), np.zeros(226, np.int8)
        counts[37:77] = data["brows"][i]
        if data["kind"][i] == parts_data.DRAWN:
            counts[main_train.far_side(p)] = False
        if shows == FACE and (held is not None or random.random() < 0.6):
            hidden = covers.labels(covers.cover(random, grey, p, photos, limbs), p)
        if shows == WRONG:
            x, q = main_train.refused(random, *doubts, 1)[0, 0].numpy(), p
        elif shows == DOUBT and random.random() < 0.5:
            x, q = main_train.as_input([main_train.scene(random, photos)])[0, 0].numpy(), p
        else:
            seen, q = main_train.picture(random, grey, p)
            crop, q = main_train.crop(random, seen, q, random.uniform(0.25, 0.9) if shows == DOUBT else 0)
            x = main_train.as_input([crop])[0, 0].numpy()
        rows.append((x, np.float32(q), hidden, shows, counts))
    return [np.stack(part) for part in zip(*rows)]


def look(rank, path, scenes, outlines, photos, out, count, start_from, first):
    torch.set_num_threads(1)
    cv2.setNumThreads(1)
    cv2.setRNGSeed(first + rank)
    random, stored = np.random.default_rng(100 + first + rank), np.load(path)
    data = {name: stored[name] for name in ("grey", "points", "kind", "brows")}
    limbs = covers.limbs(outlines, photos, WITH_FACE)
    colour = [np.ascontiguousarray(cv2.imread(str(p))[..., ::-1]) for p in sorted(Path(scenes).glob("*-500.jpg"))
              if p.stem not in PEOPLE_NOT_OUTLINED]
    photos = [library.to_grey(p) for p in colour]
    model = ravel.read(start_from)
    weights = [[torch.from_numpy(a) for a in layer.weights] for layer in model.layers]
    model.names_out = dict(maps=BETWEEN, verdict=model.names_out["ip2_cls_2"])

    def write(name, total, photos, limbs, held=None):
        doubts = None if held is not None else main_train.mistaken(random, colour, MISTAKEN)
        found = []
        for _ in range(total // 32):
            x, *known = crops(random, data, photos, limbs, doubts, 32, held)
            with torch.no_grad():
                seen = ravel.forward(model, weights, data=torch.from_numpy(x)[:, None])
            found.append((seen["maps"].half().numpy(), seen["verdict"].numpy(), *known))
        names = "maps", "said", "points", "hidden", "shows", "counts"
        for key, part in zip(names, zip(*found)):
            np.save(f"{out}/{name}-{key}.npy", np.concatenate(part))

    if first + rank == 0:
        write("test", TESTS, photos[3::4], limbs[3::4], np.flatnonzero(data["kind"] == parts_data.HELD))
    for some in (photos, limbs, colour):
        del some[3::4]
    write(str(first + rank), count // PROCESSES, photos, limbs)


def parts(folder):
    return sorted(path.name.split("-")[0] for path in Path(folder).glob("[0-9]*-counts.npy"))


def load(folder, name):
    return [torch.from_numpy(np.load(f"{folder}/{name}-{key}.npy", mmap_mode="c"))
            for key in ("maps", "said", "points", "hidden", "shows", "counts")]


def distances(out, true):
    off = out["fc452"].view(-1, 226, 2) + torch.from_numpy(main_train.MEAN) - true
    return (off.square().sum(2) + 0.05).sqrt() / main_train.eye_distance(true)[:, None] * 100


def until_verdict(model):
    """Without the head for hidden points, which learns afterwards."""
    last = max(i for i, layer in enumerate(model.layers) if layer.outputs[0].id == model.names_out["ip2_cls_2"])
    model.layers = model.layers[:last + 1]
    model.names_out = {name: i for name, i in model.names_out.items() if name != "fc226"}
    return model


def main(path, scenes, outlines, photos, out, count=24000):
    Path(out).mkdir(exist_ok=True)
    given = path, scenes, outlines, photos, out, int(count), str(library.NETS / "lt_main"), len(parts(out))
    torch.multiprocessing.spawn(look, given, PROCESSES)


if __name__ == "__main__":
    main(*sys.argv[1:])
