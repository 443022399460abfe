/*
 * Checks serving, picking and copying on real files in a temporary folder that is made anew for
 * each test and removed afterwards. Requests go through the scheme handler itself, so decoding,
 * path resolving, ranges and the turning of errors into 404 are tried together.
 */
import { execFileSync } from 'node:child_process';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import { Readable } from 'node:stream';
import { buffer } from 'node:stream/consumers';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { allowCopy, copyIn } from './copy-in.ts';
import { readBatch } from './import-batch.ts';
import { libraryMedia } from './library-media.ts';
import { pickedFile } from './pick.ts';
import { serveFile } from './serve-file.ts';

let root = '';
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'lumivane-media-'));
});
afterEach(() => rmSync(root, { recursive: true, force: true }));

function put(path: string, content: string | Uint8Array) {
  mkdirSync(dirname(join(root, path)), { recursive: true });
  writeFileSync(join(root, path), content);
}

/**
 * Resolves `..` before comparing, and throws for a path such as `../../etc/passwd`. An empty path
 * gives the root itself, which `copyIn` asks for to compare with its target.
 */
function place(path: string): string {
  const target = resolve(root, path);
  if (!target.startsWith(root)) throw new Error('outside');
  return target;
}

describe('media of the library', () => {
  async function ask(url: string, range?: string) {
    const answer = await libraryMedia(place)({
      url: `kq-media://vault/${url}`,
      method: 'GET',
      headers: { range },
      signal: new AbortController().signal,
    });
    // Answers without a stream, such as 404 and 416, count as zero bytes.
    const bytes = answer.body instanceof Readable ? await buffer(answer.body) : Buffer.alloc(0);
    return {
      status: answer.status,
      range: answer.headers?.['Content-Range'],
      length: bytes.length,
      first: bytes[0],
      answer,
    };
  }

  // With 1000 bytes, `-100` starts at 900, `-5000` is cut to 0, and an end of 99999 is cut to 999.
  // Of several ranges only the first is answered. `bytes=-` starts at 1000 and `9-3` ends before
  // it starts, so both get 416. A unit other than bytes is ignored and brings the whole file.
  it.each([
    ['bytes=0-', 206, 'bytes 0-999/1000', 1000],
    ['bytes=-100', 206, 'bytes 900-999/1000', 100],
    ['bytes=-5000', 206, 'bytes 0-999/1000', 1000],
    ['bytes=500-99999', 206, 'bytes 500-999/1000', 500],
    ['bytes=7-7, 9-10', 206, 'bytes 7-7/1000', 1],
    ['bytes=1000-', 416, 'bytes */1000', 0],
    ['bytes=-', 416, 'bytes */1000', 0],
    ['bytes=9-3', 416, 'bytes */1000', 0],
    ['items=0-3', 200, undefined, 1000],
    [undefined, 200, undefined, 1000],
  ])('answers the range %s with %i', async (range, status, contentRange, length) => {
    // Byte n holds n modulo 256, so the first byte received shows where the answer began: 900
    // gives 132. The space in the name tries the decoding.
    put(
      'set/sources/a b.mp4',
      Uint8Array.from({ length: 1000 }, (_, n) => n),
    );
    const got = await ask('set/sources/a%20b.mp4', range);
    expect(got).toMatchObject({ status, range: contentRange, length });
    if (status !== 416) {
      expect(got.first).toBe(Number(/\d+/.exec(contentRange ?? '0')) % 256);
      expect(got.answer.headers).toMatchObject({ 'Content-Type': 'video/mp4', 'Content-Length': String(length) });
    }
  });

  // An absent file, a folder, an encoded climb out of the root and an escape that cannot be
  // decoded all look the same to the page.
  it.each(['missing.mp4', 'set', '..%2F..%2Fetc%2Fpasswd', '%'])('has nothing at %s', async (url) => {
    put('set/a.mp4', 'x');
    expect((await ask(url)).status).toBe(404);
  });

  // Opening a pipe for reading normally blocks until somebody writes, so it has to be refused
  // rather than read.
  it.skipIf(process.platform === 'win32')('waits for no named pipe', async () => {
    execFileSync('mkfifo', [join(root, 'a.pdf')]);
    expect((await ask('a.pdf')).status).toBe(404);
    await expect(pickedFile(join(root, 'a.pdf'))).rejects.toThrow('不是普通文件');
  });

  // The last position is -1 here, which makes the length 0. Even `bytes=0-` starts beyond the end,
  // hence 416.
  it('has no range of an empty file', async () => {
    put('a.mp3', '');
    expect(await ask('a.mp3')).toMatchObject({ status: 200, length: 0 });
    expect(await ask('a.mp3', 'bytes=0-')).toMatchObject({ status: 416, range: 'bytes */0' });
  });
});

