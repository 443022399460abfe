/*
 * Drives the media player of the real application with short films and sounds that ffmpeg makes on
 * the spot. The tests press the player's keys, turn moments into cards and then read the cards
 * back, from the page or from the book's folder. Because the film is red for ten seconds and blue
 * afterwards, the colour of a card tells which moment it was taken from. Times are compared
 * exactly only while playback is paused.
 */
import { execFileSync } from 'node:child_process';
import { appendFileSync, readdirSync, readFileSync, statSync, truncateSync } from 'node:fs';
import type { Page } from 'playwright-core';
import { expect, it, type TestContext } from 'vitest';
import { bookWith, openBook } from '../harness/book.ts';
import { type Application, createSandbox, needPeer, startApplication } from '../harness/index.ts';
import { renewedApplication } from '../harness/vitest/shared.ts';

const renewed = renewedApplication();

/**
 * The options are split at single spaces, so no option may contain a space itself. The output path
 * is added last, and its extension tells ffmpeg which container to write.
 */
function ffmpeg(test: TestContext, options: string, name: string): Buffer {
  const file = createSandbox().path(name);
  execFileSync(needPeer(test, 'ffmpeg'), ['-v', 'error', ...options.split(' '), file]);
  return readFileSync(file);
}

/** Ten red seconds, then twenty blue ones. */
const film = (test: TestContext) =>
  ffmpeg(
    test,
    '-filter_complex color=red:1920x1080:2:10[a];color=blue:1920x1080:2:20[b];[a][b]concat -preset ultrafast -movflags +faststart',
    'film.mp4',
  );

const timeOf = (page: Page) => page.locator('video, audio').evaluate((media: HTMLMediaElement) => media.currentTime);
/**
 * The seek bar is disabled until the player can be used, so tests wait for this before they press
 * a key.
 */
const ready = (page: Page) => page.locator('.media-seek:enabled').waitFor();
const open = (page: Page, name: string) => page.locator(`[data-source="sources/${name}"] .source-open`).click();
const caption = (page: Page, text: string) => page.locator('.media-caption', { hasText: text }).waitFor();
/**
 * The cue starts at 0.3 seconds, not at zero, so a caption from it shows that playback has moved
 * on.
 */
const srt = (text: string) => `1\n00:00:00,300 --> 00:00:20,000\n${text}\n`;

/**
 * Squeezes the picture of the card into a single pixel and returns its red, green, blue and alpha
 * values. Decoding first matters, since an image that is not decoded yet may draw nothing.
 */
const colourOfCard = (page: Page) =>
  page.locator('.map-card img[src]').evaluate(async (image: HTMLImageElement) => {
    await image.decode();
    const pen = new OffscreenCanvas(1, 1).getContext('2d')!;
    pen.drawImage(image, 0, 0, 1, 1);
    return [...pen.getImageData(0, 0, 1, 1).data];
  });

