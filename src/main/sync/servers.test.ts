/*
 * Runs the sync engine against WebDAV servers started for each test, with temporary folders
 * standing for devices. Each device keeps its sync state in memory between runs, and the tests
 * compare file contents on the devices and on the server. Covered are ordinary syncing, writes
 * that race each other, a server that hides files, wrong settings and a listing without end.
 */
import { hash, randomBytes } from 'node:crypto';
import { existsSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join, relative } from 'node:path';
import { PassThrough } from 'node:stream';
import {
  Dav,
  type KeptState,
  mergeSyncedFile,
  needsBase,
  type Reached,
  syncOnce,
  type Upload,
  type WebRequest,
} from '@lumivane/core/sync';
import { describe, expect, it, vi } from 'vitest';
import { folderWith } from '../../../tests/harness/folder.ts';
import { type DavServer, startDav } from '../../../tests/harness/webdav.ts';
import { nodeLocal } from './local.ts';
import { exchange, readReply, webRequest } from './web-request.ts';

/**
 * Seven files whose names and sizes are easy to get wrong: characters that need escaping in a URL,
 * a decomposed accent, a literal %20 that must not become a space, an empty file and one of 5 MiB.
 */
const LIBRARY = {
  '读书/.set.json': '{"name":"读书"}',
  '读书/sources/note.md': 'one\n\ntwo\n\nthree\n',
  "读书/sources/a & b+c #1? 100% 'x' <y>;=.md": '<p>odd name</p>',
  [`读书/sources/${'é'.normalize('NFD')}/%20.txt`]: 'decomposed',
  '读书/sources/page.html': '<h1>A page</h1>',
  '读书/sources/empty': '',
  '读书/sources/film.bin': randomBytes(5 * 2 ** 20),
};

function device(server: DavServer, files: Parameters<typeof folderWith>[0] = {}) {
  const root = folderWith(files);
  const kept: Reached = { state: { files: {} } };
  const states: KeptState = {
    read: async () => kept.state,
    // Overwrites the kept state in place, so the next sync of this device starts from what the
    // last one reached.
    save: async (reached) => void Object.assign(kept, reached),
  };
  return {
    at: (path: string) => join(root, path),
    contents: () => contentsOf(root),
    async sync(request: WebRequest = webRequest) {
      const ports = { local: nodeLocal(root), dav: new Dav(request, server.settings), remoteName: 'Server' };
      const outcome = await syncOnce({ ...ports, states, merge: mergeSyncedFile, keepBase: needsBase });
      // The engine returns its final state without anyone having stored it here; runAndRecord has
      // the same duty in the app.
      await states.save(outcome.reached);
      return outcome.result;
    },
  };
}

