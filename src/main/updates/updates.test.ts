/*
 * Tests downloads from end to end against a local server, and the rules for versions, file names
 * and update information by themselves. The server always answers for the manifest, notes the
 * Range header of every other request in asked, and leaves the answer to serve, which a test
 * replaces to break connections or send wrong data. All this state is made anew before each test.
 */
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, it, onTestFinished } from 'vitest';
import { createDownloads, downloadTarget } from './download.ts';
import { fetchManifest, isNewer, updateInfo } from './manifest.ts';

/**
 * The pattern repeats every 251 bytes, so a piece put 10,000 bytes off its place doesn't match.
 */
const bytes = Buffer.from(Array.from({ length: 80_000 }, (_, index) => index % 251));
const digest = createHash('sha256').update(bytes).digest('hex');

let base: string;
let folder: string;
/**
 * One entry for each request for the installer; undefined means that the whole file was asked for.
 */
let asked: (string | undefined)[];
let latest: { version: string; files: Record<string, { url: string; size: number; sha256: string }> };
let serve: (request: IncomingMessage, response: ServerResponse, from: number) => void;

const whole: typeof serve = (_, response, from) => {
  const headers = { ETag: '"1"', 'Content-Range': `bytes ${from}-${bytes.length - 1}/${bytes.length}` };
  response.writeHead(from > 0 ? 206 : 200, headers).end(bytes.subarray(from));
};
/** Breaks the first connection after 30000 bytes. */
const broken =
  (next: typeof serve): typeof serve =>
  (request, response, from) => {
    // The request is noted before serve runs, so a length of 1 means the first one.
    if (asked.length > 1) return next(request, response, from);
    response.writeHead(200, { ETag: '"1"', 'Content-Length': bytes.length });
    // The delay gives the client time to store the 30,000 bytes; the promised length of 80,000
    // makes the end an error.
    response.write(bytes.subarray(0, 30_000), () => setTimeout(() => response.destroy(), 50));
  };

beforeEach(async () => {
  // The folder lies inside a fresh one, since a failed download removes it; the cleanup takes the
  // outer one.
  folder = join(mkdtempSync(join(tmpdir(), 'updates-')), 'lumivane-update');
  asked = [];
  serve = whole;
  // The digest in capitals makes every successful download also show that case doesn't matter.
  const file = { url: 'Lumivane Setup.exe', size: bytes.length, sha256: digest.toUpperCase() };
  latest = { version: '1.2.6', files: { 'win-x64': file } };
  const server = createServer((request, response) => {
    if (request.url?.startsWith('/download/latest.json')) return void response.end(JSON.stringify(latest));
    asked.push(request.headers.range);
    // Takes 30000 from "bytes=30000-", and 0 when there is no Range.
    serve(request, response, Number(/\d+/.exec(request.headers.range ?? '0')?.[0]));
  });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  base = `http://127.0.0.1:${(server.address() as AddressInfo).port}/download/`;
  onTestFinished(() => {
    // An answer that a test never ends would otherwise keep the server from closing.
    server.closeAllConnections();
    server.close();
    rmSync(join(folder, '..'), { recursive: true, force: true });
  });
});

const downloads = () =>
  createDownloads({
    folder,
    key: 'win-x64',
    manifest: () => fetchManifest(base, '1.2.4', 'win-x64'),
    base: () => base,
    pause: 0,
  });

it('goes on at the byte where the connection broke', async () => {
  serve = broken(whole);
  const progress: number[][] = [];
  const file = await downloads()((...report) => progress.push(report));
  // The second request asks only for what follows the 30,000 bytes on the disk.
  expect(asked).toEqual([undefined, 'bytes=30000-']);
  expect(readFileSync(file).equals(bytes)).toBe(true);
  expect(progress.at(-1)).toEqual([bytes.length, bytes.length]);
});

it.each([
  [
    'another copy',
    (response: ServerResponse) => response.writeHead(206, { ETag: '"2"', 'Content-Range': 'bytes 30000-79999/80000' }),
  ],
  [
    'another place',
    (response: ServerResponse) => response.writeHead(206, { 'Content-Range': 'bytes 20000-79999/80000' }),
  ],
  ['nothing', (response: ServerResponse) => response.writeHead(416)],
])('starts over when the server would go on with %s', async (_, answer) => {
  serve = broken((request, response, from) =>
    asked.length === 2 ? void answer(response).end('wrong') : whole(request, response, from),
  );
  const file = await downloads()(() => {});
  // The second answer has another ETag, starts at 20,000 instead of 30,000, or is a 416. Each time
  // nothing of it is stored, and the third request has no Range because the count went back to 0.
  expect(asked).toEqual([undefined, 'bytes=30000-', undefined]);
  expect(readFileSync(file).equals(bytes)).toBe(true);
});