describe('copying in', () => {
  it('takes only what was picked, and picks media and large files by path', async () => {
    put('film.MP4', 'film');
    put('paper.pdf', 'paper');
    expect(await pickedFile(join(root, 'paper.pdf'))).toEqual({ name: 'paper.pdf', data: Buffer.from('paper') });
    // The small PDF came as bytes, so its path was never allowed. The film is only four bytes long
    // but is media by its extension, so picking it allows the copy below.
    await expect(copyIn(join(root, 'paper.pdf'), 'set/sources/paper.pdf', place)).rejects.toThrow('只能导入刚选的文件');
    expect(await pickedFile(join(root, 'film.MP4'))).toEqual({ name: 'film.MP4', path: join(root, 'film.MP4') });
    await copyIn(join(root, 'film.MP4'), 'set/sources/film.MP4', place);
    expect(readFileSync(join(root, 'set/sources/film.MP4'), 'utf8')).toBe('film');
  });

  it('brings along the pictures that a note shows from beside it', async () => {
    put(
      'notes/a.md',
      '![](huge.png) ![](<img/a b.png>) ![](../secret.png) ![](link.png) ![](https://x.example/c.png) ![](gone.png)',
    );
    put('notes/huge.png', '');
    // Extends the file to 256 MiB without writing them, which is above the 128 MiB that pictures
    // may take together.
    truncateSync(join(root, 'notes/huge.png'), 2 ** 28);
    put('notes/img/a b.png', 'picture');
    put('secret.png', 'secret');
    symlinkSync(join(root, 'secret.png'), join(root, 'notes/link.png'));
    const { pictures } = await pickedFile(join(root, 'notes/a.md'));
    // The other five are too large, above the folder, a link that leads out of it, on the web, or
    // absent.
    expect(pictures).toEqual([{ path: 'img/a b.png', data: Buffer.from('picture') }]);

    const note = { place: join(root, 'notes/a.md'), read: async () => Buffer.from('![](<img/a b.png>)') };
    // The note has 18 bytes and its picture 7, so a limit of 25 is just met. Two such notes make
    // 50 and exceed 45, though each alone would fit.
    expect(await readBatch([note], undefined, 25)).toEqual([expect.objectContaining({ name: 'a.md', pictures })]);
    await expect(readBatch([note, note], undefined, 45)).rejects.toThrow('分几次导入');
  });

  // Only the sources of a set that holds an existing set are refused. Assets are free, and the
  // refusal ends when the child's folder or the library file is gone.
  it.each([
    { to: 'parent/sources/a.mp3', refused: '「Parent」里装的是子集合，不能直接放文件，请放进它的某个子集合：Child' },
    { to: 'parent/assets/a.mp3' },
    { to: 'child/sources/a.mp3' },
    { to: 'parent/sources/a.mp3', without: 'child' },
    { to: 'parent/sources/a.mp3', without: '.library.json' },
  ])('to $to without $without: $refused', async ({ to, refused, without }) => {
    put('a.mp3', 'x');
    // Allowed directly, so that a rejection can only come from the rule about sets.
    allowCopy(join(root, 'a.mp3'));
    put('.library.json', JSON.stringify({ v: 2, order: ['parent'], kids: { parent: ['child'] }, groups: [] }));
    put('parent/.set.json', '{"name":"Parent"}');
    put('child/.set.json', '{"name":"Child"}');
    if (without) rmSync(join(root, without), { recursive: true });
    const copied = copyIn(join(root, 'a.mp3'), to, place);
    if (refused) await expect(copied).rejects.toThrow(refused);
    else await copied;
    // A refused copy must leave nothing at the destination.
    expect(existsSync(join(root, to))).toBe(!refused);
  });
});

it('keeps no file open for a player that pauses, where that would hold its folder', async () => {
  // From byte 7 this takes three pieces of at most 1 MiB. The ten-byte pattern does not divide a
  // piece evenly, so a piece read from the wrong place would usually show in the comparison.
  const bytes = Buffer.alloc(3_000_000, 'recording ');
  put('a.mp4', bytes);
  const openNow = () =>
    readdirSync('/proc/self/fd').filter((fd) => linkOf(`/proc/self/fd/${fd}`) === join(root, 'a.mp4'));
  // A descriptor may be closed between the listing and this call; it then counts as no match.
  const linkOf = (path: string) => {
    try {
      return readlinkSync(path);
    } catch {
      return '';
    }
  };
  // The last argument forces reading piece by piece on every platform.
  const { body } = await serveFile(join(root, 'a.mp4'), { headers: { range: 'bytes=7-' } }, {}, true);
  // Taken by hand, so that the test can stop after the first piece like a paused player and go on
  // later.
  const reading = (body as Readable)[Symbol.asyncIterator]();
  const first = (await reading.next()).value as Buffer;
  // Polled, because the stream may still be reading ahead; `/proc` tells the open files on Linux.
  if (process.platform === 'linux') await expect.poll(openNow).toEqual([]);
  const rest: Buffer[] = [];
  // Wraps the same iterator, so the loop goes on after the first piece.
  for await (const piece of { [Symbol.asyncIterator]: () => reading }) rest.push(piece as Buffer);
  expect(Buffer.concat([first, ...rest]).equals(bytes.subarray(7))).toBe(true);
});
