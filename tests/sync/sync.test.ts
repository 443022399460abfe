/*
 * Starts real instances of the application against a WebDAV server and checks that syncing keeps
 * cards, words, ink and sources. `connected` turns automatic syncing off, so the order in which a
 * test calls `sync` decides who uploads first and who has to merge. `write`, `draw` and `addCard`
 * work through the page and wait for the library on disk, which the next `sync` reads. `proxy`
 * sits between an instance and the server to hold a request at a chosen moment. The results are
 * read from the library folders, the server's folder and the page.
 */
import { once } from 'node:events';
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, type IncomingMessage, request } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import type { SyncResolve } from '@lumivane/core/channels';
import type { Page } from 'playwright-core';
import { expect, it, onTestFinished, vi } from 'vitest';
import { type Application, createSandbox, type Files, startApplication } from '../harness/index.ts';
import { type DavServer, startDav } from '../harness/webdav.ts';

vi.setConfig({ testTimeout: 180_000 });
const eventually = (check: () => unknown) => vi.waitFor(check, 30_000);

const created = '2026-01-02T03:04:05.000Z';
const CARD = 'Book/cards/one.md';
/**
 * The map puts card `one` on node `n`, so clicking `#map-node-n` selects the card in `CARD`. The
 * untouched `middle` paragraph keeps edits at the two ends of the note apart, so they can be
 * merged.
 */
const BOOK = {
  'Book/.set.json': JSON.stringify({ name: 'Book', created, opened: created }),
  'Book/cards/top.md': `---\nid: top\nkind: topic\ntitle: Book\ncreated: ${created}\n---\n`,
  [CARD]: `---\nid: one\nkind: topic\ntitle: One\ncreated: ${created}\n---\n\nfirst\n\nmiddle\n\nlast\n`,
  'Book/maps/m.map.json': JSON.stringify({
    id: 'm',
    title: 'Overview',
    root: { node: 'r', card: 'top', children: [{ node: 'n', card: 'one', children: [] }] },
  }),
  'Book/sources/sketch.inkcanvas': '{"ink":[]}\n',
};
const inFolder = (folder: string, files: Files) =>
  Object.fromEntries(Object.entries(files).map(([path, content]) => [`${folder}/${path}`, content]));

/**
 * `auto: false` is spread last and wins over the given settings; otherwise a run of the
 * application's own could come between an edit and the `sync` under test.
 */
async function connected(settings: DavServer['settings'], files: Files = {}, sandbox = createSandbox()) {
  const application = await startApplication({ sandbox, files, language: 'en' });
  application.page.setDefaultTimeout(30_000);
  await application.page.evaluate((settings) => window.kq.sync.configure({ ...settings, auto: false }), settings);
  return application;
}

const sync = async ({ page }: Application, resolve?: SyncResolve) =>
  (await page.evaluate((resolve) => window.kq.sync.now({ resolve }), resolve)).last!;
const read = ({ sandbox }: Application, path: string) => readFileSync(join(sandbox.library, path), 'utf8');
const filesIn = (folder: string) =>
  readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) => join(parentPath, name));

/** Stands before the server, and keeps a request waiting for as long as `hold` says. */
async function proxy({ settings }: DavServer, hold: (asked: IncomingMessage) => unknown) {
  // `hold` is awaited before anything goes onward, so the server has not yet seen a held request.
  // A plain return value lets it through at once; a promise that never settles holds it for good.
  const server = createServer(async (asked, reply) => {
    await hold(asked);
    const onward = request(settings.url + asked.url, { method: asked.method, headers: asked.headers }, (answer) =>
      answer.pipe(reply.writeHead(answer.statusCode!, answer.headers)),
    );
    asked.pipe(onward.on('error', () => reply.destroy()));
  }).listen(0, '127.0.0.1');
  // `close` alone waits for active requests, and one that is held for ever would never end, so the
  // connections are closed too.
  onTestFinished(() => server.close().closeAllConnections());
  await once(server, 'listening');
  return { ...settings, url: `http://127.0.0.1:${(server.address() as AddressInfo).port}` };
}