function contentsOf(root: string): Record<string, string> {
  const files = readdirSync(root, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  const paths = files.map(({ parentPath, name }) => relative(root, join(parentPath, name)));
  // Paths starting with .sync are left out, so differences there don't make two equal libraries
  // look different.
  const synced = paths.filter((path) => !path.startsWith('.sync'));
  // Hashes keep the comparison of the 5 MiB files short, and a failure readable.
  return Object.fromEntries(synced.map((path) => [path, hash('sha1', readFileSync(join(root, path)))]));
}

/** An upload that has sent half of its bytes, and waits. */
async function halfUpload(dav: Dav, path: string) {
  const body = new PassThrough();
  const half = Buffer.alloc(200_000, 'x');
  // The size announced is 400,000 bytes while only 200,000 are written at first, so the server has
  // to wait for the rest.
  const send: Upload = async (call) => readReply(await exchange(call, { size: 2 * half.length, open: () => body }));
  const ended = dav.putWith(path, send, (await dav.walk()).get(path)!, 2 * half.length);
  // The upload may fail before a test awaits it; without this handler that would count as an
  // unhandled rejection. The caller still gets the rejection from `ended`.
  ended.catch(() => {});
  body.write(half);
  // An empty buffer shows that the first half has been taken from the stream, so what the test
  // does next happens in the middle of the upload.
  await vi.waitFor(() => expect(body.readableLength).toBe(0), 10_000);
  return { ended, finish: () => body.end(half), cut: () => body.destroy(new Error('Cut')) };
}

describe.for(['lighttpd', 'apache2', 'rclone'] as const)('%s', (name) => {
  it('carries files, edits, conflicts, renames and deletions between two devices', async (context) => {
    await using server = await startDav(context, name);
    const [one, other] = [device(server, LIBRARY), device(server)];
    // The third sync brings the first device what the second one changed.
    const bothWays = async () => [await one.sync(), await other.sync(), await one.sync()];
    expect(await bothWays()).toMatchObject([{ uploaded: 7 }, { downloaded: 7 }, { uploaded: 0, downloaded: 0 }]);
    expect(other.contents()).toEqual(one.contents());

    const note = '读书/sources/note.md';
    writeFileSync(one.at(note), 'ONE\n\ntwo\n\nthree\n');
    writeFileSync(other.at(note), 'one\n\ntwo\n\nTHREE\n');
    // Both devices get different random bytes for the same film, which can't be merged as text and
    // so must end as a conflict.
    const films = [one, other].map(({ at }) => {
      writeFileSync(at('读书/sources/film.bin'), randomBytes(5 * 2 ** 20));
      return hash('sha1', readFileSync(at('读书/sources/film.bin')));
    });
    renameSync(one.at('读书/sources/page.html'), one.at('读书/页.html'));
    rmSync(other.at('读书/sources/empty'));
    // The first device uploads the note, its film and the renamed page, and deletes the page's old
    // path on the server. The second deletes that page locally and the empty file remotely, and
    // the last sync removes the empty file from the first device.
    expect(await bothWays()).toMatchObject([
      { uploaded: 3, deletedRemote: 1 },
      { deletedLocal: 1, deletedRemote: 1, conflicts: [expect.stringContaining('film.bin')] },
      { deletedLocal: 1, conflicts: [expect.stringContaining('film.bin')] },
    ]);
    // The edits touch different paragraphs, so the note holds both and no conflict is reported for
    // it.
    expect(readFileSync(one.at(note), 'utf8')).toBe('ONE\n\ntwo\n\nTHREE\n');
    // Neither film may be lost: both hashes have to be found, under whatever names the conflict
    // left them.
    expect(Object.values(one.contents())).toEqual(expect.arrayContaining(films));
    expect([other.contents(), contentsOf(server.folder)]).toEqual([one.contents(), one.contents()]);

    const request = vi.fn(webRequest);
    await one.sync(request);
    const folders = readdirSync(server.folder, { recursive: true, withFileTypes: true }).filter((entry) =>
      entry.isDirectory(),
    );
    // A sync with nothing to do costs one listing for each folder and one for the root, which
    // readdirSync doesn't include; any other request would show up here.
    expect(request.mock.calls.map(([{ method }]) => method)).toEqual(Array(folders.length + 1).fill('PROPFIND'));
  });

  it('lets no upload or deletion replace a version that it has not seen, nor leave half a file', async (context) => {
    await using server = await startDav(context, name);
    const dav = new Dav(webRequest, server.settings);
    // As an earlier version left it, which knew nothing of halves.
    await dav.probe(JSON.parse('{"conditional":true}'));
    const put = (text: string, expected: Parameters<Dav['put']>[2]) => dav.put('a.md', Buffer.from(text), expected);
    // Null expects that no file is there yet.
    await put('first', null);
    const first = (await dav.walk()).get('a.md')!;
    // Both uploads start from the first version. One is cut off and must leave nothing behind, the
    // other ends only after a newer version has taken its place.
    const [slow, cut] = [await halfUpload(dav, 'a.md'), await halfUpload(dav, 'a.md')];
    cut.cut();
    await expect(cut.ended).rejects.toThrow();
    await put('other', first);
    slow.finish();
    // Each of these rests on an outdated view: three on the first version, one on there being no
    // file at all. The server has to answer 412 and keep 'other'.
    for (const late of [
      () => slow.ended,
      () => put('third', first),
      () => put('third', null),
      () => dav.remove('a.md', first),
    ])
      await expect(late()).rejects.toMatchObject({ status: 412 });
    // Listing again shows that no partial upload was left beside the file.
    expect([...(await dav.walk()).keys()]).toEqual(['a.md']);
    expect(readFileSync(join(server.folder, 'a.md'), 'utf8')).toBe('other');
  });

  it('keeps the words of three devices that write one note and sync at the same moment', async (context) => {
    await using server = await startDav(context, name);
    const devices = [1, 2, 3].map(() => device(server, { 'note.md': 'start\n' }));
    for (const { sync } of devices) await sync();
    const words: string[] = [];
    for (let round = 0; round < 15; round++) {
      for (const { at } of devices) {
        // The full stop ends the word, so that 'word1.' isn't found inside 'word10.' and a lost
        // word is noticed.
        words.push(`word${words.length}.`);
        writeFileSync(at('note.md'), `${words.at(-1)}\n`, { flag: 'a' });
      }
      // Syncs at the same moment may fail when another device gets in first. That is allowed here,
      // as long as a later sync makes up for it.
      await Promise.allSettled(devices.map(({ sync }) => sync()));
    }
    // Two turns one after the other: in the first each device delivers what it still holds, in the
    // second the earlier ones fetch what came after them.
    for (const { sync } of [...devices, ...devices]) await sync();
    const { at, contents } = devices[0]!;
    // All files are searched, not just note.md, since a word may have ended up in a conflict copy.
    const kept = Object.keys(contents())
      .map((path) => readFileSync(at(path), 'utf8'))
      .join();
    expect(words.filter((word) => !kept.includes(word))).toEqual([]);
    expect(devices.map((one) => one.contents())).toEqual(devices.map(contents));
  });
});

it('refuses nginx, which hides dot files, before anything is copied', async (context) => {
  await using server = await startDav(context, 'nginx');
  await expect(device(server, LIBRARY).sync()).rejects.toThrow('不列出以点开头的文件');
  // The refusal has to come before the first upload, so the server's folder is still empty.
  expect(readdirSync(server.folder)).toEqual([]);
});

it('tells a wrong password and a wrong address', async (context) => {
  await using server = await startDav(context);
  const check = (change: object) => new Dav(webRequest, { ...server.settings, ...change }).check();
  await expect(check({ password: 'wrong' })).rejects.toMatchObject({ status: 401 });
  await expect(check({ url: `${server.settings.url}/nowhere` })).rejects.toThrow('连不上网盘（404）');
  // Only the first '//' is replaced, which puts a user and password into the address; such an
  // address is turned down with a message of its own.
  await expect(check({ url: server.settings.url.replace('//', '//me:secret@') })).rejects.toThrow('不要写进地址');
  // Checking a connection must not create the folder on the server.
  expect(existsSync(server.folder)).toBe(false);
});

it('gives up on a folder that holds itself', async () => {
  const folder = (href: string) => `<response><href>${href}</href><resourcetype>collection</resourcetype></response>`;
  // Every folder answers with itself and a child 'a/', so the walk would go ever deeper. No
  // network is involved, and the walk has to end itself with a 508.
  const endless: WebRequest = async ({ url }) => ({
    status: 207,
    headers: {},
    body: Buffer.from(`<multistatus>${folder(url)}${folder(`${url}a/`)}</multistatus>`),
  });
  await expect(new Dav(endless, { url: 'http://x', user: '', password: '', folder: 'f' }).walk()).rejects.toThrow(
    '508',
  );
});
