/*
 * Plays the practice modes in the real window, with a fake model whose replies are queued
 * beforehand, and checks both the page and the logs on disk. Replies are used up in the order they
 * were queued, and requests are looked up by index, so an added or dropped model call shifts what
 * follows. The tests cover a ranked match from making questions to the rating, the feed with its
 * stars and hidden cards, and two windows whose answers can't be written for a while.
 */
import { execFileSync } from 'node:child_process';
import { PDFDocument } from '@cantoo/pdf-lib';
import type { Page } from 'playwright-core';
import sharp from 'sharp';
import { expect, it, onTestFinished, vi } from 'vitest';
import { gate } from '../harness/fake-model.ts';
import { step } from '../harness/index.ts';
import { renewedApplication } from '../harness/vitest/shared.ts';
import { logged, openPractice, optics, QUESTIONS } from './book.ts';

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });
/**
 * The check throws until it holds; waitFor repeats it for up to 20 seconds.
 */
const eventually = (check: () => unknown) => vi.waitFor(check, 20_000);

const renewed = renewedApplication(({ env }) => ({ env, language: 'en' }));

async function start(files = optics()) {
  const application = await renewed({ files });
  return { ...application, events: (kind: string) => logged(application.sandbox.library, kind) };
}

it('has questions made from cards and plays a match to its report; unusable replies count for nothing', async () => {
  const { model, page, events } = await start();
  const { keyboard } = page;
  await openPractice(page, 'Ranked');

  await step('has questions made', async () => {
    // The first reply is well formed but cites Other/x, a card outside the collection, so its one
    // entry is unusable. The second Enter fetches the three good questions.
    model.reply(JSON.stringify([{ ...QUESTIONS[0], cards: ['Other/x'] }]), JSON.stringify(QUESTIONS));
    await keyboard.press('Enter');
    await page.getByRole('alert').getByText('None of the model’s entries is usable (1 returned)').waitFor();
    expect(model.requests[0]!.last).toContain('equals the angle of incidence');
    await keyboard.press('Enter');
  });

  // Keyed by topic because the test doesn't rely on the order of the questions: the loop below
  // reads the topic from the page and plays it accordingly.
  const play = {
    async Refraction() {
      for (const key of ['Enter', '?', 'c', 'ArrowUp']) await keyboard.press(key);
      await page.getByRole('button', { name: 'Hint' }).click();
      await keyboard.press('Enter');
      await page.locator('.match-verdict', { hasText: /Correct.*counts 60%/ }).waitFor();
    },
    async Reflection() {
      await button(page, 'Give up').click();
      await page.getByText('You gave up on this question.').waitFor();
    },
    async Dispersion() {
      // The words are typed, then the practice is left and opened again before anything is
      // submitted. The graded request further down must still hold them.
      await keyboard.type('Blue is slower');
      await keyboard.press('Escape');
      await page.locator('.practice').waitFor({ state: 'detached' });
      await keyboard.press('Enter');
      await page.locator('.practice').waitFor();
      await openPractice(page, 'Ranked');
      const buffer = await sharp({ create: { width: 40, height: 30, channels: 3, background: 'red' } })
        .png()
        .toBuffer();
      await page.locator('.match input[type=file]').setInputFiles({ name: 'a.png', mimeType: 'image/png', buffer });
      await page.getByAltText('Attached picture').waitFor();

      const late = gate();
      // Three gradings in a row: one held back until it has been cancelled, one that isn't JSON,
      // and one that counts.
      model.reply(
        { after: late, text: '{"verdict":"correct"}' },
        'Well done!',
        '{"verdict":"partial","category":"vague"}',
      );
      await keyboard.press('Control+Enter');
      await model.request(2);
      await button(page, 'Cancel').click();
      await eventually(() => expect(model.requests[2]!.aborted).toBe(true));
      // Opened only after the abort, so the belated "correct" comes too late to count and the
      // answer can be submitted again.
      late.open();
      await button(page, 'Submit').click();
      await page.getByText('Grading failed: The grading result is not valid JSON').waitFor();
      await button(page, 'Submit').click();
      await page.getByText('Partly right').waitFor();
      // Requests 0 and 1 made the questions, 2 was cancelled and 3 got invalid JSON, so 4 is the
      // one that was graded. The PNG goes out as a JPEG, ahead of the text.
      expect(JSON.stringify(model.requests[4]!.body.messages)).toMatch(/data:image\/jpeg.*Blue is slower/);
    },
  };
  await step('plays a match', async () => {
    for (const n of [1, 2, 3]) {
      await page.getByText(`Question ${n} of 3`).waitFor();
      // The tags are joined by " · ", and the second one is the topic.
      const topic = (await page.locator('.practice-tags').innerText()).split(' · ')[1];
      await play[topic as keyof typeof play]();
      await keyboard.press('Enter');
    }
    // The mean of the three results: (0.6 + 0 + 0.5) / 3 = 0.367, shown as 37%.
    await page.locator('.match-figures', { hasText: '37%' }).waitFor();
    expect((await page.locator('.match-list b').allInnerTexts()).sort()).toEqual(['Don’t know', 'Shaky', 'Solid']);
  });

  await step('sees the rating', async () => {
    await eventually(() => expect(events('match')).toMatchObject([{ n: 3 }]));
    const [{ id, elo }] = events('match') as [{ id: string; elo: number }];
    // Sorted by result, since the order of play may vary: given up is 0, partly right 0.5, and
    // right after two hints 0.6.
    expect(events('answer').sort((a, b) => Number(a.r) - Number(b.r))).toMatchObject([
      { r: 0, why: 'skip', tier: 'P', match: id },
      { r: 0.5, why: 'vague', cards: ['Book/c'] },
      { r: 0.6, hints: 2, ir: [850, expect.any(Number)] },
    ]);
    await openPractice(page, 'Ranked');
    await page.getByText(`Rating ${elo}`).waitFor();
    // Placement takes ten answers, of which three are given.
    await page.getByText('Answer 7 more to be placed').waitFor();
  });
});