const noteOf = (page: Page) => page.locator('.insp-note .cm-content');
/**
 * In path data `M` begins a new subpath, so strokes are counted even when several share one
 * element: `M0 0L5 5M9 9L7 7` gives 2.
 */
const strokesOf = ({ page }: Application) =>
  page
    .locator('.ink-pen')
    .evaluateAll((paths) => paths.flatMap((path) => path.getAttribute('d')?.match(/M/g) ?? []).length);

async function openCard({ page }: Application, source = 'sketch.inkcanvas'): Promise<void> {
  await page.evaluate((name) => {
    const place = { screen: 'set', set: 'Book', source: `sources/${name}`, map: 'Book/m', view: 'split' };
    localStorage.setItem('kq:last-screen', JSON.stringify(place));
  }, source);
  await page.reload();
  await page.locator('#map-node-n').click();
  await page.getByRole('button', { name: 'Inspector' }).click();
}

/**
 * Returns once the text is in the card's file, so that a sync right afterwards has it to send.
 * Text that the file already contains would end this wait at once.
 */
async function write(application: Application, where: 'Home' | 'End', text: string): Promise<void> {
  await noteOf(application.page).click();
  await application.page.keyboard.press(`Control+${where}`);
  await application.page.keyboard.type(text);
  await eventually(() => expect(read(application, CARD)).toContain(text));
}

/**
 * `pts` is absent from the empty canvas, so the wait works for a first stroke. After that it is
 * already true, and a test that draws again has to wait for the new stroke itself.
 */
async function draw(application: Application, height: number): Promise<void> {
  const { mouse } = application.page;
  const { x, y } = (await application.page.locator('.ink-stage').boundingBox())!;
  await mouse.move(x + 60, y + height);
  await mouse.down();
  await mouse.move(x + 160, y + height + 30, { steps: 5 });
  await mouse.up();
  await eventually(() => expect(read(application, 'Book/sources/sketch.inkcanvas')).toContain('pts'));
}

async function addCard(application: Application, title: string): Promise<void> {
  const { page } = application;
  await page.locator('#map-node-n').click();
  await page.keyboard.press('Tab');
  await page.locator('.title-edit').fill(title);
  await page.keyboard.press('Enter');
  const cards = () =>
    filesIn(join(application.sandbox.library, 'Book/cards')).map((file) => readFileSync(file, 'utf8'));
  await eventually(() => expect(cards().join()).toContain(title));
}

it('keeps the cards, words and ink of two computers', async (context) => {
  await using server = await startDav(context);
  const beforeDownload = vi.fn();
  const slow = await proxy(server, ({ method, url }) => method === 'GET' && url!.endsWith(CARD) && beforeDownload());
  const [one, other] = [await connected(server.settings, inFolder('data/Library', BOOK)), await connected(slow)];
  const both = [one, other];
  // Three runs are needed: the first sends up the edits of `one`, the second merges them into
  // `other` and sends the result, and the third brings that back to `one`.
  const bothWays = async () => [await sync(one), await sync(other), await sync(one)].flatMap((run) => run.conflicts);
  const expectNote = (note: RegExp) =>
    eventually(async () => {
      for (const application of both) {
        expect(read(application, CARD)).toMatch(note);
        expect(await noteOf(application.page).innerText()).toMatch(note);
      }
    });

  expect(await bothWays()).toEqual([]);
  await other.page.locator('main').getByText('Book').first().waitFor();

  for (const application of both) await openCard(application);
  await Promise.all([write(one, 'Home', 'ONE '), write(other, 'End', ' OTHER')]);
  await Promise.all([draw(one, 150), draw(other, 250)]);
  expect(await bothWays()).toEqual([]);
  await eventually(async () => expect(await Promise.all(both.map(strokesOf))).toEqual([2, 2]));
  await expectNote(/ONE first\s+middle\s+last OTHER/);

  // Words that are saved while the download is under way, and words that are being typed when it is written.
  await write(one, 'Home', 'A ');
  await sync(one);
  let typing: Promise<void> | undefined;
  // Runs once, while the download is held. ` saved` reaches the disk before the server is asked;
  // the next 22 characters take about 1.1 seconds at 50 ms each and are not awaited, so typing
  // goes on after the download is let through.
  beforeDownload.mockImplementationOnce(async () => {
    await write(other, 'End', ' saved');
    typing = other.page.keyboard.type(' and still being typed', { delay: 50 });
  });
  await sync(other);
  await typing;
  await eventually(() => expect(read(other, CARD)).toContain('being typed'));
  expect(await bothWays()).toEqual([]);
  await expectNote(/A ONE first\s+middle\s+last OTHER saved and still being typed/);

  await Promise.all([write(one, 'Home', 'mine '), write(other, 'Home', 'yours ')]);
  const told = expect.stringContaining('Another device edited the same spot');
  // Both typed at the very start of the note, which cannot be merged. The card keeps the words of
  // `other`, and both computers hold one copy with those of `one` in `.conflicts`.
  expect(await bothWays()).toEqual([told, told]);
  await expectNote(/yours A ONE/);
  for (const { sandbox } of both) {
    const copies = filesIn(join(sandbox.library, '.conflicts')).map((file) => readFileSync(file, 'utf8'));
    expect(copies).toEqual([expect.stringContaining('mine A ONE')]);
  }

  await Promise.all([addCard(one, 'From one'), addCard(other, 'From other')]);
  expect(await bothWays()).toEqual([]);
  for (const { page } of both)
    for (const title of ['From one', 'From other']) await page.locator('.card-title', { hasText: title }).waitFor();
});

