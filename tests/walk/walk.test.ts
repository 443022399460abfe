/*
 * Takes one book from import to excerpt, card, undo, restart and deletion in the real application,
 * once in Chinese and once in English. Both books are printed before the tests begin, and each
 * test then gets a sandbox and application of its own. The steps build on one another: the mark
 * and the card made by the first are what the later ones drag, restore, scroll to and delete.
 * Buttons are found by their labels in the language under test, so each language brings its own
 * words.
 */
import type { Locator, Page } from 'playwright-core';
import { beforeAll, it } from 'vitest';
import { createSandbox, startApplication, step } from '../harness/index.ts';
import { print } from './printed.ts';

/**
 * The sentence stands in the middle of the second page with words on both sides, so a selection
 * has to begin and end inside the text. `undo` and `redo` match only the beginning of a label,
 * whatever follows it.
 */
const languages = {
  zh: {
    newSet: '新建空集合',
    name: '读书',
    importFile: '导入原文',
    color: '黄',
    newCard: '卡片',
    topic: '为什么要记',
    undo: /^撤销/,
    redo: /^重做/,
    pages: ['清晨的雾还没有散。', '渡口有人等船。读过的句子要能找得回来。老人点了点头。', '船慢慢靠了岸。'],
    sentence: '读过的句子要能找得回来。',
  },
  en: {
    newSet: 'New empty collection',
    name: 'Reading',
    importFile: 'Import sources',
    color: 'Yellow',
    newCard: 'Card',
    topic: 'Why take notes',
    undo: /^Undo/,
    redo: /^Redo/,
    pages: [
      'The fog had not lifted.',
      'Someone waited. What was read must be found again. He nodded.',
      'A boat came in.',
    ],
    sentence: 'What was read must be found again.',
  },
};
type Language = keyof typeof languages;

/** Also on a busy machine. */
const patient = { timeout: 30_000 };

/**
 * Filled before either test starts. The tests only read it, which lets them run at the same time.
 */
let books: Record<Language, Buffer>;
beforeAll(async () => {
  const [zh, en] = await print([languages.zh.pages, languages.en.pages]);
  books = { zh: zh!, en: en! };
});

/** Where in the window a sentence of the PDF begins and ends. */
async function endsOf(page: Page, sentence: string) {
  // The sentence may be spread over several spans, so their texts are joined for the search, while
  // `letters` keeps the text node and offset of each character. A position in the joined text is
  // then a position in `letters`, as long as a character takes one code unit, as in both books. A
  // span without text adds no letters, so its missing child is never used.
  const ends = await page.waitForFunction((wanted) => {
    const runs = [...document.querySelectorAll('.pdf-text span')];
    const letters = runs.flatMap((run) => Array.from(run.textContent, (_, at) => ({ text: run.firstChild!, at })));
    const start = runs
      .map((run) => run.textContent)
      .join('')
      .indexOf(wanted);
    // Null makes `waitForFunction` try again, so this also waits for the text of the page to be
    // drawn.
    if (start < 0) return null;
    // A match at 20 of a sentence of 12 letters has its ends at letters 20 and 31.
    return [letters[start]!, letters[start + wanted.length - 1]!].map(({ text, at }) => {
      const range = document.createRange();
      range.setStart(text, at);
      range.setEnd(text, at + 1);
      const { left, right, top, height } = range.getBoundingClientRect();
      // One pixel inside each letter, so that the pointer lands on the letter and not on its edge.
      return { left: left + 1, right: right - 1, middle: top + height / 2 };
    });
  }, sentence);
  const [first, last] = (await ends.jsonValue())!;
  return { start: [first!.left, first!.middle], end: [last!.right, last!.middle] } as const;
}

/** Whether any of it shows in the window and in what scrolls it. */
const inSight = (element: Locator) =>
  element.evaluate(
    (target) =>
      new Promise<boolean>((resolve) => {
        // An observer reports once soon after it starts, also when nothing shows, so the promise
        // settles either way.
        new IntersectionObserver(([seen]) => resolve(seen!.isIntersecting)).observe(target);
      }),
  );

async function dragOnto(page: Page, dragged: Locator, target: Locator) {
  await dragged.hover();
  await page.mouse.down();
  const { x, y, width, height } = (await target.boundingBox())!;
  // Moves in steps, so that the page sees the pointer travel while the button is down. The target
  // must already be in the window, because `boundingBox` does not scroll to it.
  await page.mouse.move(x + width / 2, y + height / 2, { steps: 5 });
  await page.mouse.up();
}