it('feeds excerpts and fragments made from cards and sources, and remembers what was seen, starred and hidden', async () => {
  const pdf = await PDFDocument.create();
  // The first page is too short to serve as a source. The fragment's S1 therefore stands for page
  // 2, as the caption checked below shows.
  for (const text of ['Too short.', 'A lens brings parallel rays together in one point, its focus.']) {
    pdf.addPage().drawText(text, { x: 40, y: 600, size: 12 });
  }
  const { model, page, events } = await start(optics({ 'sources/lens.pdf': await pdf.save() }));
  const { keyboard } = page;
  const shown = page.locator('.feed-slide:not([inert])');
  await openPractice(page, '3 new');

  // The label identifies this card again at the end, when the feed is narrowed to starred ones.
  const starred = await shown.locator('article').getAttribute('aria-label');
  await keyboard.press('s');
  await eventually(() => expect(events('seen')).toHaveLength(1));
  await keyboard.press('ArrowDown');
  await shown.locator(`article:not([aria-label="${starred}"])`).waitFor();
  await keyboard.press('Delete');
  await page.locator('.modal').waitFor();
  // Escape calls the hiding off, so the single hide event below comes from the second Delete,
  // which Enter confirms.
  await keyboard.press('Escape');
  await keyboard.press('Delete');
  await keyboard.press('Enter');
  await eventually(() => expect(events('hide')).toHaveLength(1));

  const quotes = [...'abc'].map((id) => ({ card: `Book/${id}`, prompt: `Polished words on ${id}` }));
  const fragment = {
    type: 'insight',
    hook: 'Where rays meet',
    prompt: 'A lens gathers light in its focus.',
    source: 'S1',
  };
  // Polishing fails on the first reply and succeeds on the second; the third answers the request
  // for fragments, which is why that one is looked up as request 2.
  model.reply('I would rather not.', JSON.stringify(quotes), JSON.stringify([fragment]));
  await button(page, 'Polish quotes').click();
  await page.getByRole('alert').getByText('The model did not return valid JSON').waitFor();
  await button(page, 'Polish quotes').click();
  await shown.getByText('Polished words').waitFor();
  await button(page, 'Write new fragments').click();
  await page.getByText('New fragments: 1').waitFor();
  expect(model.requests[2]!.last).not.toContain('Too short.');
  await shown.hover();
  await page.mouse.wheel(0, 60);
  await shown.getByText('lens.pdf, page 2').waitFor();
  await keyboard.press('o');
  await page.locator('.practice').waitFor({ state: 'detached' });
  await page.locator('[data-pane=source]').getByText('A lens brings').waitFor();

  await openPractice(page, 'Feed');
  // Three cards, less the hidden one, plus the new fragment make 3.
  await eventually(async () => expect(await page.locator('.feed-card').count()).toBe(3));
  await button(page, 'Starred only').click();
  await eventually(async () => expect(await page.locator('.feed-card').getAttribute('aria-label')).toBe(starred));
});

it.runIf(process.platform === 'linux')(
  'loses no answer of two windows, and says so when the disk is full',
  async () => {
    // Three stored judge questions, so the match can begin without asking the model.
    const items = [1, 2, 3].map((n) => ({ ...QUESTIONS[1], id: `q${n}`, kind: 'question' }));
    const files = optics({ 'practice/items/1.json': JSON.stringify(items) });
    const application = await start(files);
    // Registered before the file limit is touched, so the process is killed even if the test fails
    // while the limit is in force.
    onTestFinished(application.kill);
    // With the trailing colon prlimit sets just the soft limit. The hard one stays as it is, so
    // the soft one can be raised again later. At 10 bytes, a log that already holds an answer
    // can't grow.
    const limitFiles = (size: string) =>
      execFileSync('prlimit', [`--pid=${application.process.pid}`, `--fsize=${size}:`]);
    const answers = (count: number) =>
      eventually(() => expect(logged(application.sandbox.library, 'answer')).toHaveLength(count));
    await openPractice(application.page, 'Ranked');
    const pages = [application.page, await application.newWindow()];
    await openPractice(pages[1]!, 'Ranked');
    const inBoth = (step: (page: Page) => Promise<unknown>) => Promise.all(pages.map(step));
    // The leading Enter starts the match the first time; after that it moves on from the last
    // verdict.
    const answer = async (page: Page) => {
      await page.keyboard.press('Enter');
      await page.getByRole('radio', { name: 'False' }).check();
      await page.keyboard.press('Enter');
      await page.locator('.match-verdict').waitFor();
    };

    await inBoth(answer);
    await answers(2);
    limitFiles('10');
    await inBoth(answer);
    await inBoth((page) => page.locator('.unsaved-notice').waitFor());
    // Both windows have given a second answer, but the disk still holds two. The notice has to
    // stay until the limit is lifted and the waiting answers are written, which makes four.
    await answers(2);
    limitFiles('unlimited');
    await inBoth((page) => page.locator('.unsaved-notice').waitFor({ state: 'detached' }));
    await answers(4);

    await answer(pages[1]!);
    // The window closes right after its answer, so the fifth event must still reach the disk.
    // `void` keeps evaluate from waiting for the closing itself.
    await pages[1]!.evaluate(() => void window.kq.closeWindow());
    await application.windows(1);
    await answers(5);
    await button(application.page, 'End match').click();
    await application.page.getByText('Answer 5 more to be placed').waitFor();
  },
);
