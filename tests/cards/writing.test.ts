import { execFileSync } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, it, vi } from 'vitest';
import { createSandbox, type Files, startApplication } from '../harness/index.ts';
import { renewedApplication } from '../harness/vitest/shared.ts';

const created = '2026-01-02T03:04:05.000Z';

/** A set with one card below the top of its map. */
function oneCardSet(): Files {
  const files: Record<string, string> = {
    '.set.json': JSON.stringify({ name: 'Book', created, opened: created }),
    'cards/top.md': `---\nid: top\nkind: topic\ntitle: Book\ncreated: ${created}\n---\n`,
    'cards/one.md': `---\nid: one\nkind: topic\ntitle: One\ncreated: ${created}\n---\n\nmiddle`,
    'maps/m.map.json': JSON.stringify({
      id: 'm',
      title: 'Overview',
      root: { node: 'r', card: 'top', children: [{ node: 'n', card: 'one', children: [] }] },
    }),
    'sources/a.md': '# A',
    'sources/b.md': '# B',
  };
  return Object.fromEntries(Object.entries(files).map(([name, text]) => [`data/Library/Book/${name}`, text]));
}

const renewed = renewedApplication();

const noteOf = (page: Page) => page.locator('.insp-note .cm-content');

async function openCard(page: Page): Promise<void> {
  page.setDefaultTimeout(20_000);
  await page.evaluate(() => {
    const place = { screen: 'set', set: 'Book', source: 'sources/a.md', map: 'Book/m', view: 'split' };
    localStorage.setItem('kq:last-screen', JSON.stringify(place));
  });
  await page.reload();
  await page.locator('#map-node-n').click();
  await page.getByRole('button', { name: /检查器|Inspector/ }).click();
  await noteOf(page).click();
}

it('keeps what two windows write into a card, to the last letter before one closes', async () => {
  const application = await renewed({ files: oneCardSet() });
  const first = application.page;
  await openCard(first);
  const second = await application.newWindow();
  await openCard(second);
  const note = () =>
    readFileSync(join(application.sandbox.library, 'Book/cards/one.md'), 'utf8').split('\n\n').at(-1)?.trim();

  await first.keyboard.press('Control+Home');
  await second.keyboard.press('Control+End');
  await Promise.all([first.keyboard.type('before ', { delay: 60 }), second.keyboard.type(' and after', { delay: 60 })]);
  const both = 'before middle and after';
  await vi.waitFor(() => expect(note()).toBe(both), 10_000);
  await vi.waitFor(async () => expect(await noteOf(first).innerText()).toBe(both), 10_000);
  await vi.waitFor(async () => expect(await noteOf(second).innerText()).toBe(both), 10_000);

  await second.keyboard.type('!');
  await second.evaluate(() => void window.kq.closeWindow());
  await application.windows(1);
  expect(note()).toBe(`${both}!`);
});

