'use strict';
// Prints the colour that a texture gives to the middle of each face: wrong texture coordinates show there.
const { decode } = require('jpeg-js');

/// `corners` holds x, y, z, u, v per corner, three corners a face; v counts from the picture's top.
exports.print = (jpeg, corners) => {
  const picture = decode(jpeg), words = [];
  const pixel = (part, size) => Math.min(size - 1, Math.max(0, Math.floor(part * size)));
  for (let i = 0; i + 2 < Math.min(corners.length, 3000); i += 3) {
    const middle = [0, 1, 2, 3, 4].map(k => (corners[i][k] + corners[i + 1][k] + corners[i + 2][k]) / 3);
    const at = 4 * (pixel(middle[4], picture.height) * picture.width + pixel(middle[3], picture.width));
    words.push(...middle.slice(0, 3).map(x => x.toFixed(4)), ...picture.data.subarray(at, at + 3));
  }
  console.log('colours:', words.join(' '));
};

/// The corners of a three.js geometry, whose pictures lie with their bottom at v = 0.
exports.cornersOf = geometry => {
  const { position, uv } = (geometry.index ? geometry.toNonIndexed() : geometry).attributes;
  return Array.from({ length: position.count }, (_, i) => [position.getX(i), position.getY(i), position.getZ(i), uv.getX(i), 1 - uv.getY(i)]);
};
