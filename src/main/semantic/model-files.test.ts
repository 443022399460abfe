/*
 * Runs `downloadAll` against a fake hub and a sandbox folder, with pauses of a millisecond. The
 * hub can be told to misbehave, and records the Range header of each request. The tests compare
 * these headers, the files left in the folder and the content.
 */
import { createHash } from 'node:crypto';
import { readdirSync, readFileSync } from 'node:fs';
import { expect, it } from 'vitest';
import { startFakeHub } from '../../../tests/harness/fake-hub.ts';
import { createSandbox } from '../../../tests/harness/index.ts';
import { downloadAll } from './model-files.ts';

const content = Buffer.from('0123456789'.repeat(100));

async function setUp(part?: Buffer) {
  // `bad` serves zeros of the right length, so only the digest can tell them from the file.
  const hub = await startFakeHub({ hub: { f: content }, bad: { f: Buffer.alloc(content.length) } });
  const sandbox = createSandbox();
  if (part) sandbox.write({ 'model/f.part': part });
  const download = (repos: string[], signal = new AbortController().signal, pause = 1) => {
    const urls = repos.map((repo) => `${hub.url}/${repo}/resolve/main/f`);
    const sha256 = createHash('sha256').update(content).digest('hex');
    return downloadAll(
      sandbox.root,
      [{ path: 'model/f', size: content.length, sha256, urls }],
      signal,
      () => {},
      pause,
    );
  };
  return { ...hub, sandbox, download, left: () => readdirSync(sandbox.path('model')) };
}

// The last column holds the expected Range headers, undefined for a request from the start. An
// answer cut after 300 of 1000 bytes is continued with `bytes=300-`; a part of 2000 bytes is too
// long to continue; a whole one needs no request.
it.each([
  ['a cut answer', undefined, [{ cutAfter: 300 }], ['hub'], [undefined, 'bytes=300-']],
  ['a server that can’t resume', content.subarray(0, 5), [{ ignores: 'range' as const }], ['hub'], ['bytes=5-']],
  ['a part that is too long', Buffer.alloc(2000), [], ['hub'], [undefined]],
  ['a part that is whole', content, [], ['hub'], []],
  ['a wrong digest at the first address', undefined, [], ['bad', 'hub'], [undefined, undefined]],
])('gets the file despite %s', async (_, part, mishaps, repos, ranges) => {
  const hub = await setUp(part);
  hub.mishaps.push(...mishaps);
  await hub.download(repos);
  expect([hub.ranges, hub.left(), readFileSync(hub.sandbox.path('model/f'))]).toEqual([ranges, ['f'], content]);
});

it('gives up after four tries, and keeps its part when cancelled in a pause', async () => {
  const hub = await setUp(content.subarray(0, 5));
  await expect(hub.download(['missing'])).rejects.toThrow('下载 model/f 失败：HTTP 404');
  // The first pause would last ten minutes, so only the signal can end this in time.
  await expect(hub.download(['missing'], AbortSignal.timeout(100), 600_000)).rejects.toThrow('aborted');
  expect(hub.left()).toEqual(['f.part']);
});
