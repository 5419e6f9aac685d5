"""Writes the little colour network: finds skin by colour alone, so wood and brown hair pass too. A second."""
import numpy as np

import points
import ravel


def build():
    net = ravel.Writer(ravel.GPU)
    x = net.input("data", 3, 512, 512)
    mean = np.full((3, 3), 1 / 9)
    same = lambda t: net.relu(t, [1])      # changes nothing, but the pair then runs as one
    x = same(net.conv(x, np.eye(3)[:, :, None, None] * mean, np.zeros(3), 2, (1, 1, 1, 1)))
    x = same(net.conv(x, np.broadcast_to(mean, (3, 1, 3, 3)), np.zeros(3), 2, (1, 1, 1, 1), group=3))
    cb, cr = np.array([0.5, -0.3313, -0.1687]), np.array([-0.0813, -0.4187, 0.5])     # of B, G, R
    x = net.relu(net.conv(x, np.stack([-cr, cr, -cb, cb])[:, :, None, None], [7, -45, -51, 4]))
    x = net.conv(x, np.array([[0, 0, 0, 0], [-1, -1, -1, -1]])[:, :, None, None], [0, 1])
    x = net.deconv(x, np.eye(2)[:, :, None, None] * np.ones((4, 4)), np.zeros(2), 4)
    net.output(x, "clftopout")
    return net


if __name__ == "__main__":
    build().save(str(points.HERE / "../../data/networks/skin_seg"))
