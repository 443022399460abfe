/*
 * Runs the media functions against real files in a sandbox, since links, file times and sizes
 * decide most results. The stash test sets a folder that the module then keeps, so later tests in
 * this run still have it.
 */
import { readdirSync, symlinkSync, utimesSync } from 'node:fs';
import { dirname } from 'node:path';
import sharp from 'sharp';
import { expect, it } from 'vitest';
import { createSandbox } from '../../../../tests/harness/index.ts';
import {
  createMediaTracker,
  imageBlocks,
  mediaAllowed,
  normalizeClaudeImages,
  pruneImageStash,
  setImageStash,
  stashImage,
} from './index.ts';

it('hands out a project’s pictures, and nothing that a link or a path leads out to', () => {
  const sandbox = createSandbox();
  // `..b.html` is a plain name despite its dots, and `d.png` is a folder despite its ending.
  sandbox.write({ 'real/a.png': '', 'real/..b.html': '', 'real/c.txt': '', 'real/d.png/e': '', 'out/x.png': '' });
  const links = { p: 'real', 'real/out.png': 'out/x.png', 'real/text.png': 'real/c.txt', 'real/folder': 'out' };
  for (const [link, target] of Object.entries(links)) symlinkSync(sandbox.path(target), sandbox.path(link));
  const root = sandbox.path('p');
  const names = [
    'a.png',
    '..b.html',
    'c.txt',
    'd.png',
    'out.png',
    'text.png',
    'folder/x.png',
    '../out/x.png',
    'no.png',
  ];
  // The slash added to both sides lets the root itself pass but not a sibling such as `p2`. The
  // check sees the path as given, so links are left for `mediaAllowed` to resolve.
  const served = names.filter((name) => mediaAllowed(`${root}/${name}`, (path) => `${path}/`.startsWith(`${root}/`)));
  expect(served).toEqual(['a.png', '..b.html']);
});

it('keeps the pictures of a result in its stash, for a time', async () => {
  const sandbox = createSandbox();
  const dayBefore = (days: number) => new Date(Date.now() - days * 86_400_000).toISOString().slice(0, 10);
  // Seventy days exceed the default of 60; `notes` is no date, so pruning must pass it by.
  sandbox.write({ [`stash/${dayBefore(70)}/a.png`]: '', 'stash/notes': '' });
  setImageStash(sandbox.path('stash'));
  // Three blocks come out of five: the `url` source has no data and `null` has no fields. The
  // `text/html` one is refused later, by `stashImage`.
  const blocks = imageBlocks([
    { type: 'image', source: { type: 'base64', data: 'AAAA', media_type: 'image/JPEG' } },
    { type: 'image', source: { type: 'url' } },
    { type: 'inputImage', imageUrl: 'data:image/gif;base64,CCCC' },
    { type: 'image', data: 'BBBB', mimeType: 'text/html' },
    null,
  ]);
  const files = blocks.map((block) => stashImage('../../up', block));
  await pruneImageStash();
  expect(files.map((file) => file?.slice(-3))).toEqual(['jpg', 'gif', undefined]);
  // The key `../../up` must not climb out of the stash. With no project accepted, the stash alone
  // lets the file be read.
  expect([dirname(dirname(files[0]!)), mediaAllowed(files[0], () => false)]).toEqual([sandbox.path('stash'), files[0]]);
  // Digits sort before letters, so `slice(1)` drops today's folder; a surviving old one would show
  // up beside `notes`.
  expect(readdirSync(sandbox.path('stash')).toSorted().slice(1)).toEqual(['notes']);
});

it('attaches each new version of a picture to the command once', () => {
  const sandbox = createSandbox();
  sandbox.write({ 'plot.png': '1', 'old.png': '', 'shown.svg': '', 'plot.py': '' });
  utimesSync(sandbox.path('old.png'), 0, 0);
  const paths = ['plot.png', 'old.png', 'shown.svg', 'plot.py', 'gone.png'].map((name) => sandbox.path(name));
  const tracker = createMediaTracker();
  tracker.note('a', { type: 'tool_start', id: '1', name: 'write_file', args: {} });
  tracker.note('a', { type: 'tool_end', id: '1', name: 'write_file', isError: false, media: [paths[2]!] });
  // The last tool started is `write_file`, and changed files are put down to `bash` alone.
  expect(tracker.changed('a', paths)).toBeNull();
  tracker.note('a', { type: 'tool_start', id: '2', name: 'bash', args: {} });
  expect([tracker.changed('a', paths), tracker.changed('a', paths)]).toMatchObject([
    { id: '2', media: [paths[0]] },
    null,
  ]);
  // New content changes size and time, so the file gets a new stamp and is now recent enough.
  sandbox.write({ 'old.png': 'new' });
  expect(tracker.changed('a', paths)).toMatchObject({ media: [paths[1]] });
});

it('gives Claude Code only the formats that it takes, under their true names', async () => {
  const picture = sharp({ create: { width: 4, height: 4, channels: 3, background: 'red' } });
  const contents = [
    await picture.webp().toBuffer(),
    await picture.tiff().toBuffer(),
    Buffer.from('BM and no more'),
    Buffer.from('cut'),
  ];
  // All four claim `image/JPG`, yet WebP keeps its own type and TIFF comes out as PNG.
  const { images, dropped } = await normalizeClaudeImages(
    contents.map((bytes) => ({ data: bytes.toString('base64'), mimeType: 'image/JPG' })),
  );
  expect([images.map(({ mimeType }) => mimeType), dropped]).toEqual([['image/webp', 'image/png', 'image/jpeg'], 1]);
});
