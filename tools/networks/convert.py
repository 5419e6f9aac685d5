"""Writes the networks that need no training: openly licensed teachers, put into our format.

usage: convert.py [NAME ...]      by default all but lt_main, which main_train.py went on training; ten seconds

Every network starts with a Scale layer that takes the engine's normalised input back to the
teacher's range, so that padding with zeros means what it meant in training.
"""
import sys

import numpy as np

import points
import ravel
import shapes
from graph import Graph

OUT = points.HERE / "../../data/networks"

# Mean offsets of the whole chain, in pixels of the network's input. The main network's comes from photos and their mirror
# images, whose points must agree; up and down the portrait's known points show none.
MAIN_OFFSET = np.array([0.55, 0.0])
IRIS_OFFSET = np.array([1.6, 0.5])
INITIAL_OFFSET = np.array([0.0, 0.0])


def grey(kernel):
    return kernel.sum(1, keepdims=True)


def blue_first(kernel):
    return kernel[:, ::-1]


def grey_input(net, side, mean, norm, zero=0.0, unit=255.0):
    """The picture as (value / unit - zero), from (value - mean) x norm."""
    x = net.input("data", 1, side, side)
    return net.scale(x, 1 / (norm * unit), mean / unit - zero)


def mesh_linear(graph, node, matrix, bias):
    """The mesh layer (a kernel over its whole 3 x 3 map) followed by a matrix on its x and y."""
    kernel = graph.kernel(node).reshape(468, 3, -1)[:, :2].reshape(936, -1)
    offsets = graph.nodes[node]["consts"][1].reshape(468, 3)[:, :2].reshape(936)
    return matrix @ kernel, matrix @ offsets + bias


def face_logit(net, graph, x, lenience=0.0):
    return net.fc(x, graph.kernel(101).reshape(1, -1), graph.nodes[101]["consts"][1] + lenience)


STRICTNESS = 3.0    # points laid beside a face reach 2.5, those on one start at 4, also where the frame cuts it


def main_net():
    graph, net = Graph("facemesh"), ravel.Writer()
    x = net.resize(grey_input(net, 256, 128, 1 / 256), 170, 170)
    found, flag = graph.write(net, x, [114, 95], first_kernel=grey, canvas=(11, 11, 11, 11))
    to_crop = 256 / 170
    mean = 2 * shapes.all_shapes()["main"].astype(np.float64)
    bias = -11 * to_crop - mean - MAIN_OFFSET
    net.output(net.fc(found, *mesh_linear(graph, 116, points.matrix() * to_crop, bias.reshape(-1))), "fc452")
    logit = face_logit(net, graph, flag, -STRICTNESS)
    net.output(net.fc(logit, [[0], [1]], [0, 0]), "ip2_cls_2")
    net.output(net.fc(logit, np.zeros((226, 1)), np.zeros(226)), "fc226")  # no point is hidden
    return net


LENIENCE = 2.0    # leaning faces fall to -2, what the detector takes for a face in empty scenes stays below -3


def verification_net():
    """Is it a face? Where detector_train.py starts."""
    graph, net = Graph("facemesh"), ravel.Writer()
    x = net.resize(grey_input(net, 64, 128, 1 / 128), 128, 128)
    (flag,) = graph.write(net, x, [95], first_kernel=grey, canvas=(32, 32, 32, 32))
    net.output(net.softmax(net.fc(face_logit(net, graph, flag, LENIENCE), [[0], [1]], [0, 0])), "prob")
    return net


def iris_net():
    """Pupil and 16 points on the iris from its centre and the four ends of its axes."""
    graph, net = Graph("iris"), ravel.Writer()
    small, border, zero = 36, 14, 0.6
    x = net.resize(grey_input(net, 64, 128, 1 / 256, zero), small, small)
    (found,) = graph.write(net, x, [138], first_kernel=grey, canvas=(border,) * 4,
                           first_bias=lambda kernel, bias: bias + zero * kernel.sum((1, 2, 3)))
    kernel = graph.kernel(140).reshape(5, 3, -1)[:, :2]
    offsets = graph.nodes[140]["consts"][1].reshape(5, 3)[:, :2]
    angles = np.deg2rad(22.5 * np.arange(16) + 11.25)
    sums = np.zeros((17, 5))          # centre, then the ends in the teacher's order
    sums[:, 0] = 1
    right, top, left, bottom = 1, 2, 3, 4
    for k, a in enumerate(angles, 1):
        sums[k, [right, left]] += np.array([0.5, -0.5]) * np.sin(a)
        sums[k, [top, bottom]] += np.array([0.5, -0.5]) * np.cos(a)
    to_crop = 64 / small
    weights = np.einsum("pc,cxk->pxk", sums, kernel).reshape(34, -1) * to_crop
    mean = shapes.all_shapes()["eye"][24:].astype(np.float64)
    bias = (sums @ offsets - border) * to_crop - mean - IRIS_OFFSET
    net.output(net.fc(found, weights, bias.reshape(-1)), "fc34")
    return net