it('plays a film with its subtitles, and a card of a moment leads back to it', async (test) => {
  // The text of this cue is joined on as raw bytes because it is not valid UTF-8. The caption
  // awaited further down shows that the player still reads it.
  const chinese = Buffer.concat([Buffer.from(srt('').trimEnd()), Buffer.from('0accecbfd5cac7c0b6c9abb5c4', 'hex')]);
  const files = {
    ...bookWith({
      'sources/a.md': '# A',
      'sources/talk.mp4': film(test),
      'sources/talk.zh.srt': chinese,
      'sources/talk.en.vtt': 'WEBVTT\n\n00:00.000 --> 00:20.000\n<i>The sky</i> is blue',
      'sources/talk.fr.ass': '[Events]\nDialogue: 0,0:00:00.00,0:00:20.00,D,,0,0,0,,{\\i1}Le ciel',
    }),
    'home/other.ZH.SRT': srt('第二份'),
  };
  // The second Chinese file lies outside the book. Its path is given as the prepared answer for
  // the moment when the test adds a subtitle from the menu.
  let application: Application = await renewed(({ path }) => ({ files, answers: [[path('home/other.ZH.SRT')]] }));
  let { page } = application;
  await openBook(page, 'a.md');
  await open(page, 'talk.mp4');
  await ready(page);
  await page.keyboard.press('k');
  await caption(page, '天空是蓝色的');
  // Pausing here keeps the position still, which the exact times further down depend on.
  await page.keyboard.press('Space');
  await page.locator('.media-seek').fill('0');
  // From 0 this jumps to 15 seconds, past the change of colour at 10, so the card made next has to
  // be blue.
  await page.keyboard.press('Shift+ArrowRight');
  await page.keyboard.press('m');
  const [red = 0, , blue = 0] = await colourOfCard(page);
  const width = await page.locator('.map-card img').evaluate((image: HTMLImageElement) => image.naturalWidth);
  // The film is 1920 pixels wide, and the picture on its card is scaled down to 1280.
  expect([width, blue > 200 && red < 50]).toEqual([1280, true]);

  const choose = async (name: string) => {
    await page.getByRole('button', { name: '字幕', exact: true }).click();
    await page.getByRole('menu').getByText(name).click();
  };
  await choose('加一份字幕…');
  await caption(page, '第二份');
  await page.keyboard.press('f');
  await page.locator('.media-player.full').waitFor();
  await choose('法语');
  await caption(page, 'Le ciel');
  await page.keyboard.press('f');
  await page.locator('.media-player:not(.full)').waitFor();

  // With fullscreen reported as unavailable, the same key has to fill the window by way of a
  // popover instead.
  await page.evaluate(() => Object.defineProperty(document, 'fullscreenEnabled', { value: false }));
  await page.keyboard.press('f');
  await page.getByRole('button', { name: '字幕', exact: true }).click();
  // This Escape may close the menu but not the enlarged player: the popover is still expected to
  // be open after the next choice, and a second Escape is what leaves it.
  await page.keyboard.press('Escape');
  await choose('英语');
  await page.locator('.media-player:popover-open').waitFor();
  await page.keyboard.press('Escape');
  await page.locator('.media-player:not(.full)').waitFor();
  await page.keyboard.press('j');
  // The player still stood at the 15 seconds of the card, and this key goes 5 back.
  await expect.poll(() => timeOf(page)).toBe(10);
  // The subtitle file can also be opened as a source of its own, where its cue from 0.3 seconds is
  // listed under 0:00.
  await open(page, 'talk.zh.srt');
  await page.locator('.doc-section', { hasText: '0:00 天空是蓝色的' }).waitFor();

  application = await application.restart();
  ({ page } = application);
  await page.locator('.map-card img').click();
  // English was the last subtitle chosen, and it has to be back after the restart. The italic tags
  // of the file must not show in the caption.
  await caption(page, 'The sky is blue');
  await expect.poll(() => timeOf(page)).toBe(15);
}, 120_000);

it('takes the frame of a film that has not played yet', async (test) => {
  const { page } = await renewed({ files: bookWith({ 'sources/talk.mp4': film(test) }) });
  await openBook(page, 'talk.mp4');
  // On a busy computer the browser may never tell that it has found the place.
  await page.evaluate(() => addEventListener('seeked', (event) => event.stopImmediatePropagation(), true));
  await ready(page);
  await page.keyboard.press('m');
  const [red] = await colourOfCard(page);
  expect(red).toBeGreaterThan(200);
}, 90_000);