it('refuses and deletes a file with another digest', async () => {
  // Changing the first digit keeps the digest well formed but surely different.
  latest.files['win-x64']!.sha256 = digest.replace(/^./, (first) => (first === '0' ? '1' : '0'));
  await expect(downloads()(() => {})).rejects.toThrow('下载的文件校验不通过，请重试');
  expect(existsSync(folder)).toBe(false);
});

it('gives up at once when there is nothing to be had, and after the fourth broken connection', async () => {
  serve = (_, response) => response.writeHead(404).end();
  await expect(downloads()(() => {})).rejects.toThrow('下载失败（404）');
  // A 404 leaves nothing to go on from, so there is no second try.
  expect(asked.length).toBe(1);
  serve = (_, response) => response.writeHead(200).end('short');
  await expect(downloads()(() => {})).rejects.toThrow('下载失败（5/80000）');
  // One request from the 404 and four from the short answers make five.
  expect([asked.length, existsSync(folder)]).toEqual([5, false]);
  // One byte too many, and the answer never ends: the failure must come from counting, not from
  // the end of the connection.
  serve = (_, response) => void response.writeHead(200).write(Buffer.alloc(80_001));
  await expect(downloads()(() => {})).rejects.toThrow('下载失败（80001/80000）');
  latest.files = {};
  await expect(downloads()(() => {})).rejects.toThrow('没有适合这台电脑的安装包');
});

it('fails at once when the file can’t be written', async () => {
  writeFileSync(join(folder, '..', 'file'), '');
  // A path that leads through a plain file gives ENOTDIR, whoever runs the test.
  folder = join(folder, '..', 'file', 'x');
  await expect(downloads()(() => {})).rejects.toThrow('下载失败（ENOTDIR）');
});

it('asks for the release again, and fetches each only once', async () => {
  const download = downloads();
  const first = await download(() => {});
  // The same release gives the same path without another request; only the new version number
  // below brings a second one.
  expect(await download(() => {})).toBe(first);
  expect(asked.length).toBe(1);
  latest.version = '1.2.7';
  await download(() => {});
  expect(asked.length).toBe(2);
});

it.each([
  ['Lumivane-x64.exe', 'https://x.example/download/Lumivane-x64.exe?from=app', 'Lumivane-x64.exe'],
  ['https://y.example/a%20b.exe?k=1', 'https://y.example/a%20b.exe?k=1&from=app', 'a b.exe'],
  ['a%3Fb%3Ac%22d.exe', 'https://x.example/download/a%3Fb%3Ac%22d.exe?from=app', 'a_b_c_d.exe'],
  ['..%2F..%2Fx.exe', 'https://x.example/download/..%2F..%2Fx.exe?from=app', '_.._x.exe'],
  ['bad%E0%A4%A.exe', 'https://x.example/download/bad%E0%A4%A.exe?from=app', 'bad%E0%A4%A.exe'],
  ['https://y.example/', 'https://y.example/?from=app', 'update.bin'],
])('puts %s where it can do no harm', (url, address, name) => {
  // The address keeps its escapes and gains from=app. The name is decoded, and separators in it
  // become underscores, so "../../x.exe" can't leave the folder. A broken escape stays as it is,
  // and an empty name becomes update.bin.
  expect(downloadTarget(url, 'https://x.example/download/')).toEqual({ address, name });
});

it.each([
  ['1.10.0', '1.9.3', true],
  ['1.2', '1.2.0', false],
  ['1.2.6-beta', '1.2.6', false],
  ['1.2.6.1', '1.2.6', true],
])('%s is newer than %s: %s', (version, than, newer) => {
  // Parts compare as numbers, so 10 beats 9. Missing parts and words count as 0, which makes 1.2
  // equal to 1.2.0 and 1.2.6-beta equal to 1.2.6.
  expect(isNewer(version, than)).toBe(newer);
});

it('offers only what there is for this computer, with the notes in the asked language', () => {
  const manifest = { ...latest, notes: { zh: '新', fr: 'neuf' } };
  const about = { running: '1.2.4', language: 'fr', canInstall: true };
  expect(updateInfo(manifest, { ...about, key: 'win-x64' })).toMatchObject({
    newer: true,
    notes: 'neuf',
    canInstall: true,
  });
  // Version 1.2.6 is greater than 1.2.4, but without a file for linux-x64 it isn't offered. With
  // neither German nor English notes, the Chinese ones are taken.
  expect(updateInfo(manifest, { ...about, key: 'linux-x64', language: 'de' })).toMatchObject({
    newer: false,
    notes: '新',
    canInstall: false,
  });
});