it('keeps what is typed in a card, and its picture, while another window moves it to another set and back', async () => {
  const picture = (width: number) => `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="9"/>`;
  const own = `---\nid: one\ntitle: One\nsource: sources/a.md\ncreated: ${created}\n---\n\n![](../assets/p.svg)\n\nnote`;
  const application = await renewed({
    files: {
      ...oneCardSet(),
      'data/Library/Book/cards/one.md': own,
      'data/Library/Book/assets/p.svg': picture(30),
      'data/Library/Other/.set.json': JSON.stringify({ name: 'Other', created, opened: created }),
      'data/Library/Other/assets/p.svg': picture(50),
    },
  });
  const { page, sandbox } = application;
  await openCard(page);
  await page.keyboard.press('Control+End');
  const second = await application.newWindow();
  const noteIn = (set: string) => () => {
    const file = join(sandbox.library, set, 'cards/one.md');
    return existsSync(file) ? readFileSync(file, 'utf8').split('\n\n').at(-1)?.trim() : undefined;
  };
  const typeDuring = (text: string, act: () => Promise<unknown>) =>
    Promise.all([page.keyboard.type(text, { delay: 60 }), act()]);
  await typeDuring(' that is typed while its source leaves the set', async () => {
    await second.locator('.source-row', { hasText: 'a' }).first().click({ button: 'right' });
    await second.getByText('移到别的集合…').click();
    await second.getByRole('dialog').getByText('Other').click();
  });
  const moved = 'note that is typed while its source leaves the set';
  await expect.poll(noteIn('Other'), { timeout: 10_000 }).toBe(moved);
  // It has another name there, where another picture has its own.
  await page.locator('#map-node-n img[data-src="../assets/p-2.svg"]').waitFor();
  const shown = noteOf(page).locator('.cm-img');
  await expect.poll(() => shown.evaluate((image: HTMLImageElement) => image.naturalWidth)).toBe(30);
  await page.locator('#map-node-n').getByText(moved).dblclick();
  await page.locator('#map-node-n .cm-content').waitFor();
  await page.keyboard.press('Control+End');
  await typeDuring(' and comes back again', () => second.keyboard.press('Control+z'));
  await expect.poll(noteIn('Book'), { timeout: 10_000 }).toBe(`${moved} and comes back again`);
});

it('saves a title that is being typed on the map when its window closes, and leaves all else in the file', async () => {
  const own = `---\n# mine\ntitle: "One" # short\n\nid: one\ncreated: ${created}\n---\nmiddle`.replaceAll('\n', '\r\n');
  const application = await renewed({ files: { ...oneCardSet(), 'data/Library/Book/cards/one.md': own } });
  const { page } = application;
  await openCard(page);
  await page.locator('#map-node-n .card-title').click();
  await page.keyboard.press('F2');
  await page.locator('.title-edit').fill('Typed');
  await page.evaluate(() => void window.kq.closeWindow());
  await application.ended();
  const saved = readFileSync(join(application.sandbox.library, 'Book/cards/one.md'), 'utf8');
  expect(saved.replace(/updated: .*\r\n/, '')).toBe(own.replace('One', 'Typed'));
});

it.runIf(process.platform === 'linux')(
  'keeps words that the disk refuses, says so, and asks before closing',
  async () => {
    const application = await startApplication({ files: oneCardSet(), language: 'en' });
    const { page } = application;
    const limitFiles = (size: string) =>
      execFileSync('prlimit', [`--pid=${application.process.pid}`, `--fsize=${size}:`]);
    await openCard(page);
    limitFiles('10');

    await page.keyboard.type(' and more');
    await page.evaluate(() => void window.kq.closeWindow());
    await page.getByRole('dialog').getByText('the unsaved text is lost').waitFor();
    await page.keyboard.press('Enter');
    await page.locator('#map-node-n .card-title').click();
    await page.keyboard.press('F2');
    await page.locator('.title-edit').fill('Typed');
    await page.keyboard.press('Enter');
    await page.locator('.title-edit').waitFor({ state: 'detached' });
    expect(await page.locator('.unsaved-notice').innerText()).toContain('can’t take a file of that size');
    await page.keyboard.press('Delete');
    await page.locator('.toast').getByText('can’t take a file of that size').waitFor();

    limitFiles('unlimited');
    await page.locator('.unsaved-notice').waitFor({ state: 'detached' });
    const saved = readFileSync(join(application.sandbox.library, 'Book/cards/one.md'), 'utf8');
    expect(saved).toMatch(/title: Typed.*middle and more/s);
  },
);