it('makes text cards of a sound, and says what is wrong with files that do not play', async (test) => {
  // Three ways to fail: no bytes at all, text under the name of a sound, and a film that breaks
  // off after 300 bytes.
  const broken = { 'empty.mp4': '', 'notes.mp3': 'Not a sound at all.', 'cut.mp4': film(test).subarray(0, 300) };
  const sources = { ...broken, 'song.mp3': ffmpeg(test, '-f lavfi -i sine=d=80', 'song.mp3') };
  const files = bookWith(
    Object.fromEntries(Object.entries(sources).map(([name, bytes]) => [`sources/${name}`, bytes])),
  );
  const { page, sandbox } = await startApplication({ files, language: 'en' });
  await openBook(page, 'song.mp3');
  await ready(page);
  // Without void the result would be the element itself, which evaluate would then try to send
  // back to the test.
  await page.locator('audio').evaluate((audio: HTMLAudioElement) => void Object.assign(audio, { currentTime: 65.27 }));
  await page.keyboard.press('m');
  await page.locator('.map-card', { hasText: 'song · 1:05' }).waitFor();
  await page.getByRole('button', { name: 'Excerpt a stretch from here' }).click();
  // Goes 5 seconds back, from 65.27 to 60.27, so the excerpt ends before it began. The card has to
  // put the two in order, and its file holds them rounded to 60.3 and 65.3.
  await page.keyboard.press('ArrowLeft');
  await page.getByRole('button', { name: 'End the excerpt here' }).click();
  await page.locator('.map-card', { hasText: 'song · 1:00 – 1:05' }).waitFor();
  const cards = () =>
    readdirSync(`${sandbox.library}/Book/cards`).map((name) =>
      readFileSync(`${sandbox.library}/Book/cards/${name}`, 'utf8'),
    );
  await expect.poll(() => cards().join()).toMatch(/t: 60\.3,?\s+t2: 65\.3/);

  for (const name of Object.keys(broken)) {
    await open(page, name);
    await page.getByRole('region', { name }).getByRole('alert').getByText('empty or cut short').waitFor();
    await page.keyboard.press('m');
  }
  // A card made by pressing the key on one of the broken files would show up in this count.
  expect(cards()).toHaveLength(3);
});

// Runs on Linux alone because the amount read is taken from /proc.
it.runIf(process.platform === 'linux')(
  'plays a film of gigabytes without reading it, also on its own',
  async (test) => {
    const sandbox = createSandbox();
    sandbox.write(bookWith({ 'sources/long.mp4': film(test) }));
    const file = `${sandbox.library}/Book/sources/long.mp4`;
    const padding = 3 * 2 ** 30;
    // Appends the header of one more MP4 box, four bytes of length and four of type. The length, 3
    // GiB, is c0000000 in hex; a value with fewer or more than eight digits would spoil the
    // header.
    appendFileSync(file, Buffer.from(`${padding.toString(16)}66726565`, 'hex'));
    // The length of a box includes its 8 header bytes, which are in the file already, hence the
    // subtraction. Growing a file this way leaves a hole, so the gigabytes take next to no space
    // on common Linux file systems.
    truncateSync(file, statSync(file).size - 8 + padding);
    const application = await startApplication({ sandbox });
    await openBook(application.page, 'long.mp4');
    await ready(application.page);
    await application.page.keyboard.press('k');
    await expect.poll(() => timeOf(application.page), { timeout: 20_000 }).toBeGreaterThan(1);
    // rchar counts the bytes that the process has asked for in read calls, cached or not. Reading
    // the film whole would come to more than 3 billion, ten times the limit.
    const read = /rchar: (\d+)/.exec(readFileSync(`/proc/${application.process.pid}/io`, 'utf8'));
    expect(Number(read?.[1])).toBeLessThan(300e6);

    const alone = await application.restart({ args: [file] });
    const page = await alone.window('long.mp4');
    await ready(page);
    await page.keyboard.press('l');
    await expect.poll(() => timeOf(page)).toBeGreaterThanOrEqual(5);
    // Opened by its path, the film belongs to no book, so there is nothing to put an excerpt into.
    expect(await page.getByRole('button', { name: /摘录/ }).count()).toBe(0);
  },
);
