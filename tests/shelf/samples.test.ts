/*
 * Builds the sample archives once and takes its expected values from them, so the tests compare
 * the application with the samples' own contents and not with copied texts. The browser tests
 * first let the application create the collections by its button, then follow cards to their
 * sentences, answer a practice question and run a notebook again. The last test needs no page: it
 * runs the notebook's source text in Python and compares what is printed with the text and drawing
 * kept beside it. Since sampleIn reads the shared files, it can be called only after beforeAll has
 * filled them.
 */
import { execFileSync } from 'node:child_process';
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { type Card, parseCard } from '@lumivane/core/formats';
import type { PracticeItem } from '@lumivane/core/practice';
import { strFromU8, unzipSync } from 'fflate';
import type { Page } from 'playwright-core';
import { beforeAll, expect, it } from 'vitest';
import { buildSamples } from '../../scripts/samples/build.ts';
import { soon } from '../documents/steps.ts';
import { needPeer, openPage } from '../harness/index.ts';
import { renewedApplication } from '../harness/vitest/shared.ts';

let files: Map<string, Uint8Array | string>;
beforeAll(async () => {
  files = await buildSamples();
});

interface Sample {
  name: string;
  sources: string[];
  cards: Card[];
  practice: PracticeItem[];
}

/**
 * Unpacks one archive in memory. A path that the archive lacks makes text throw, so a sample
 * without its settings or practice file fails at once instead of giving empty values.
 */
function sampleIn(key: string, lang: string): Sample {
  const entries = Object.entries(unzipSync(files.get(`${key}/${lang}.zip`) as Uint8Array));
  const text = (path: string) => strFromU8(entries.find(([name]) => name === path)![1]);
  const { name, sourceOrder: sources } = JSON.parse(text('.set.json'));
  // When parseCard gives nothing for a file, the empty list lets flatMap drop it, and the tests
  // then pass over that file.
  const cards = entries.flatMap(([path]) => (path.startsWith('cards/') ? (parseCard(text(path), name) ?? []) : []));
  return { name, sources, cards, practice: JSON.parse(text('practice/items/sample.json')) };
}

const createButton = { zh: '创建示例集合', en: 'Add sample collections' };

async function create(page: Page, lang: 'zh' | 'en'): Promise<void> {
  page.setDefaultTimeout(30_000);
  await page.getByRole('button', { name: createButton[lang] }).click();
  // The index counts from zero, so this waits for the fourth tile, as many as the collections the
  // first test walks through.
  await page.locator('.tile').nth(3).waitFor();
}

/** Where the words are shown to which a card has just led. */
const flashed = (page: Page) =>
  page.evaluate(() => {
    // Text is flashed through a CSS highlight, which leaves no element to look for; a PDF has a
    // marked element instead. The highlight goes first, and an absent one leaves range undefined.
    const [range] = [...(CSS.highlights.get('kq-flash') ?? [])] as Range[];
    const shown = range ?? document.querySelector('.pdf-mark.flash');
    // The defaults make a missing flash fail the test for top > 0, so it gives the empty string,
    // just like a flash outside the window.
    const { top = -1, bottom = 0 } = shown?.getBoundingClientRect() ?? {};
    // The whole flash has to be in view: in a window 1000 high, one from 120 to 140 counts, but
    // one from 990 to 1010 doesn't.
    return top > 0 && bottom < innerHeight ? (range ? String(range) : 'marked') : '';
  });

it.each([
  ['zh', 'zh-CN'],
  ['en', 'en-GB'],
] as const)(
  'adds collections in %s whose cards lead to their sentences',
  async (lang, locale) => {
    const page = await openPage('application', { locale, viewport: { width: 1500, height: 1000 } });
    await create(page, lang);
    for (const key of ['tea', 'bridges', 'music', 'sky']) {
      const { name, cards, sources } = sampleIn(key, lang);
      await page.locator('.tile-open', { hasText: name }).click();
      await expect.poll(() => page.locator('.source-open').count()).toBe(sources.length);
      for (const { id, excerpt, anchor } of cards) {
        if (!excerpt) continue;
        // The event is sent straight to the card, because a card on the map may lie outside the
        // view or under another one, where a real click would not get through.
        await page.locator(`#map-node-n-${id} .map-card`).dispatchEvent('click');
        await soon(() => flashed(page)).toBe(anchor?.type === 'pdf' ? 'marked' : excerpt);
      }
      await page.locator('.tb-back').click();
    }
  },
  300_000,
);

