/*
 * Tests the way from a path or a command line to a served file: which names can be opened, which
 * arguments name existing files, which images a note refers to, and what the request handler gives
 * out for them. The tests that need real files write them with `put` into `folder`, which is new
 * for each test and deleted after it.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { mdImageRefs, normalizeRel } from '@lumivane/core/text';
import type { SchemeResponse } from '@lumivane/runtime';
import { beforeEach, expect, it, onTestFinished } from 'vitest';
import { cpuTimeOf } from '../../../tests/harness/cpu-time.ts';
import { filesFromArgv } from './arguments.ts';
import { isQuickEditable, isQuickText, quickKindOf } from './kinds.ts';
import { quickFiles } from './serve.ts';

let folder: string;
const put = (name: string, content = '') => {
  const path = join(folder, name);
  writeFileSync(path, content);
  return path;
};

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'quick-open-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
});

it.each([
  ['/a/B.MD', 'md', 'text'],
  ['x.tex', 'tex', 'text'],
  ['x.hxx', 'code', 'text'],
  ['x.csv', 'sheet', 'text'],
  ['x.inkbook', 'inkbook', 'bytes'],
  ['x.js', 'code', false],
  ['x.pdf', 'pdf', false],
  ['x.mp4', 'video', false],
  ['x.weblink', null, false],
  ['a.md.exe', null, false],
  ['.md', null, false],
  ['md', null, false],
  ['a.png', null, false],
])('knows %s', (path, kind, editable) => {
  expect(quickKindOf(path)).toBe(kind);
  // The `&&` folds two answers into one column: x.pdf can't be edited and gives false, x.inkbook
  // can but not as text and gives 'bytes'.
  expect(isQuickEditable(path) && (isQuickText(path) ? 'text' : 'bytes')).toBe(editable);
});

it('takes the existing files from a command line, each once', () => {
  const note = put('note.md');
  mkdirSync(join(folder, 'folder.md'));
  put('picture.png');
  // The relative and the absolute note resolve to one path, so one is left. `--file=note.md` falls
  // out by its dash, and `folder.md` only when the disk shows that it is no file.
  const args = ['', '.', '--background', '--file=note.md', 'note.md', note, 'missing.md', 'folder.md', 'picture.png'];
  expect(filesFromArgv(args, folder)).toEqual([note]);
  expect(filesFromArgv(['note.md'], join(folder, 'missing'))).toEqual([]);
});

// Escapes count as what they stand for, so `%2e%2e/a.png` is refused like `../a.png`, while the
// lone percent sign of `50%.png` stays as it is.
it.each([
  ['./img//a.PNG?x=1#y', 'img/a.PNG'],
  ['<my%20pic.jpg>', 'my pic.jpg'],
  ['img\\a.png', 'img/a.png'],
  ['50%.png', '50%.png'],
  ...['../a.png', 'img/../../a.png', '%2e%2e/a.png', '/etc/a.png', 'C:/a.png', 'https://x.example/a.png'].map(
    (address) => [address, null],
  ),
  ...['//x/a.png', 'data:image/png;base64,x', 'notes.md', 'secret', ''].map((address) => [address, null]),
])('takes %j for the image %j', (address, path) => {
  expect(normalizeRel(address as string)).toBe(path);
});

it('finds the images of a note in all their forms', () => {
  const note = `![a](a.png "title") ![b [1]](<b c.jpg>) ![d][ref] [no](other.png)
![far](https://x.example/x.png) ![up](../up.png)

  [ref]: ./ref.gif
![[e f.png|300]] ![[note]] <img alt="x" src="h.svg"> <IMG SRC='h2.webp'/> <img src=h3.bmp>`;
  expect([...mdImageRefs(note)]).toEqual(['a.png', 'b c.jpg', 'ref.gif', 'e f.png', 'h.svg', 'h2.webp', 'h3.bmp']);
});

// Each of the 100,000 openings is left unclosed; searching from each one to the end of the text
// would make the time grow with the square of the length.
it('looks through a hostile note in linear time', () => {
  expect(cpuTimeOf(() => mdImageRefs('![](< '.repeat(100_000)))).toBeLessThan(3000);
});

it('serves the opened file, the images it shows and nothing else', async () => {
  const note = put('note.md', '![x](pics/a.png) ![y](d.txt) ![z](gone.png)');
  const paper = put('paper.pdf', '0123456789');
  mkdirSync(join(folder, 'pics'));
  put('pics/a.png', 'picture');
  put('b.png', 'secret');
  put('d.txt', 'secret');
  const paths: Record<string, string> = { note, paper };
  const serve = quickFiles((id) => paths[id] ?? null);
  const get = async (path: string, range?: string) => {
    const request = { method: 'GET', url: `kq-quick://f/${path}`, headers: { range }, signal: AbortSignal.any([]) };
    const { status, headers, body }: SchemeResponse = await serve(request);
    return [status, body ? await text(body as AsyncIterable<Uint8Array>) : headers?.['Content-Range']];
  };
  expect(await get('note/file/any%20name')).toEqual([200, expect.stringContaining('pics/a.png')]);
  expect(await get('note/rel/pics/a.png')).toEqual([200, 'picture']);
  expect(await get('note/rel/gone.png')).toEqual([404, undefined]);
  // The note doesn't name b.png, and d.txt is no image. The escaped slash is decoded only after
  // the address was split, so `../paper.pdf` arrives as one part.
  for (const path of ['b.png', 'd.txt', '..%2Fpaper.pdf']) expect((await get(`note/rel/${path}`))[0]).toBe(403);
  for (const path of ['paper/rel/pics/a.png', 'other/file/note.md', 'note/x/note.md', '']) {
    expect((await get(path))[0]).toBe(403);
  }
  // Both ends of a range count, so 5-9 of the ten bytes are the last five.
  expect(await get('paper/file/paper.pdf', 'bytes=5-9')).toEqual([206, '56789']);
  expect(await get('paper/file/paper.pdf', 'bytes=999-')).toEqual([416, 'bytes */10']);
});
