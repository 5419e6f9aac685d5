"""The face detector's box networks: an upright branch made of a teacher, and the six files made of a branch.

A branch finds upright faces only. Its weights, turned by a quarter, find those that lie on their side; so a network for
any way up has four branches with the same weights. detector_train.py trains the branch.
"""
import numpy as np

import ravel
from convert import OUT, blue_first, colour_input
from graph import Graph, turn_pads

NEVER = -20.0
UPRIGHT_GAIN = 0.8    # a face between two branches is taken for upright: heads lean more often than pictures lie
SMALLEST = 12         # pixels of 192
BOX_SHIFT = 0.18      # of the way from eyes to mouth: the box then holds the face from nose root to chin
CAFFE, TORCH = ((104, 117, 123), 1), ((123.68, 116.78, 103.94), 0.017)


def broken_logarithm(low, high, size, pieces=8):
    """5 ln(w / size) as a start value and slopes gained at knots. No box is smaller than the smallest face looked for."""
    knots = np.geomspace(low, high, pieces + 1)
    values = 5 * np.log(np.maximum(knots, SMALLEST) / size)
    slopes = np.diff(values) / np.diff(knots)
    return values[0], knots[:-1], np.diff(slopes, prepend=0)


def upright():
    """The teacher as a network for upright faces: scores, boxes and priors as this library's detector wants them."""
    graph, net, parts = Graph("blazeface"), ravel.Writer(), []
    image = colour_input(net, "data", 192, *CAFFE)
    fine, coarse = graph.write(net, image, [130, 136], first_kernel=blue_first)
    for features, logits, values, anchors, size, span in (fine, 131, 132, 2, 32, (7, 100)), (coarse, 140, 139, 6, 96, (24, 260)):
        kernel = graph.kernel(values)[:, :, 0, 0].reshape(anchors, 16, 96)
        kernel = np.concatenate([kernel, graph.nodes[values]["consts"][1].reshape(anchors, 16, 1)], 2)
        centre = kernel[:, 0:2] + BOX_SHIFT * (kernel[:, 10:12] - (kernel[:, 4:6] + kernel[:, 6:8]) / 2)
        start, knots, slopes = broken_logarithm(*span, size)
        bent = np.repeat(kernel[:, 2:3], len(knots), 1)                     # the box is square: its width serves
        bent[..., -1] -= knots
        bent = bent.reshape(-1, 97)
        bends = net.relu(net.conv(features, bent[:, :96, None, None], bent[:, 96]))
        offsets, bias = np.zeros((anchors, 4, 96 + len(bent))), np.zeros((anchors, 4))
        offsets[:, :2, :96], bias[:, :2], bias[:, 2:] = centre[..., :96] / (0.1 * size), centre[..., 96] / (0.1 * size), start
        for a in range(anchors):
            offsets[a, 2:, 96 + a * len(knots):96 + (a + 1) * len(knots)] = slopes
        scores, logit = np.zeros((anchors, 2, 96)), np.zeros((anchors, 2))
        scores[:, 1], logit[:, 1] = graph.kernel(logits)[:, :, 0, 0], graph.nodes[logits]["consts"][1]
        heads = (net.concat([features, bends]), offsets, bias), (features, scores, logit)
        maps = (net.conv(x, m.reshape(-1, x.c, 1, 1), b.ravel()) for x, m, b in heads)
        parts.append((*(net.flatten(net.channels_last(m)) for m in maps), net.priors(features, image, [size] * anchors)))
    return finish(net, parts, 2)


def finish(net, parts, classes):
    offsets, scores, priors = (net.concat(list(p)) for p in zip(*parts))
    scores = net.flatten(net.softmax(net.table(scores, classes)))
    net.output(net.detections(offsets, scores, priors, classes), "detection_out")
    return net


def turned_box(m, turn):
    """Rows x, y, width, height of every anchor, turned. Boxes are square: training looks at the width alone."""
    m = m.reshape(-1, 4, *m.shape[1:]).copy()
    m[:, 3] = m[:, 2]
    for _ in range(turn):
        m[:, :2] = np.stack([m[:, 1], -m[:, 0]], 1)
    return m.reshape(-1, *m.shape[2:])


def only_class(m, column, classes, other):
    """Rows background, face of every anchor as rows for all classes; the background's become 0."""
    m = m.reshape(-1, 2, *m.shape[1:])
    rows = np.full((len(m), classes, *m.shape[2:]), other, np.float32)
    rows[:, 0], rows[:, column] = 0, m[:, 1] - m[:, 0]
    return rows.reshape(-1, *m.shape[2:])


def branch(net, image, model, turn, column, classes):
    """An upright network's layers again, for faces turned by quarters: (offsets, scores, priors) of its two levels."""
    done, parts = {model.layers[0].outputs[0].id: image}, []
    for i, layer in enumerate(model.layers[2:], 2):
        x, p = [done.get(t.id) for t in layer.inputs], [int(v) for v in layer.words]
        if layer.kind == "Conv":
            kernel, bias = layer.weights[0].reshape(layer.outputs[0].c, -1, p[0], p[1]), layer.weights[1] if p[6] else None
            if model.layers[i + 1].kind == "Permute" and len(parts) % 3 == 0:
                kernel, bias = turned_box(kernel, turn), turned_box(bias, turn)
            elif model.layers[i + 1].kind == "Permute":
                kernel, bias = only_class(kernel, column, classes, 0), only_class(bias, column, classes, NEVER)
                bias[column::classes] += UPRIGHT_GAIN if turn == 0 and classes > 2 else 0
            y = net.conv(x[0], np.rot90(kernel, turn, (2, 3)).copy(), bias, p[2], turn_pads(p[8:12], turn), p[7])
        elif layer.kind == "PriorBox":
            y = net.priors(x[0], image, layer.weights[0])
        elif layer.kind == "Pooling":
            y = net.pool(x[0], p[2], p[0])
        elif layer.kind in ("Eltwise", "Concat"):
            if None in x or layer.outputs[0].dims < 3:
                break                                                       # the levels are joined from here on
            y = net.eltwise(x) if layer.kind == "Eltwise" else net.concat(x)
        else:
            y = {"Relu": net.relu, "Permute": net.channels_last, "Flatten": net.flatten}[layer.kind](x[0])
        done[layer.outputs[0].id] = y
        if layer.kind in ("Flatten", "PriorBox"):
            parts.append(y)
    return [parts[:3], parts[3:]]


def network(model, name, side, range_, ways, classes):
    """ways: (quarter turns, class) of every branch."""
    net = ravel.Writer()
    image, parts = colour_input(net, name, side, *range_), []
    for turn, column in ways:
        parts += branch(net, image, model, turn, column, classes)
    return finish(net, parts, classes)


def write(model):
    """All six files, from an upright network."""
    one, each, any_way = [(0, 1)], [(0, 1), (1, 2), (2, 3), (3, 4)], [(turn, 1) for turn in range(4)]
    rows = {"fd_net1": ("blob1", 256, TORCH, one, 2), "fd_net2": ("blob1", 256, TORCH, any_way, 2),
            "fd_net3": ("data", 192, CAFFE, one, 2), "fd_net4": ("data", 192, CAFFE, each, 5),
            "fd_net5": ("blob1", 128, TORCH, one, 2)}           # fd_net6 is a link to fd_net5: no road uses level 2
    for name, row in rows.items():
        made = network(model, *row).save(str(OUT / name))
        print(f"{name}: {len(made.layers)} layers, {ravel.cost(made) / 1e6:.0f} million multiply-adds")
