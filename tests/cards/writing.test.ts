import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, it, vi } from 'vitest';
import { type Files, startApplication } from '../harness/index.ts';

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
  const application = await startApplication({ files: oneCardSet() });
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

it('comes back to the sources that were read side by side', async () => {
  const { page } = await startApplication({ files: oneCardSet() });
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