it.concurrent.for<Language>(['zh', 'en'])(
  'reads, excerpts and arranges in %s, and finds everything again',
  { timeout: 120_000 },
  async (language, { expect }) => {
    const { pages, sentence, topic, ...words } = languages[language];
    const sandbox = createSandbox();
    const files = { 'home/book.pdf': books[language] };
    const app = await startApplication({ language, sandbox, files, answers: [[sandbox.path('home/book.pdf')]] });
    // The restart puts a new page here. The helpers below read the variable at each call, so they
    // follow it.
    let { page } = app;
    await page.emulateMedia({ reducedMotion: 'reduce' });
    const button = (name: string | RegExp) => page.getByRole('button', { name }).first();
    const card = (text: string) => page.getByRole('treeitem').filter({ hasText: text });
    const level = (text: string) => card(text).getAttribute('aria-level');
    const mark = () => page.locator('.pdf-mark');

    await step('excerpts a sentence', async () => {
      await button(words.newSet).click();
      await page.keyboard.type(words.name);
      await page.keyboard.press('Enter');
      await button(words.importFile).click();
      // Has to come before `endsOf`, whose coordinates hold only until the next scroll.
      await page.locator('.pdf-page[data-page="2"] .pdf-text span').first().scrollIntoViewIfNeeded();
      const { start, end } = await endsOf(page, sentence);
      await page.mouse.move(...start);
      await page.mouse.down();
      await page.mouse.move(...end);
      await page.mouse.up();
      await button(words.color).click();
      await mark().waitFor();
      await card(sentence).waitFor();
    });

    await step('arranges cards', async () => {
      // Exact, because a plain name would also match longer labels that contain it.
      await page.getByRole('button', { name: words.newCard, exact: true }).click();
      await page.getByRole('tree').getByRole('textbox').waitFor();
      await page.keyboard.type(topic);
      await page.keyboard.press('Enter');
      await card(topic).waitFor();
      expect([await level(topic), await level(sentence)]).toEqual(['2', '2']);
      await dragOnto(page, card(sentence), card(topic));
      await expect.poll(() => level(sentence), patient).toBe('3');
      await button(words.undo).click();
      await expect.poll(() => level(sentence), patient).toBe('2');
      await button(words.redo).click();
      await expect.poll(() => level(sentence), patient).toBe('3');
    });

    // Kept from before the window closes, to show after the restart that the passage is back at
    // the same place.
    const place = await mark().boundingBox();
    await step('closes the window', async () => {
      // The window may be gone before the keys are up.
      await page.keyboard.press('Control+w').catch(() => {});
      expect(await app.ended()).toBe(0);
    });

    await step('restarts', async () => {
      ({ page } = await app.restart());
      await page.emulateMedia({ reducedMotion: 'reduce' });
      await page.getByRole('heading', { name: words.name, exact: true }).waitFor();
      await expect.poll(() => mark().boundingBox(), patient).toEqual(place);
      expect([await level(topic), await level(sentence)]).toEqual(['2', '3']);
    });

    await step('goes to the passage', async () => {
      await page.locator('.pdf-page[data-page="3"] .pdf-text span').first().scrollIntoViewIfNeeded();
      // Without this check, the mark might have been in sight all along and the click on the card
      // would prove nothing.
      expect(await inSight(mark())).toBe(false);
      await card(sentence).click();
      await expect.poll(() => inSight(mark()), patient).toBe(true);
    });

    await step('goes to the card', async () => {
      await card(topic).click();
      // The pointer still rests where it clicked the topic, so the wheel turns there. The other
      // card leaves the document once it is far enough away, and its return shows that the view
      // has moved back.
      await page.mouse.wheel(4000, 0);
      await card(sentence).waitFor({ state: 'detached' });
      // The text of the page lies over it.
      await mark().click({ force: true });
      await card(sentence).waitFor();
      expect(await card(sentence).getAttribute('aria-selected')).toBe('true');
    });

    await step('deletes the card and undoes that', async () => {
      await card(sentence).click();
      await page.keyboard.press('Delete');
      // The mark goes and returns with its card, and the card comes back at level 3, still under
      // the topic.
      await mark().waitFor({ state: 'detached' });
      await page.keyboard.press('Control+z');
      await mark().waitFor();
      expect(await level(sentence)).toBe('3');
    });
  },
);