it.runIf(process.platform === 'linux')('leaves no library over words that are not saved in it', async () => {
  const sandbox = createSandbox();
  const files = { ...oneCardSet(), 'home/other/note.txt': '' };
  const application = await startApplication({
    sandbox,
    files,
    language: 'en',
    answers: [[sandbox.path('home/other')]],
  });
  const limitFiles = (size: string) =>
    execFileSync('prlimit', [`--pid=${application.process.pid}`, `--fsize=${size}:`]);
  const chooseLibrary = async (page: Page) => {
    await page.getByRole('button', { name: 'Settings' }).click();
    await page.getByRole('dialog').getByRole('button', { name: 'Library', exact: true }).click();
    await page.getByRole('button', { name: 'Choose another library folder' }).click();
  };
  const { page } = application;
  const second = await application.newWindow();
  await openCard(page);
  limitFiles('1000');
  await page.keyboard.insertText(' and more'.repeat(200));

  await chooseLibrary(page);
  await page.locator('.toast').getByText('Get it saved first').waitFor();
  await chooseLibrary(second);
  await page.getByText('the unsaved text is lost').waitFor();
  limitFiles('unlimited');
  await page.locator('.first-start').waitFor();
  expect(readFileSync(join(sandbox.library, 'Book/cards/one.md'), 'utf8')).toContain('and more');
});

it('names damaged files, and lets none of them cost more than itself', async () => {
  const chain = (depth: number) => `${'{"node":"n","card":"top","children":['.repeat(depth)}${']}'.repeat(depth)}`;
  const { page } = await startApplication({
    language: 'en',
    files: {
      ...oneCardSet(),
      'data/Library/Book/cards/one.md': '---\nid: one\nparts: [\n---\n',
      'data/Library/Book/cards/top.md': `---\nid: top\ntitle: Book\n---\n\n${'Long **note** of $x$.\n\n'.repeat(250_000)}`,
      'data/Library/Deep/.set.json': '{"name":"Deep"}',
      'data/Library/Deep/maps/m.map.json': `{"id":"m","root":${chain(4000)}}`,
      'data/Library/Cut/.set.json': '{"name":"C',
    },
  });
  const named = page.locator('.unreadable-files button');
  await named.first().waitFor();
  expect(await named.allInnerTexts()).toEqual(['Book/cards/one.md', 'Cut/.set.json', 'Deep/maps/m.map.json']);
  await page.locator('main').getByText('Book', { exact: true }).click();
  await page.locator('#map-node-r').waitFor({ timeout: 8000 });
  await page.locator('#map-node-n').getByText('can’t be read: Book/cards/one.md').waitFor({ state: 'attached' });
});

it('comes back to the sources that were read side by side', async () => {
  const { page } = await renewed({ files: oneCardSet() });
  await openCard(page);
  await page.getByRole('button', { name: /^(?:分屏|Split view)$/ }).click();
  await page.getByRole('menuitemcheckbox').first().click();
  const panes = page.locator('.split-pane > header');
  await page.locator('.source-chooser').getByRole('button', { name: 'b.md' }).click();
  await vi.waitFor(async () => expect(await panes.allInnerTexts()).toEqual(['a.md', 'b.md']), 10_000);
  await page.reload();
  await panes.first().waitFor();
  expect(await panes.allInnerTexts()).toEqual(['a.md', 'b.md']);
  expect(await page.locator('.split-pane.on > header').innerText()).toBe('b.md');
});

it('stays loaded when a link in a card leads to the window’s own address', async () => {
  const files = oneCardSet();
  files['data/Library/Book/cards/top.md'] += '\n[query](?role=uihost) [empty]() [file](index.html)';
  const { page } = await renewed({ files });
  await openCard(page);
  await page.evaluate(() => Object.assign(window, { sameLoad: true }));
  for (const name of ['query', 'empty', 'file'])
    await page.locator('.map-card a', { hasText: name }).dispatchEvent('click');
  // Also where no card looks after its links.
  await page.evaluate(() => {
    document.body.insertAdjacentHTML(
      'beforeend',
      '<a href="?a" style="position: fixed; top: 50%; z-index: 999">bare</a>',
    );
  });
  await page.getByText('bare').click();
  expect(await page.evaluate(() => ['sameLoad' in window, location.search])).toEqual([true, '']);
});
