"""Prints the colour that a texture gives to the middle of each face: wrong texture coordinates show there."""
import numpy

def show(picture, corners):
    """`corners` holds x, y, z, u, v per corner, three corners a face; v counts from the picture's bottom."""
    import open3d
    pixels = numpy.asarray(open3d.io.read_image(picture))
    words = []
    for face in numpy.asarray(corners, float).reshape(-1, 3, 5)[:1000]:
        x, y, z, u, v = face.mean(0)
        row = min(pixels.shape[0] - 1, max(0, int((1 - v) * pixels.shape[0])))
        column = min(pixels.shape[1] - 1, max(0, int(u * pixels.shape[1])))
        words += ['%.4f' % x, '%.4f' % y, '%.4f' % z, *map(str, pixels[row, column, :3])]
    print('colours:', *words)