def eyes_and_mouth(graph):
    """1x1 kernels and biases for both anchors' eyes and mouth on the fine cells: n x 96 and n."""
    kernel = graph.kernel(132)[:, :, 0, 0].reshape(2, 16, 96)
    bias = graph.nodes[132]["consts"][1].reshape(2, 16)
    return kernel, bias


def centre_points(net, graph, x, enlarged):
    """One vector (first eye, second eye, nose, mouth) from the four middle cells, in enlarged pixels
    from the picture's centre; returns its layer and the matrix that averages the cells."""
    kernel, bias = eyes_and_mouth(graph)
    pairs = slice(4, 12)
    cells = net.conv(x, kernel[:, pairs].mean(0)[:, :, None, None], bias[:, pairs].mean(0))
    average = np.zeros((8, 8, cells.h, cells.w))
    mid = cells.h // 2
    for k in range(8):
        average[k, k, mid - 1:mid + 1, mid - 1:mid + 1] = 0.25
    return cells, average.reshape(8, -1)


def initial_net():
    graph, net = Graph("blazeface"), ravel.Writer()
    x = net.resize(grey_input(net, 64, 128, 1 / 256, zero=1, unit=127.5), 96, 96)
    (x,) = graph.write(net, x, [130], first_kernel=grey)
    cells, average = centre_points(net, graph, x, 96)
    to_crop = 64 / 96
    eye = (average[0:2] + average[2:4]) / 2 * to_crop
    way = average[6:8] * to_crop - eye
    of_e, of_v, of_turned = shapes.initial_points()
    turned = np.stack([-way[1], way[0]])
    weights = of_e[:, None, None] * eye + of_v[:, None, None] * way + of_turned[:, None, None] * turned
    mean = 0.5 * shapes.all_shapes()["initial"].astype(np.float64)
    bias = of_e[:, None] * 32 - mean - INITIAL_OFFSET
    net.output(net.fc(cells, weights.reshape(58, -1), bias.reshape(-1)), "fc58")
    return net


def point_net():
    """Eyes, nose and mouth corners in a colour crop, from the crop's centre."""
    graph, net = Graph("blazeface"), ravel.Writer()
    x = colour_input(net, "blob1", 64, (103.52, 116.28, 123.675), 0.017)
    (x,) = graph.write(net, net.resize(x, 96, 96), [130], first_kernel=blue_first)
    cells, average = centre_points(net, graph, x, 96)
    first, second, nose, mouth = (average[k:k + 2] * 64 / 96 for k in (0, 2, 4, 6))
    half = 0.35 * (second - first)
    weights = np.concatenate([first, second, nose, mouth - half, mouth + half])
    net.output(net.fc(cells, weights, np.zeros(10)), "fc_blob3")
    return net


def colour_input(net, name, side, mean, norm):
    x = net.input(name, 3, side, side)
    return net.scale(x, 1 / (np.asarray(norm) * 127.5), np.asarray(mean) / 127.5 - 1)


NETWORKS = {"lt_initial": initial_net, "lt_main": main_net, "lt_iris": iris_net, "fd_net8": point_net}

if __name__ == "__main__":
    for name in sys.argv[1:] or NETWORKS.keys() - {"lt_main"}:
        model = NETWORKS[name]().save(str(OUT / name))
        size = sum((OUT / f"{name}.{end}").stat().st_size for end in ("proto", "param"))
        print(f"{name}: {len(model.layers)} layers, {size / 1e6:.2f} MB, {ravel.cost(model) / 1e6:.0f} million multiply-adds")