it('connects anew without old texts, and loses neither typed words nor the source that is read', async (context) => {
  await using server = await startDav(context);
  const setFile = (name: string) =>
    JSON.stringify({ name: 'Book', created, opened: created, sourceAdded: { [name]: created } });
  const files = { ...BOOK, 'Book/.set.json': setFile('paper.md'), 'Book/sources/paper.md': 'What the paper says' };
  const one = await connected(server.settings, inFolder('data/Library', files));
  const other = await connected(server.settings);
  for (const application of [one, other, one]) await sync(application);

  await other.page.evaluate(() => window.kq.sync.disconnect());
  // `other` is disconnected and still holds `first` while the server gets `rewritten`. When it
  // connects again, the older text must be neither uploaded nor reported as a conflict.
  writeFileSync(join(one.sandbox.library, CARD), BOOK[CARD].replace('first', 'rewritten'));
  await sync(one);
  await other.page.evaluate((settings) => window.kq.sync.configure(settings), server.settings);
  expect(await sync(other)).toMatchObject({ downloaded: 1, uploaded: 0, conflicts: [] });
  expect([one, other].map((application) => read(application, CARD))).toEqual(Array(2).fill(read(one, CARD)));
  expect(read(other, CARD)).toContain('rewritten');

  // One computer renames the source that the other one reads.
  await openCard(other, 'paper.md');
  const { page } = other;
  const text = page.getByText('What the paper says');
  await text.waitFor();
  const place = (name: string) => join(one.sandbox.library, 'Book', name);
  renameSync(place('sources/paper.md'), place('sources/essay.md'));
  writeFileSync(place('.set.json'), setFile('essay.md'));
  // It also deletes the card in which words are being typed.
  rmSync(place('cards/one.md'));
  writeFileSync(place('maps/m.map.json'), JSON.stringify({ id: 'm', title: 'M', root: { node: 'r', card: 'top' } }));
  await sync(one);
  await noteOf(page).click();
  // The 58 characters take about 1.7 seconds at 30 ms each, and the sync that brings the deletion
  // starts without waiting for them. The card must survive with its words, and so must its node on
  // the map.
  const typing = page.keyboard.type('All of these words were typed while the card was deleted. ', { delay: 30 });
  await sync(other);
  await typing;
  await eventually(() =>
    expect(read(other, CARD)).toContain('All of these words were typed while the card was deleted'),
  );
  await page.locator('#map-node-n').waitFor();
  await text.waitFor();
  for (const application of [other, one]) await sync(application);
  expect(read(one, CARD)).toContain('were typed while the card was deleted');
  expect(read(one, 'Book/maps/m.map.json')).toContain('"one"');
  expect(existsSync(join(other.sandbox.library, 'Book/sources/paper.md'))).toBe(false);
});

