// Makes a song of sixteen bars in the running application, with pointer and keys, for a person to listen to.
//   npm run bench -- sung-song.ts FOLDER [VOICE]     VOICE: the folder of a recorded voice that sings the Chinese verse
// FOLDER gets the song, each of its tracks, a spectrogram and a picture of the window.
import { cpSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { startMusic } from '../tests/harness/index.ts';
import { spectrogram } from './spectrogram.ts';

/**
 * Times are in ticks, counted from the beginning of the clip and not of the song.
 */
type Note = [pitch: number, start: number, length: number];
/**
 * Bars count from 1, as the application shows them, while the helpers below count the bars within
 * a clip from 0.
 */
interface Clip {
  bar: number;
  bars: number;
  notes: Note[];
  words?: string;
  /** How often it is repeated behind itself. */
  again?: number;
}
/**
 * Each part gets a track of its own, even where the kind of track is the same. Without a singer,
 * the track keeps the voice it came with.
 */
interface Part {
  track: string;
  singer?: RegExp;
  /** How many presses its fader goes down. */
  softer?: number;
  clips: Clip[];
}

const QUARTER = 960;
const BAR = 4 * QUARTER;
const ROW = 56;
const soon = { timeout: 60_000 };

/** Seven syllables in two bars, with time to breathe behind them. */
const line = (bar: number, ...pitches: number[]): Note[] =>
  pitches.map((pitch, beat) => [pitch, bar * BAR + beat * QUARTER, beat < 6 ? QUARTER : 1.5 * QUARTER]);
const chord = (bar: number, ...pitches: number[]): Note[] => pitches.map((pitch) => [pitch, bar * BAR, BAR]);
/**
 * Counts eighths from 0 within one bar: beats(38, 2, 6) gives notes at ticks 960 and 2880, the
 * second and fourth beat, each 480 long.
 */
const beats = (pitch: number, ...eighths: number[]): Note[] =>
  eighths.map((eighth) => [pitch, (eighth * QUARTER) / 2, QUARTER / 2]);

/**
 * Fourteen notes in four bars, one for each of the fourteen syllables of a Chinese verse. A change
 * to either needs one to the other.
 */
const verse = [...line(0, 64, 67, 69, 67, 64, 62, 60), ...line(2, 65, 65, 64, 65, 67, 69, 67)];
const close = [...line(0, 64, 67, 69, 72, 71, 69, 69), ...line(2, 69, 67, 65, 64, 62, 64, 62)];
const moved = (notes: Note[], by: number): Note[] => notes.map(([pitch, ...rest]) => [pitch + by, ...rest]);

/**
 * The order is that of the tracks from top to bottom, since addPart finds its track by this index.
 * The first pattern takes a voice whose name begins with neither of the two others, which is how
 * the added one is told apart.
 */
const parts = (hasVoice: boolean): Part[] => [
  {
    track: '人声轨',
    ...(hasVoice && { singer: /^(?!简单歌声|Erithacus)/ }),
    clips: [
      { bar: 1, bars: 4, notes: verse, words: '晚风吹过旧车站，我还等着你的伞。' },
      { bar: 5, bars: 4, notes: close, words: '雨停下来路灯亮，影子陪我慢慢走。' },
    ],
  },
  {
    track: '人声轨',
    singer: /^Erithacus/,
    clips: [
      { bar: 9, bars: 4, notes: moved(verse, -12), words: 'よぞらにひびく うたをきみに-' },
      { bar: 13, bars: 4, notes: moved(close, -12), words: 'あさがくるまで てをつないでる' },
    ],
  },
  {
    track: '人声轨',
    softer: 8,
    clips: [
      { bar: 13, bars: 4, notes: close, words: "Stay with me until the light, hold my hand, we'll be all right" },
    ],
  },
  {
    track: '鼓',
    softer: 10,
    clips: [
      {
        bar: 1,
        bars: 1,
        again: 15,
        notes: [...beats(36, 0, 4, 5), ...beats(38, 2, 6), ...beats(42, 0, 1, 2, 3, 4, 5, 6, 7)],
      },
    ],
  },
  {
    track: '钢琴',
    softer: 6,
    clips: [
      {
        bar: 1,
        bars: 4,
        again: 3,
        notes: [
          ...chord(0, 48, 55, 60, 64),
          ...chord(1, 45, 57, 60, 64),
          ...chord(2, 53, 57, 60),
          ...chord(3, 43, 55, 59, 62),
        ],
      },
    ],
  },
];

const [given, voice] = process.argv.slice(2);
if (!given) throw new Error('Name the folder that gets the song.');
const folder = resolve(given);
mkdirSync(folder, { recursive: true });
const app = await startMusic({ answers: voice ? [[resolve(voice)]] : [] });
const { page } = app;
await page.setViewportSize({ width: 1600, height: 1100 });

/**
 * Where the piano roll is scrolled to and how large it draws, in pixels and ticks. It turns a note
 * into a place for the pointer.
 */
interface View {
  pxPerTick: number;
  originTick: number;
  keyH: number;
  scrollY: number;
  height: number;
}
interface Drawn {
  text: string;
  rect: { x: number; y: number; w: number; h: number };
}
const roll = page.locator('.mu-roll-body');
const viewOf = () => roll.evaluate((body) => (body as unknown as { debug(): View }).debug());
const drawn = () => roll.evaluate((body) => (body as unknown as { describe(): Drawn[] }).describe());

/**
 * Gives up after about 15 seconds, 300 waits of 50 ms and the time the checks take. For things
 * that no locator can wait for, such as what the roll has drawn.
 */
async function until(isTrue: () => Promise<boolean>, what: string): Promise<void> {
  for (let tries = 0; !(await isTrue()); tries++) {
    if (tries > 300) throw new Error(`Waited in vain for ${what}.`);
    await page.waitForTimeout(50);
  }
}

async function drag(from: { x: number; y: number }, to: { x: number; y: number }): Promise<void> {
  await page.mouse.move(from.x, from.y);
  await page.mouse.down();
  await page.mouse.move(to.x, to.y, { steps: 4 });
  await page.mouse.up();
}

/** Draws notes, each where its pitch can be seen. */
async function draw(notes: Note[], first: number): Promise<void> {
  // The pencil stays chosen for all notes of the clip.
  await page.getByRole('button', { name: '铅笔' }).click();
  const area = (await page.locator('.mu-roll-notes').boundingBox())!;
  for (const [pitch, start, length] of notes) {
    // Pitch 127 is the top row, and the half aims at the middle of a row. With keys 16 px high and
    // 900 px scrolled away, pitch 60 lies at 67.5 * 16 - 900 = 180.
    const rowOf = ({ keyH, scrollY }: View) => (127 - pitch + 0.5) * keyH - scrollY;
    let view = await viewOf();
    // The wheel scrolls what lies under the pointer, so the pointer has to be over the roll first.
    await page.mouse.move(area.x + area.width - 4, area.y + area.height / 2);
    // Scrolls until the row is at least 8 px inside the visible part. The view is read again after
    // each turn, since it alone tells how far the roll has moved; after 40 turns the note is drawn
    // wherever its row is.
    for (let tries = 0; tries < 40 && (rowOf(view) < 8 || rowOf(view) > view.height - 8); tries++) {
      await page.mouse.wheel(0, rowOf(view) < 8 ? -60 : 60);
      await page.waitForTimeout(30);
      view = await viewOf();
    }
    // The start counts from the clip and the origin from the song, so the first tick of the clip
    // is added.
    const xOf = (tick: number) => area.x + (first + tick - view.originTick) * view.pxPerTick;
    const y = area.y + rowOf(view);
    // Three pixels short at both ends, so that the drag neither begins on the note before nor
    // reaches into the next.
    await drag({ x: xOf(start) + 3, y }, { x: xOf(start + length) - 3, y });
  }
  await until(async () => (await drawn()).length > 0, 'the notes');
  // Back to the pointer, since write() double-clicks a note and the pencil is for drawing.
  await page.getByRole('button', { name: '指针' }).click();
}

const menuItem = (name: string) => page.getByRole('menuitem', { name, exact: true });

interface Lanes {
  x: number;
  y: number;
  barWidth: number;
}

/**
 * The scale comes from the view that the application keeps in its local storage, so it is only
 * right once a change of zoom has been stored there.
 */
async function laneView(): Promise<Lanes> {
  const { x, y } = (await page.locator('.mu-lanes').boundingBox())!;
  const views: Record<string, View> = await page.evaluate(() => JSON.parse(localStorage['kq:music-arrange-views']));
  return { x, y, barWidth: BAR * Object.values(views).at(-1)!.pxPerTick };
}

/**
 * Takes for granted that the lanes are scrolled to bar 1 and the first track. With bars 80 px
 * wide, a clip of four bars from bar 5 has its middle at (5 - 1 + 2) * 80 = 480 px.
 */
const middleOf = (row: number, { bar, bars }: Clip, { x, y, barWidth }: Lanes) => ({
  x: x + (bar - 1 + bars / 2) * barWidth,
  y: y + (row + 0.5) * ROW,
});

/** The head of a track, once it has so many clips. */
const clipCount = (row: number, count: number) =>
  page
    .locator('.mu-heads [role=option]')
    .nth(row)
    .and(page.getByRole('option', { name: `，${count} 个片段` }));

/** Draws a clip on its track, and opens it. */
async function addClip(row: number, clip: Clip, count: number): Promise<void> {
  const lanes = await laneView();
  const { x, y } = middleOf(row, clip, lanes);
  // A little less than half the clip, so that the drag begins and ends within its own bars.
  const half = (clip.bars / 2) * lanes.barWidth - 3;
  await drag({ x: x - half, y }, { x: x + half, y });
  // The double click needs the clip to be there, and the head of the track tells when it is.
  await clipCount(row, count).waitFor(soon);
  await page.mouse.dblclick(x, y);
  // The roll may still show the clip before. Drawing now would place the notes by the old origin.
  await until(async () => Math.abs((await viewOf()).originTick - (clip.bar - 1) * BAR) < BAR, 'the clip');
}

/** Words for a line of notes, from its first on. */
async function write(words: string): Promise<void> {
  const area = (await page.locator('.mu-roll-notes').boundingBox())!;
  // Relies on the first thing drawn being the first note, because the words are spread from the
  // note that is opened.
  const { rect } = (await drawn())[0]!;
  await page.mouse.dblclick(area.x + rect.x + rect.w / 2, area.y + rect.y + rect.h / 2);
  await page.getByLabel('歌词', { exact: true }).fill(words);
  await page.keyboard.press('Enter');
  // Waits for the first note to carry its text, so that the next step doesn't overtake the change.
  await until(async () => (await drawn())[0]!.text !== '', 'the words');
}

async function addVoice(): Promise<void> {
  await page.getByRole('button', { name: '资源库' }).click();
  const library = page.getByRole('region', { name: '资源库' });
  await library.getByText('歌手', { exact: true }).click();
  await library.getByRole('button', { name: '添加音色文件夹…' }).click();
  await library.getByRole('option').nth(1).waitFor(soon);
  await page.getByRole('button', { name: '资源库' }).click();
}

/**
 * The row has to equal the number of tracks so far, as a new track is looked for at the end of the
 * list.
 */
async function addPart(row: number, { track, singer, softer = 0, clips }: Part): Promise<void> {
  await page.getByRole('button', { name: '加轨道', exact: true }).click();
  await menuItem(track).click();
  const head = page.locator('.mu-heads [role=option]').nth(row);
  await head.waitFor();
  if (singer) {
    await head.getByRole('button', { name: /^声库/ }).click();
    await page.getByRole('menuitemradio', { name: singer }).first().click();
  }
  await head.getByRole('slider').focus();
  // The slider must have the focus, or the arrow keys would go elsewhere.
  for (let press = 0; press < softer; press++) await page.keyboard.press('ArrowLeft');
  for (const [index, clip] of clips.entries()) {
    await addClip(row, clip, index + 1);
    await draw(clip.notes, (clip.bar - 1) * BAR);
    if (clip.words) await write(clip.words);
    // The counts below hold only if a repeated clip is the last one of its part, as the drums and
    // the piano are. Their 15 and 3 repeats fill the sixteen bars.
    if (!clip.again) continue;
    const { x, y } = middleOf(row, clip, await laneView());
    // A click chooses the clip that the key then repeats.
    await page.mouse.click(x, y);
    for (let time = 0; time < clip.again; time++) {
      await page.keyboard.press('r');
      // Waits for each copy before the next press. The first press on a part's first clip makes 0
      // + 0 + 2 = 2 clips.
      await clipCount(row, index + time + 2).waitFor(soon);
    }
  }
}

/** Exports the mix and each track, and gives the mix. */
async function deliver(): Promise<string> {
  await page.getByRole('button', { name: '工程菜单' }).click();
  await menuItem('交付…').click();
  const dialog = page.getByRole('dialog');
  await dialog.locator('[data-act=export-master]').click();
  // The title of the line holds the path of the file. It appears only when the export is done,
  // hence the long wait.
  const mix = await dialog.locator('[data-file=wav] p').getAttribute('title', soon);
  await dialog.getByRole('button', { name: '分轨' }).click();
  await dialog.locator('[data-act=export-stems]').click();
  const stems = await dialog.locator('[data-sec=stems-result] p').getAttribute('title', soon);
  cpSync(mix!, join(folder, 'song.wav'));
  for (const name of readdirSync(stems!)) cpSync(join(stems!, name), join(folder, 'tracks', name));
  return join(folder, 'song.wav');
}

try {
  await page.getByLabel('工程标题').fill('晚风');
  await page.keyboard.press('Enter');
  await page.getByLabel('总小节数').fill('16');
  await page.keyboard.press('Enter');
  if (voice) await addVoice();
  const lanes = (await page.locator('.mu-lanes').boundingBox())!;
  // The pointer must be over the lanes for the wheel to zoom them. This comes before any clip,
  // because middleOf needs all sixteen bars in sight.
  await page.mouse.move(lanes.x + 2, lanes.y + lanes.height / 2);
  await page.keyboard.down('Control');
  for (let turn = 0; turn < 5; turn++) await page.mouse.wheel(0, 120);
  await page.keyboard.up('Control');
  // The view is stored a moment later.
  await page.waitForTimeout(1500);
  // One after another: they share one pointer and one keyboard, and each row counts on the tracks
  // before it.
  for (const [row, part] of parts(Boolean(voice)).entries()) await addPart(row, part);
  await page.screenshot({ path: join(folder, 'window.png') });
  const song = await deliver();
  writeFileSync(join(folder, 'spectrogram.png'), spectrogram(readFileSync(song)));
  console.log(song);
} catch (error) {
  // Keeps a picture of where it got stuck. The error is thrown again, so the run still fails,
  // after the application is closed.
  await page.screenshot({ path: join(folder, 'failed.png') });
  throw error;
} finally {
  await app.close();
}
