// Stands in for the services that the program talks to: a local server without packages.
//
//   node tests/support/stand-in/server.mjs FOLDER [PORT]
//
// prints its address and, line by line, the settings that lead the program to it. Each request is kept in FOLDER as
// "0001.json" (method, path, query, headers, parts), its body or the parts of its form beside it, byte for byte.
//
// On demand it misbehaves. FOLDER/rules.json, read at each request, maps "METHOD /path" to what happens there:
//   {"status": 403, "body": "…"}   answers so                     {"silent": true}   takes everything and never answers
//   {"breaks": 10000}              closes after so many bytes     {"body": "<html>"} answers nonsense
//   {"held": true}                 answers once the rules no longer say so
// A rule with "times": 1 holds for that many requests.
//
// A service is a file beside this one. It exports `settings(address)` and `routes`: "METHOD /path/:name" to a function
// that gets the request ({path, query, headers, body, parts, names, address, folder}) and returns {status, headers, body};
// a `body` that is neither text nor bytes is sent as JSON.
import { createServer } from 'node:http';
import { createWriteStream, mkdirSync, readFileSync, readdirSync, renameSync, writeFileSync, closeSync, openSync, readSync, statSync } from 'node:fs';
import { once } from 'node:events';
import { join, dirname } from 'node:path';
import { fileURLToPath } from 'node:url';

const [folder, port = 0] = process.argv.slice(2);
if (!folder) {
  console.error('usage: node server.mjs FOLDER [PORT]');
  process.exit(2);
}
mkdirSync(folder, { recursive: true });
const here = dirname(fileURLToPath(import.meta.url));
const services = await Promise.all(readdirSync(here).filter(name => name.endsWith('.mjs') && name !== 'server.mjs').sort().map(name => import(join(here, name))));
const routes = services.flatMap(service => Object.entries(service.routes)).map(([key, answer]) => {
  const [method, path] = key.split(' ');
  return { method, pattern: new RegExp('^' + path.replace(/:(\w+)/g, '(?<$1>[^/]+)') + '$'), answer };
});

const used = {};
function ruleFor(request, path) {
  let rules = {};
  try { rules = JSON.parse(readFileSync(join(folder, 'rules.json'), 'utf8')); } catch { /* none */ }
  const rule = rules[`${request.method} ${path}`], key = path + JSON.stringify(rule);
  if (!rule || used[key] >= (rule.times ?? Infinity)) return {};
  used[key] = (used[key] ?? 0) + 1;
  return rule;
}

// Cuts a form that lies on the disk into files, one for each part, without holding it in memory.
function cutForm(file, boundary, name) {
  const input = openSync(file, 'r'), size = statSync(file).size, mark = Buffer.from('\r\n--' + boundary), parts = [];
  const window = Buffer.alloc(1 << 20);
  const marks = [];
  for (let at = 0; at < size;) {
    const count = readSync(input, window, 0, window.length, at), view = window.subarray(0, count);
    for (let found = -1; (found = view.indexOf(mark, found + 1)) >= 0;) marks.push(at + found);
    if (at + count >= size) break;
    at += count - mark.length + 1;
  }
  let begin = mark.length - 2;
  for (const end of marks) {
    const head = Buffer.alloc(Math.min(4096, end - begin));
    readSync(input, head, 0, head.length, begin);
    const blank = head.indexOf('\r\n\r\n'), text = head.subarray(0, blank).toString();
    const part = {
      name: /[; ]name="([^"]*)"/.exec(text)?.[1], fileName: /filename="([^"]*)"/.exec(text)?.[1],
      type: /content-type: *([^\r\n]*)/i.exec(text)?.[1], file: `${name}-${parts.length}`,
    };
    const output = openSync(join(folder, part.file), 'w');
    for (let at = begin + blank + 4; at < end;) {
      const count = readSync(input, window, 0, Math.min(window.length, end - at), at);
      writeFileSync(output, window.subarray(0, count));
      at += count;
    }
    closeSync(output);
    part.size = end - begin - blank - 4;
    if (part.size < 10000) part.text = readFileSync(join(folder, part.file), 'utf8');
    parts.push(part);
    begin = end + mark.length;
  }
  closeSync(input);
  return parts;
}

let count = 0;
const server = createServer(async (request, response) => {
  const address = `http://127.0.0.1:${server.address().port}`, url = new URL(request.url, address);
  const name = String(++count).padStart(4, '0'), body = join(folder, name + '.body'), rule = ruleFor(request, url.pathname);
  let size = 0;
  const output = createWriteStream(body);
  request.on('error', () => {});
  try {
    for await (const bytes of request) {
      size += bytes.length;
      if (size > rule.breaks) return request.socket.destroy();
      if (!output.write(bytes)) await once(output, 'drain');
    }
  } catch { return output.end(); }
  output.end();
  await once(output, 'close');
  const boundary = /boundary="?([^";]+)/.exec(request.headers['content-type'] ?? '')?.[1];
  const kept = {
    method: request.method, path: url.pathname, query: Object.fromEntries(url.searchParams), headers: request.headers, size,
    ...(boundary ? { parts: cutForm(body, boundary, name) } : {}),
  };
  writeFileSync(join(folder, name + '.part'), JSON.stringify(kept, null, 2));   // others look on: they see all of it or nothing
  renameSync(join(folder, name + '.part'), join(folder, name + '.json'));
  if (rule.silent) return;
  if (rule.held) while (ruleFor(request, url.pathname).held) await new Promise(resolve => setTimeout(resolve, 20));
  if (rule.breaks !== undefined) return request.socket.destroy();

  let answer = { status: 404, body: 'There is nothing here' };
  for (const route of routes) {
    const match = route.method === request.method && route.pattern.exec(url.pathname);
    if (match) answer = await route.answer({ ...kept, address, folder, names: match.groups ?? {}, body: () => readFileSync(body, 'utf8') });
    if (match) break;
  }
  answer = { status: 200, headers: {}, ...answer, ...rule };
  const json = typeof answer.body !== 'string' && !Buffer.isBuffer(answer.body);
  response.writeHead(answer.status, { 'Content-Type': json ? 'application/json' : 'text/html; charset=utf-8', ...answer.headers });
  response.end(json ? JSON.stringify(answer.body ?? {}) : answer.body);
});
server.requestTimeout = 0;
server.listen(Number(port), '127.0.0.1', () => {
  const address = `http://127.0.0.1:${server.address().port}`;
  console.log(address);
  for (const [key, value] of services.flatMap(service => Object.entries(service.settings(address)))) console.log(`--set ${key}=${value}`);
  console.log("ready");
});