const renewed = renewedApplication(({ env }) => ({ env, language: 'en' }));

it('has questions that can be answered and a notebook that draws what it says', async (test) => {
  needPeer(test, 'python3');
  const { page, sandbox } = await renewed({ files: {} });
  await create(page, 'en');

  const tea = sampleIn('tea', 'en');
  await page.locator('.tile-open', { hasText: tea.name }).click();
  await page.locator('.practice-entry', { hasText: 'Ranked' }).click();
  await page.locator('.match').waitFor();
  await page.keyboard.press('Enter');
  const prompt = await page.locator('.match-prompt').innerText();
  const question = tea.practice.find((item) => item.prompt === prompt)!;
  // Answers count from zero but keys from one. A true judgement is the first choice, key 1, and a
  // false one key 2; otherwise an answer of 2 means key 3.
  const right = question.type === 'judge' ? (question.answer ? 0 : 1) : Number(question.answer);
  await page.keyboard.press(String(right + 1));
  await page.keyboard.press('Enter');
  await page.locator('.match-verdict', { hasText: 'Correct' }).waitFor();
  await page.keyboard.press('Escape');
  await page.locator('.tb-back').click();

  const { name } = sampleIn('sky', 'en');
  await page.locator('.tile-open', { hasText: name }).click();
  await page.locator('.source-open', { hasText: 'Moon calendar' }).click();
  const notebook = join(sandbox.library, name, 'sources/Moon calendar.ipynb');
  const read = () => JSON.parse(readFileSync(notebook, 'utf8'));
  // Flattens the outputs of all cells to trimmed strings, preferring a picture to its text form. A
  // field may be one string or a list of lines, and both end up joined.
  const outputs = () =>
    read().cells.flatMap(
      ({ outputs = [] }: { outputs?: { text?: string[]; data?: Record<string, string | string[]> }[] }) =>
        outputs.map(({ text, data }) => [data?.['image/svg+xml'] ?? text].flat().join('').trim()),
    );
  const before = outputs();
  expect(before).toHaveLength(3);
  await page.getByRole('button', { name: 'Edit and run' }).click();
  await page.getByRole('button', { name: 'Run all' }).click();
  // Only a run tells where the picture lay in memory.
  await soon(() => JSON.stringify(read())).toContain('<__main__.Picture');
  await soon(outputs).toEqual(before);
}, 180_000);

it('shows in each language what the code of its notebook prints and draws', (test) => {
  needPeer(test, 'python3');
  const samples = new URL('../../samples/', import.meta.url);
  for (const lang of readdirSync(new URL('texts/', samples))) {
    const text = readFileSync(new URL(`texts/${lang}/sky/moon.md`, samples), 'utf8').replaceAll('\r\n', '\n');
    // Finds the fenced blocks marked python or output, with their optional names. Line ends were
    // made uniform before, as the pattern counts on plain newlines.
    const pieces = [...text.matchAll(/^```(python|output) ?([\w-]*)\n([\s\S]*?)\n```$/gm)];
    const of = (kind: string) => pieces.flatMap(([, found, , code]) => (found === kind ? code! : []));
    const drawing = pieces.find(([, , name]) => name)![2];
    const picture = readFileSync(new URL(`drawings/${drawing}.svg`, samples), 'utf8').trim();
    // The added line prints the picture last, which is why the drawing also stands last in the
    // expected text.
    const program = [...of('python'), 'print(calendar(year, month).svg)'].join('\n');
    const printed = execFileSync('python3', ['-c', program], {
      encoding: 'utf8',
      env: { ...process.env, PYTHONUTF8: '1' },
    });
    expect(printed.replaceAll('\r\n', '\n').trim(), lang).toBe([...of('output'), picture].join('\n'));
  }
});
