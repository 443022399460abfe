/*
 * Checks what happens when a library is put back to an earlier state or was rewritten in another
 * sync folder, and that the versions which lose can be brought back. Tests change card files
 * directly on disk with `write`, sync with `run`, and answer the application's questions through
 * `openSettings` and `confirm`. `notes` reads the current text of the cards and `copies` the
 * versions set aside in `.conflicts`; together they show which version won and which was kept.
 */
import { cpSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import { type Application, createSandbox, startApplication } from '../harness/index.ts';
import { type DavServer, startDav } from '../harness/webdav.ts';

vi.setConfig({ testTimeout: 180_000 });

const created = '2026-01-02T03:04:05.000Z';
const NAMES = ['Sage', 'Mint', 'Thyme'];
const cardFile = (name: string) => `Herbs/cards/${name.toLowerCase()}.md`;
const textOf = (name: string, note: string) =>
  `---\nid: ${name.toLowerCase()}\nkind: topic\ntitle: ${name}\ncreated: ${created}\n---\n\n${note}\n`;
/**
 * `Sage` becomes the root of the map, with `Mint` and `Thyme` as its children.
 */
const [root, ...children] = NAMES.map((name) => ({ node: name, card: name.toLowerCase(), children: [] }));
const HERBS = {
  'Herbs/.set.json': JSON.stringify({ name: 'Herbs', created, opened: created }),
  'Herbs/maps/m.map.json': JSON.stringify({ id: 'm', title: 'Overview', root: { ...root, children } }),
  ...Object.fromEntries(NAMES.map((name) => [cardFile(name), textOf(name, 'old')])),
};

async function connected({ settings }: DavServer, library = {}) {
  const files = Object.fromEntries(Object.entries(library).map(([path, text]) => [`data/Library/${path}`, `${text}`]));
  const application = await startApplication({ files, language: 'en', sandbox: createSandbox() });
  await application.page.evaluate((given) => window.kq.sync.configure({ ...given, auto: false }), settings);
  return application;
}

/**
 * A run may stop because it needs an answer, so a rejection is swallowed here; the tests judge the
 * outcome by the files and the page.
 */
const run = ({ page }: Application) => page.evaluate(() => window.kq.sync.now().catch(() => {}));
const inLibrary = ({ sandbox }: Application, path: string) => join(sandbox.library, path);
const write = (application: Application, name: string, note: string) =>
  writeFileSync(inLibrary(application, cardFile(name)), textOf(name, note));
const notes = (application: Application) =>
  NAMES.map((name) =>
    readFileSync(inLibrary(application, cardFile(name)), 'utf8')
      .trim()
      .split('\n')
      .at(-1),
  );
/**
 * Names come in directory order, so comparisons of several copies sort them first. A missing
 * folder throws, while an empty one gives an empty list.
 */
const copies = (application: Application) =>
  readdirSync(inLibrary(application, '.conflicts/Herbs/cards')).map(
    (name) =>
      readFileSync(inLibrary(application, `.conflicts/Herbs/cards/${name}`), 'utf8')
        .trim()
        .split('\n')
        .at(-1)!,
  );

/** Gives what puts the library back as it is now. */
function backUp({ sandbox: { library, path } }: Application): () => void {
  const copy = (from: string, to: string) => cpSync(from, to, { recursive: true, preserveTimestamps: true });
  copy(library, path('backup'));
  // The library is removed before copying, since copying over it would leave files that were added
  // after the backup. Modification times are restored too.
  return () => {
    rmSync(library, { recursive: true });
    copy(path('backup'), library);
  };
}

async function openSettings({ page }: Application): Promise<void> {
  await page.getByRole('button', { name: /^Settings/ }).click();
  await page.getByRole('button', { name: 'Sync and backup', exact: true }).click();
}

/** Presses the button, and the one of that name in the question that follows. */
async function confirm({ page }: Application, name: string): Promise<string> {
  await page.getByRole('button', { name }).click();
  const question = page.getByRole('dialog').last();
  const text = await question.innerText();
  await question.getByRole('button', { name }).click();
  return text;
}

it('says what a restored backup would cost, and keeps the later words on all computers', async (context) => {
  await using server = await startDav(context);
  const [one, other] = [await connected(server, HERBS), await connected(server)];
  for (const application of [one, other]) await run(application);
  const putBack = backUp(one);
  write(one, 'Sage', 'a week of words');
  write(other, 'Mint', 'written elsewhere');
  // The third run is what brings the text of `other` to `one`. Only then has `one` held both later
  // notes, and putting the backup back takes both away.
  for (const application of [one, other, one]) await run(application);

  putBack();
  await run(one);
  await openSettings(one);
  const notice = one.page.locator('.sync-guard');
  expect(await notice.innerText()).toMatch(/Sage: .* here, .* on Cloud drive|Mint: .* here/);
  expect(await notice.locator('.btn.p').count()).toBe(0);
  // Keeping the library makes the old text win everywhere, at the cost of two cards: Sage and
  // Mint. Their later words must then be among the copies on both computers, from where they are
  // brought back below.
  expect(await confirm(one, 'Keep what this library has')).toContain('2 cards lose what was written since');
  await one.page.getByText('Last synced').waitFor();
  await run(other);
  for (const application of [one, other]) {
    expect(notes(application)).toEqual(['old', 'old', 'old']);
    expect(copies(application).sort()).toEqual(['a week of words', 'written elsewhere']);
  }

  await confirm(one, 'Keep all other versions');
  await vi.waitFor(() => expect(notes(one)).toEqual(['a week of words', 'written elsewhere', 'old']), 20_000);
  for (const application of [one, other]) await run(application);
  expect(notes(other)).toEqual(notes(one));
});

it('asks before a copy that was rewritten elsewhere joins one’s own library, and settles all copies at once', async (context) => {
  await using server = await startDav(context);
  const one = await connected(server, HERBS);
  await run(one);
  const syncWith = async (folder: string) => {
    await one.page.evaluate((folder) => window.kq.sync.configure({ folder }), folder);
    await run(one);
  };
  await syncWith('colleague');
  for (const name of NAMES) write(one, name, `${name} rewritten`);
  await run(one);
  // Puts the library back straight after backing it up: contents and times are the same, but the
  // files are new ones. The next sync goes to the first folder, which still has the old notes.
  backUp(one)();
  await syncWith(server.settings.folder);
  expect(notes(one)).toEqual(['Sage rewritten', 'Mint rewritten', 'Thyme rewritten']);

  await openSettings(one);
  await one.page.getByText('This library is a copy from elsewhere: 3 of its files differ').first().waitFor();
  await confirm(one, 'Use what Cloud drive has');
  await one.page.getByText('Last synced').waitFor();
  expect(notes(one)).toEqual(['old', 'old', 'old']);
  expect(copies(one).sort()).toEqual(['Mint rewritten', 'Sage rewritten', 'Thyme rewritten']);
  // The set-aside versions leave `.conflicts` without changing the cards, and at least three card
  // files must still be listed by `removed`.
  await confirm(one, 'Keep all present versions');
  await vi.waitFor(() => expect(copies(one)).toEqual([]), 20_000);
  expect(notes(one)).toEqual(['old', 'old', 'old']);
  const removed = await one.page.evaluate(() => window.kq.sync.removed());
  expect(removed.filter(({ path }) => path.includes('/cards/')).length).toBeGreaterThanOrEqual(3);
});