it('keeps a reader on its own canvas when another of the same name arrives', async (context) => {
  await using server = await startDav(context);
  // Each computer starts with its own copy of the book and neither has synced, so the two canvases
  // have no earlier synced version in common.
  const both = [1, 2].map(() => connected(server.settings, inFolder('data/Library', BOOK)));
  const [one, other] = [await both[0]!, await both[1]!];
  for (const application of [one, other]) await openCard(application);
  await draw(one, 150);
  await draw(other, 250);
  const drawnByOne = read(one, 'Book/sources/sketch.inkcanvas');
  expect((await sync(one)).conflicts).toEqual([]);
  expect((await sync(other)).conflicts).toContainEqual(expect.stringContaining('“sketch 2.inkcanvas”'));

  // The open canvas has to follow its new name: the strokes at 250 and 350 both belong in `sketch
  // 2.inkcanvas`, while `sketch.inkcanvas` stays exactly as `one` drew it.
  await draw(other, 350);
  await eventually(async () => expect(await strokesOf(other)).toBe(2));
  await eventually(() => expect(read(other, 'Book/sources/sketch 2.inkcanvas').match(/"pts"/g)).toHaveLength(2));
  expect(read(other, 'Book/sources/sketch.inkcanvas')).toBe(drawnByOne);
});

it('finishes an upload that was killed, and deletes nothing for an emptied server or a disk that is away', async (context) => {
  await using server = await startDav(context);
  const sandbox = createSandbox();
  const notes = Object.fromEntries(Array.from({ length: 200 }, (_, n) => [`Book/sources/${n}.md`, `Note ${n}`]));
  const files = { ...BOOK, ...notes };
  const library = sandbox.path('disk');
  const halfway = Promise.withResolvers<void>();
  let uploads = 0;
  const slow = await proxy(server, ({ method }) => {
    // Only uploads are counted, and the 100th hangs for good. Later ones pass because the count is
    // then beyond 100, which lets the restarted application finish through the same proxy.
    if (method !== 'PUT' || ++uploads !== 100) return;
    halfway.resolve();
    return new Promise(() => {});
  });
  const config = { 'data/config.json': JSON.stringify({ vaultPath: library }) };
  const killed = await connected(slow, { ...inFolder('disk', files), ...config }, sandbox);
  // Not awaited, because this run cannot finish; the `catch` takes the rejection that the kill
  // causes.
  sync(killed).catch(() => {});
  await halfway.promise;
  await killed.kill();
  const missingOnServer = () => Object.keys(files).filter((path) => !existsSync(join(server.folder, path)));
  expect(missingOnServer()).not.toEqual([]);

  const application = await killed.restart();
  expect(await sync(application)).toMatchObject({ ok: true, conflicts: [], deleted: 0 });
  expect(missingOnServer()).toEqual([]);
  expect(readFileSync(join(sandbox.data, 'sync-password.bin'), 'utf8')).not.toContain('pass');

  rmSync(server.folder, { recursive: true });
  // To the application this looks as if all 205 files had been deleted elsewhere. The run must
  // stop rather than delete them here, and `restore` then uploads them again.
  await expect(sync(application)).rejects.toThrow('that’s too many, so it stopped');
  expect(await sync(application, 'restore')).toMatchObject({ ok: true, deleted: 0 });
  expect(missingOnServer()).toEqual([]);

  await application.quit();
  // First the library folder is gone, then an empty one stands in its place, as an unmounted disk
  // may leave it. Both must stop the sync, each with its own message, and leave the server's files
  // alone.
  renameSync(library, sandbox.path('unplugged'));
  const without = await application.restart();
  await expect(sync(without)).rejects.toThrow('Is its disk connected?');
  await without.quit();
  mkdirSync(library);
  await expect(sync(await without.restart())).rejects.toThrow('files on the cloud drive — that’s too many');
  expect(missingOnServer()).toEqual([]);
});
