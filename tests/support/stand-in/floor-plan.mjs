// Finds the walls of a room in a picture of it from above. It takes every room for a rectangle, turned by any angle.
import { inflateRawSync, inflateSync } from 'node:zlib';
import { readFileSync } from 'node:fs';

export const settings = address => ({ floorPlanAddress: address + '/floor-plans' });

// One file of a ZIP archive, found by its list at the end.
function unzipped(zip, name) {
  const end = zip.lastIndexOf(Buffer.from('PK\x05\x06', 'latin1'));
  for (let at = zip.readUInt32LE(end + 16); zip.readUInt32LE(at) === 0x02014b50;) {
    const [nameSize, extraSize, noteSize] = [28, 30, 32].map(offset => zip.readUInt16LE(at + offset));
    if (zip.toString('utf8', at + 46, at + 46 + nameSize) === name) {
      const start = zip.readUInt32LE(at + 42), data = start + 30 + zip.readUInt16LE(start + 26) + zip.readUInt16LE(start + 28);
      return inflateRawSync(zip.subarray(data, data + zip.readUInt32LE(at + 20)));
    }
    at += 46 + nameSize + extraSize + noteSize;
  }
  throw new Error(`There is no ${name}`);
}

// The first channel of an 8-bit PNG in colour.
function firstChannel(png) {
  const width = png.readUInt32BE(16), height = png.readUInt32BE(20), channels = { 2: 3, 6: 4 }[png[25]], parts = [];
  for (let at = 8; at < png.length; at += 12 + png.readUInt32BE(at))
    if (png.toString('latin1', at + 4, at + 8) === 'IDAT') parts.push(png.subarray(at + 8, at + 8 + png.readUInt32BE(at)));
  const data = inflateSync(Buffer.concat(parts)), stride = width * channels, rows = Buffer.alloc(height * stride);
  for (let y = 0; y < height; ++y)
    for (let x = 0; x < stride; ++x) {
      const left = x >= channels ? rows[y * stride + x - channels] : 0, up = y ? rows[(y - 1) * stride + x] : 0;
      const corner = x >= channels && y ? rows[(y - 1) * stride + x - channels] : 0, guess = left + up - corner;
      const [a, b, c] = [left, up, corner].map(value => Math.abs(guess - value));
      const nearest = a <= b && a <= c ? left : b <= c ? up : corner;
      rows[y * stride + x] = data[y * (stride + 1) + 1 + x] + [0, left, up, (left + up) >> 1, nearest][data[y * (stride + 1)]];
    }
  return { width, height, at: (x, y) => rows[y * stride + x * channels] };
}

// Walls are the outermost two of the long bright lines in both directions of the room.
function wallsOf(picture) {
  const points = [];
  for (let y = 0; y < picture.height; ++y)
    for (let x = 0; x < picture.width; ++x) if (picture.at(x, y)) points.push([x, y, picture.at(x, y)]);
  const reach = picture.width + picture.height;
  const lines = angle => {
    const sums = new Float64Array(2 * reach), [cos, sin] = [Math.cos(angle), Math.sin(angle)];
    for (const [x, y, light] of points) sums[Math.round(x * cos + y * sin) + reach] += light;
    return sums;
  };
  const sharpness = angle => [angle, angle + Math.PI / 2].flatMap(one => [...lines(one)]).reduce((sum, value) => sum + value * value, 0);
  let best = [0, 0];
  for (let degrees = 0; degrees < 90; degrees += 0.5) {
    const sharp = sharpness(degrees * Math.PI / 180);
    if (sharp > best[0]) best = [sharp, degrees * Math.PI / 180];
  }
  const sides = [best[1], best[1] + Math.PI / 2].map(angle => {
    const sums = [...lines(angle)], wall = Math.max(...sums) / 3;
    const peak = at => at + [-3, -2, -1, 0, 1, 2, 3].reduce((top, step) => (sums[at + step] > sums[at + top] ? step : top), 0);
    return [peak(sums.findIndex(sum => sum > wall)), peak(sums.findLastIndex(sum => sum > wall))].map(at => at - reach);
  });
  const [cos, sin] = [Math.cos(best[1]), Math.sin(best[1])];
  const corner = (u, v) => [u * cos - v * sin, u * sin + v * cos].map(Math.round);
  const [[left, right], [near, far]] = sides;
  return { nodes: [corner(left, near), corner(right, near), corner(right, far), corner(left, far)], edges: [[0, 1], [1, 2], [2, 3], [3, 0]] };
}

const plans = {};
export const routes = {
  'POST /floor-plans/upload': ({ parts, folder }) => {
    const part = parts.find(({ name }) => name === 'file'), id = /^([0-9A-F-]{36})\.zip$/.exec(part?.fileName)?.[1];
    if (!id || part.type !== 'application/zip') return { status: 400, body: 'No archive' };
    const zip = readFileSync(`${folder}/${part.file}`);
    unzipped(zip, 'normal.png');
    plans[id] = wallsOf(firstChannel(unzipped(zip, 'density.png')));
    return { status: 201, body: '' };
  },
  'GET /floor-plans/download/:id': ({ names }) => plans[names.id] ? { body: plans[names.id] } : { status: 404, body: '' },
};
