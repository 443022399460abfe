/*
 * Downloads 1000 bytes from a local fake hub that offers them at two addresses and can be told to
 * misbehave. `hub.ranges` holds the `Range` of each request, undefined for one from the beginning,
 * so it shows where each try went on. What links the tries is `m/f.part`: tests put a beginning
 * there or look at what was left.
 */
import { createHash } from 'node:crypto';
import { existsSync, readdirSync, readFileSync, statSync, symlinkSync } from 'node:fs';
import { expect, it, vi } from 'vitest';
import { startFakeHub } from '../../../tests/harness/fake-hub.ts';
import { createSandbox } from '../../../tests/harness/sandbox.ts';
import { fetchVerified, type Wanted } from './index.ts';

const content = Buffer.from('0123456789'.repeat(100));
const sha256 = createHash('sha256').update(content).digest('hex');

async function setUp(begun: Record<string, string | Buffer> = {}) {
  const hub = await startFakeHub({ hub: { f: content }, mirror: { f: content } });
  const { path, write } = createSandbox();
  write({ 'm/.keep': '', ...begun });
  const urls = ['hub', 'mirror'].map((repo) => `${hub.url}/${repo}/resolve/main/f`);
  // Failed tries follow each other without a pause unless a test wishes otherwise.
  const fetchIt = (wish: Partial<Wanted> = {}) =>
    fetchVerified({ file: path('m/f'), urls, size: content.length, sha256, tries: 3, pause: () => 0, ...wish });
  const expectWhole = () => {
    // The listing also proves that the part and its tag are gone.
    expect(readdirSync(path('m')).sort()).toEqual(['.keep', 'f']);
    expect(readFileSync(path('m/f'))).toEqual(content);
  };
  return { hub, path, urls, fetchIt, expectWhole };
}

it('gives up a connection that has gone silent, and goes on at the next address, which names its versions apart', async () => {
  const { hub, path, fetchIt, expectWhole } = await setUp();
  hub.mishaps.push({ stallAfter: 300 }, { ignores: 'if-range' });
  // `setImmediate` stays real, so the loops below can let the network and the disk work while the
  // clock stands still.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  try {
    const done = fetchIt();
    // The clock may move only once all 300 bytes are on the disk, since the next range is taken
    // from the size of the part.
    while (statSync(path('m/f.part'), { throwIfNoEntry: false })?.size !== 300) await new Promise(setImmediate);
    // Three steps of 10 seconds make up the 30 after which a silent connection is given up.
    while (hub.ranges.length === 1) {
      vi.advanceTimersByTime(10_000);
      await new Promise(setImmediate);
    }
    await done;
  } finally {
    vi.useRealTimers();
  }
  expect(hub.ranges).toEqual([undefined, 'bytes=300-']);
  expectWhole();
});

// None of these parts has a tag. With a digest the rest is joined and then checked, so `wrong`
// fails only at the end and the second request starts from nothing. Without a digest, the missing
// version is enough to refuse the rest at once.
it.each<[string, Record<string, string | Buffer>, Partial<Wanted>, (string | undefined)[]]>([
  ['of an older application', { 'm/f.part': content.subarray(0, 5) }, {}, ['bytes=5-']],
  ['of another file', { 'm/f.part': 'wrong' }, {}, ['bytes=5-', undefined]],
  ['of a file without a digest or a version', { 'm/f.part': 'wrong' }, { sha256: undefined }, ['bytes=5-', undefined]],
])('takes over the beginning %s, or starts anew', async (_, begun, wish, ranges) => {
  const { hub, urls, fetchIt, expectWhole } = await setUp(begun);
  await fetchIt({ urls: urls.slice(0, 1), ...wish });
  expect(hub.ranges).toEqual(ranges);
  expectWhole();
});

it.runIf(existsSync('/dev/full'))('tries a full disk only once', async () => {
  const { hub, path, fetchIt } = await setUp();
  // The link has size 0, so the download starts at the beginning, and its first write fails with
  // ENOSPC although three tries are allowed.
  symlinkSync('/dev/full', path('m/f.part'));
  await expect(fetchIt()).rejects.toMatchObject({ code: 'ENOSPC' });
  expect(hub.ranges).toHaveLength(1);
});

it('keeps what has arrived when it is stopped, also between two tries', async () => {
  const { hub, path, fetchIt, expectWhole } = await setUp();
  hub.mishaps.push({ cutAfter: 300 });
  const stop = new AbortController();
  // Called after the cut connection. The stop comes 10 ms later, well within the minute of
  // waiting, so it has to end the wait itself.
  const pause = () => {
    setTimeout(() => stop.abort(), 10);
    return 60_000;
  };
  await expect(fetchIt({ signal: stop.signal, pause })).rejects.toThrow('aborted');
  expect(statSync(path('m/f.part')).size).toBe(300);
  // A new call begins at the first address again, for which the tag was written, and asks only for
  // what lies behind byte 300.
  await fetchIt();
  expect(hub.ranges).toEqual([undefined, 'bytes=300-']);
  expectWhole();
});
