// Pictures of the ground for maps: checked squares whose colour tells their zoom. The address says how it behaves:
// "fine", "slow", "wrong" (a page in place of a picture) or "silent".
import { deflateSync } from 'node:zlib';

function crc32(bytes) {   // node:zlib has it from Node.js 20.15 on
  let rest = ~0;
  for (const byte of bytes) {
    rest ^= byte;
    for (let bit = 0; bit < 8; ++bit) rest = rest >>> 1 ^ (rest & 1 ? 0xedb88320 : 0);
  }
  return ~rest >>> 0;
}

function png(width, colorAt) {
  const rows = Buffer.alloc(width * (1 + width * 3));
  for (let y = 0; y < width; ++y) for (let x = 0; x < width; ++x) rows.set(colorAt(x, y), y * (1 + width * 3) + 1 + x * 3);
  const chunk = (type, data) => {
    const part = Buffer.concat([Buffer.from(type), data]), length = Buffer.alloc(4), check = Buffer.alloc(4);
    length.writeUInt32BE(data.length);
    check.writeUInt32BE(crc32(part));
    return Buffer.concat([length, part, check]);
  };
  const head = Buffer.from([0, 0, 0, 0, 0, 0, 0, 0, 8, 2, 0, 0, 0]);
  head.writeUInt32BE(width, 0);
  head.writeUInt32BE(width, 4);
  return Buffer.concat([Buffer.from('89504e470d0a1a0a', 'hex'), chunk('IHDR', head), chunk('IDAT', deflateSync(rows)), chunk('IEND', Buffer.alloc(0))]);
}

export const settings = address => ({ mapTileAddress: address + '/tiles/fine/{z}/{x}/{y}.png', mapTileCredit: 'Stand-in' });

export const routes = {
  'GET /tiles/:manner/:z/:x/:y.png': async ({ names: { manner, z, x, y } }) => {
    if (manner === 'silent') await new Promise(() => {});
    if (manner === 'wrong') return { body: '<html>Please pay</html>' };
    if (manner === 'slow') await new Promise(resolve => setTimeout(resolve, 700));
    const shade = (Number(x) + Number(y)) % 2 * 24, blue = 120 + Number(z) * 6;
    return { headers: { 'Content-Type': 'image/png' }, body: png(256, (column, row) => column < 2 || row < 2 ? [90, 90, 90] : [190 + shade, 210, blue]) };
  },
};
