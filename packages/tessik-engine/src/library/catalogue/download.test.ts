/*
 * Runs `download` against real HTTP servers on this computer, to see how it waits, gives up and
 * uses a proxy; `rewritten` is checked without a network. The tests share one folder and one
 * proxy, and their order counts: the first expects nothing but its own files in the folder, while
 * a later one leaves `far.wav` there.
 */
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { mkdtemp, readdir, rm } from 'node:fs/promises';
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { arrivalOf, download, rewritten } from './download.ts';

async function serve(answer: RequestListener) {
  const server = createServer(answer);
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  // `close` alone would let open connections live on, so they are ended too. With `using` this
  // happens even when an expectation fails.
  return { server, url, [Symbol.dispose]: () => void server.close().closeAllConnections() };
}

let folder: string;
let proxy: Awaited<ReturnType<typeof serve>>;
/** What the proxy was asked for. */
const passed: string[] = [];
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'downloads-'));
  proxy = await serve((_, answer) => void answer.end('ring'));
  // A client that uses a proxy for plain HTTP sends the whole address, so `url` holds the host
  // that was meant.
  proxy.server.on('request', ({ url = '' }) => passed.push(url));
  vi.stubEnv('http_proxy', proxy.url);
});
afterAll(async () => {
  proxy[Symbol.dispose]();
  await rm(folder, { recursive: true, force: true });
});

async function fetchAll(base: string, names: string[]) {
  const sha256 = createHash('sha256').update('ring').digest('hex');
  const files = names.map((path) => ({ path, bytes: 4, sha256, neededBy: 'all' as const }));
  await download(await Promise.all(files.map((file) => arrivalOf(file, folder))), {
    addressOf: (path) => `${base}/${path}`,
    homepage: '',
    signal: new AbortController().signal,
    onBytes() {},
  });
}

// Twelve files make thirteen requests. Four start together; the first is refused, which holds back
// new ones for a second and lowers `turns.most` to 1.
test('who is told to wait does so, and asks for one file at a time from then on', async () => {
  const asked: number[] = [];
  let open = 0;
  let most = 0;
  using server = await serve((_, answer) => {
    asked.push(Date.now());
    if (asked.length === 1) return void answer.writeHead(429, { 'retry-after': '1' }).end();
    open++;
    // The first four may overlap, since they set out before the refusal was known. Their 400 ms
    // end within the second of waiting, so from the fifth on `open` counts later requests alone.
    const isLater = asked.length > 4;
    if (isLater) most = Math.max(most, open);
    setTimeout(
      () => {
        open--;
        answer.end('ring');
      },
      isLater ? 20 : 400,
    );
  });
  const names = Array.from({ length: 12 }, (_, at) => `${at}.wav`);
  await fetchAll(server.url, names);
  expect(most).toBe(1);
  expect(asked[4] - asked[0]).toBeGreaterThan(900);
  expect((await readdir(folder)).sort()).toEqual(names.sort());
});

// 9000 seconds are more than the two hours of `LONGEST_HOLD_MS`, so `hold` throws a refusal, which
// `isLasting` takes as final: one request and no retry.
test('who is told to stay away for hours gives up at once, and says for how long', async () => {
  const asked = vi.fn();
  using server = await serve((_, answer) => {
    asked();
    answer.writeHead(429, { 'retry-after': '9000' }).end();
  });
  await expect(fetchAll(server.url, ['late.wav'])).rejects.toMatchObject({
    code: 'network',
    texts: { zh: '对方要求 9000 秒以后再来' },
  });
  expect(asked).toHaveBeenCalledTimes(1);
});

test('what is not on this computer comes over the proxy of the environment', async () => {
  await fetchAll('http://sounds.example', ['far.wav']);
  expect(passed).toEqual([expect.stringContaining('sounds.example')]);
});

test('addresses are replaced by their beginnings', () => {
  // The space after the comma is trimmed, and each rule is split at its first `=`; the `=` and the
  // comma in the address itself stay as they are.
  const rules = 'https://a.example/=http://localhost:1/, https://b.example=http://localhost:2';
  expect(rewritten('https://b.example/x=y,z', rules)).toBe('http://localhost:2/x=y,z');
  expect(rewritten('https://c.example/', rules)).toBe('https://c.example/');
});
