import { once } from 'node:events';
import { createServer, request as httpRequest } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { DevicePerm } from '@lumivane/core/device-rights';
import { inkDelta, inkHash, inkText } from '@lumivane/core/ink';
import { BODY_SHA_HEADER, sha256Hex } from '@lumivane/core/remote';
import { beforeEach, expect, it, onTestFinished } from 'vitest';
import { createLive } from './index.ts';

const path = 'Book/sources/c.inkcanvas';
const other = 'Book/sources/d.inkcanvas';
/**
 * Every stroke has the same points, so documents differ in their ids alone.
 */
const ink = (...ids: string[]) => ({ ink: ids.map((id) => ({ id, pts: [1, 2, 3] })) });

let files: Map<string, string>;
let live: ReturnType<typeof createLive>;
let place: string;
let isRemoved: boolean;
let asked: number;

beforeEach(async () => {
  files = new Map();
  isRemoved = false;
  asked = 0;
  live = createLive({
    changed() {},
    read: async (asked) => files.get(asked) ?? null,
    async mergeInto(asked, _device, cid, merge) {
      const merged = merge(files.get(asked) ?? null);
      // An unchanged merge is not reported, so it would not raise `seq`.
      if (merged && merged !== 'full' && merged.changed) {
        files.set(asked, merged.text);
        live.liveLocal([asked], cid);
      }
      return merged;
    },
  });
  const server = createServer((request, response) => {
    // Evaluated at each call, so a removal takes effect between the two checks of one push.
    const perm = () => (isRemoved ? 'view' : (String(request.headers.perm) as DevicePerm));
    const address = new URL(request.url!, 'http://computer');
    // The last argument marks the request as signed, which makes the digest header compulsory.
    void live.liveRequest(request, response, address, { id: 'tablet', perm }, true);
    // Counted after `liveRequest` has run up to its first pause. Once this is 1, the first
    // permission check of a push is over.
    asked++;
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => void server.close());
  place = `http://127.0.0.1:${(server.address() as AddressInfo).port}/live`;
});

/**
 * The digest fits the body unless a test passes another one.
 */
async function push(body: object, { perm = 'operate', sha = sha256Hex(JSON.stringify(body)) } = {}) {
  const headers = { perm, [BODY_SHA_HEADER]: sha };
  const answer = await fetch(`${place}/push`, { method: 'POST', headers, body: JSON.stringify(body) });
  return [answer.status, await answer.json()];
}

const wait = async (query: string) => (await fetch(`${place}/wait?${query}`, { headers: { perm: 'view' } })).json();

it('takes whole documents and what is new in them, and sends back what the device lacks', async () => {
  // The delta adds stroke 2 to a document with stroke 1. Nothing is stored yet, so the first
  // attempt must be answered with 409, and the same delta succeeds once the whole document is
  // there.
  const delta = { cid: 'a', path, delta: JSON.stringify(inkDelta(ink('1'), ink('1', '2'))), base: inkHash(ink('1')) };
  expect(await push(delta)).toEqual([409, { need: 'full' }]);
  expect(await push({ cid: 'a', path, data: inkText(ink('1')) })).toEqual([200, { seq: 1, hash: inkHash(ink('1')) }]);
  expect(await push(delta)).toEqual([200, { seq: 2, hash: inkHash(ink('1', '2')) }]);
  // Client b sends stroke 3 alone and lacks 1 and 2, so the merged text comes back with the
  // answer.
  const [status, { data }] = await push({ cid: 'b', path, data: inkText(ink('3')) });
  expect([status, JSON.parse(data)]).toEqual([200, ink('1', '2', '3')]);
  // Clients a and b share one device, and peers are counted by device.
  expect([...live.livePeers()]).toEqual(['tablet']);
});

it('refuses devices that may only look, other files, and bodies that were not signed as they came', async () => {
  const data = inkText(ink('1'));
  expect((await push({ cid: 'a', path, data }, { perm: 'view' }))[0]).toBe(403);
  expect(await push({ cid: 'a', path, data }, { sha: sha256Hex('other') })).toEqual([400, { error: 'body' }]);
  // One path for each rule: a parent folder, a leading slash, a file that is not ink, and a length
  // of 1032 where less than 1024 is allowed.
  for (const wrong of ['../c.inkcanvas', '/c.inkcanvas', 'Book/cards/a.md', `${'x'.repeat(1024)}.inkbook`])
    expect((await push({ cid: 'a', path: wrong, data }))[0]).toBe(400);
  // An empty list is valid JSON but no ink document, so it passes the format checks and fails in
  // the merge.
  expect((await push({ cid: 'a', path, data: '[]' }))[0]).toBe(422);
  expect(files.size).toBe(0);
});

it('writes nothing for a device that is removed while its strokes arrive', async () => {
  const body = JSON.stringify({ cid: 'a', path, data: inkText(ink('1')) });
  const headers = { perm: 'operate', [BODY_SHA_HEADER]: sha256Hex(body) };
  const request = httpRequest(`${place}/push`, { method: 'POST', headers });
  // The first 20 characters send the headers off and leave the body open, so the server waits in
  // the middle of the push.
  request.write(body.slice(0, 20));
  await expect.poll(() => asked).toBe(1);
  // Must come after the poll; earlier, the first check would refuse and the second would go
  // untested.
  isRemoved = true;
  request.end(body.slice(20));
  const [answer] = await once(request, 'response');
  expect([answer.statusCode, files.size]).toEqual([403, 0]);
});

it('tells a waiting device of all that others write within a moment, and never of its own', async () => {
  // Not awaited, so the request stays open while the writes below happen.
  const waiting = wait('cid=a&since=0');
  await push({ cid: 'a', path, data: inkText(ink('own')) });
  // Stored before it is reported, since the answer reads the file's text from here.
  files.set(other, inkText(ink('1')));
  // The card is filtered out, so this adds one number. With the client's own push and the repeat
  // below that makes 3, yet the file is listed once.
  live.liveLocal([other, 'Book/cards/a.md']);
  live.liveLocal([other]);
  expect(await waiting).toEqual({
    seq: 3,
    changes: [{ path: other, data: inkText(ink('1')), hash: inkHash(ink('1')) }],
  });
  // A number from before this run.
  expect(await wait('cid=a&since=99')).toEqual({ seq: 3, changes: [] });
});
