/*
 * Runs the application on libraries big enough that the user can act while they still load. Each
 * test builds its files as a record from paths below `data/Library/` to texts, and hands them to
 * `startApplication`. What is checked is what loading or a long list could disturb: a click made
 * early, the focus after a deletion, and the place of a tile on the screen.
 */
import { readFileSync } from 'node:fs';
import { cardKey, mapKey } from '@lumivane/core/formats';
import { addChildNode, createCard, MemoryFS, Vault } from '@lumivane/core/library';
import { expect, it } from 'vitest';
import { startApplication } from '../harness/index.ts';

const CARDS = 60;

/** The files of a library with these sets, each with a map of many cards. */
async function libraryFiles(...sets: string[]): Promise<Record<string, string>> {
  // The vault writes into this file system, so once every edit is awaited, `fs.files` holds the
  // whole library as it would lie on a disk.
  const fs = new MemoryFS();
  const vault = new Vault(fs);
  for (const set of sets) {
    await vault.createSet(set);
    // A new set already has a map. All cards become direct children of its root, which gives an
    // outline of 60 cards and the root, 61 lines.
    const [map] = vault.mapsOf(set);
    await vault.edit('Fill', (overlay) => {
      for (let at = 0; at < CARDS; at++) {
        const card = createCard(overlay, { set, kind: 'topic', title: `Card ${at}` });
        addChildNode(overlay, mapKey(map!), map!.root.node, cardKey(card));
      }
    });
  }
  return Object.fromEntries([...fs.files].map(([path, text]) => [`data/Library/${path}`, text as string]));
}

/**
 * The old order names this group by its id, `g:1`; after the conversion it goes by its name, so
 * `kids` reads `{ Arts: ['Music'] }`.
 */
const groups = [{ id: '1', name: 'Arts', items: ['Music'], created: '' }];

it('shows the shelf before any card is read, and opens what is clicked then with all its cards', async () => {
  const { page, sandbox } = await startApplication({
    files: {
      ...(await libraryFiles('Optics', 'Music')),
      'data/Library/Music/cards/broken.md': 'no card',
      // Of the older form, which is converted once all is read.
      'data/Library/.library.json': JSON.stringify({ order: ['g:1', 'Optics'], kids: {}, groups }),
    },
  });
  const lib = () => JSON.parse(readFileSync(sandbox.path('data/Library/.library.json'), 'utf8'));
  // The conversion has to be on disk before the reload, which is then a start from the newer form.
  await expect.poll(() => lib().kids).toEqual({ Arts: ['Music'] });

  // An init script takes effect from the next navigation on, so it watches the reload below from
  // its very beginning.
  await page.addInitScript(() => {
    const seen: string[] = [];
    Object.assign(window, { seen });
    // Observes the document itself, as there are no elements yet. It disconnects at the first
    // tiles, before it clicks, so the clicks' own changes cannot record or click a second time.
    new MutationObserver((_, observer) => {
      const tiles = [...document.querySelectorAll<HTMLElement>('.shelf[aria-busy] .tile-open')];
      if (tiles.length === 0) return;
      observer.disconnect();
      seen.push(
        ...tiles.map((tile) => tile.dataset.key ?? ''),
        `${document.querySelectorAll('.unreadable-files').length}`,
      );
      // Both are clicked while the shelf is still busy, Optics last, and it is Optics that has to
      // be open in the end.
      for (const set of ['Arts', 'Optics']) tiles.find((tile) => tile.dataset.key === set)?.click();
    }).observe(document, { childList: true, subtree: true });
  });
  await page.reload();
  await page.locator('.tb-place h1', { hasText: 'Optics' }).waitFor();
  // The closing `0` counts the notices of unreadable files: `broken.md` has not been noticed yet
  // when the tiles appear.
  expect(await page.evaluate(() => (window as unknown as { seen: string[] }).seen)).toEqual(['Arts', 'Optics', '0']);
  await page.locator('.view-switch button').last().click();
  await expect.poll(() => page.locator('.outline-line').count()).toBe(CARDS + 1);
});

it('goes on with the next source when one of thousands is deleted', async () => {
  // The names run from `1000.md` to `3999.md`. With equal lengths none is part of another, so the
  // text `1500.md` finds a single row; counted from 0, `500.md` would also match `1500.md`.
  const names = Array.from({ length: 3000 }, (_, at) => `${at + 1000}.md`);
  const { page } = await startApplication({
    language: 'en',
    files: {
      'data/Library/Notes/.set.json': JSON.stringify({ name: 'Notes', created: '2014-05-01T08:00:00.000Z' }),
      ...Object.fromEntries(names.map((name) => [`data/Library/Notes/sources/${name}`, name])),
    },
  });
  await page.locator('.tile-open', { hasText: 'Notes' }).click();
  const source = (name: string) => page.locator('.source-open', { hasText: name });
  await source('1500.md').click();
  await page.keyboard.press('Delete');
  await page.keyboard.press('Enter');
  await source('1500.md').waitFor({ state: 'detached' });
  await expect.poll(() => source('1501.md').evaluate((row) => row === document.activeElement)).toBe(true);
});

it('keeps a collection under the pointer while the tiles of a long shelf fill', async () => {
  const meta = (at: number) => JSON.stringify({ name: `Set ${at}`, created: '2014-05-01T08:00:00.000Z' });
  const sets = Array.from({ length: 400 }, (_, at) => [`data/Library/Set ${at}/.set.json`, meta(at)]);
  const { page } = await startApplication({ language: 'en', files: Object.fromEntries(sets) });
  const tile = page.locator('main [data-drop-set="Set 250"]');
  // Distance between the middles of tile and window, whichever way it moved: top 340 and height
  // 100 in a window of 800 give |390 - 400| = 10.
  const fromMiddle = () =>
    tile.evaluate((element) => {
      const { top, height } = element.getBoundingClientRect();
      return Math.abs(top + height / 2 - innerHeight / 2);
    });
  await tile.evaluate((element) => element.scrollIntoView({ block: 'center' }));
  await tile.locator('img').waitFor();
  // Gives the tiles above time to fill too, since their growth is what could push this one away.
  await page.waitForTimeout(500);
  expect(await fromMiddle()).toBeLessThan(60);
});
