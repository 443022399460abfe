/*
 * Drags nearly everything that can be dragged in the arrangement, the piano roll, the pitch editor
 * and the mixer, in one application shared by all the tests. A second window builds the song and
 * reads it back, so that what the engine holds is compared and not just what is drawn. The table
 * test cancels a drag, repeats it past the edge, then scrolls back and undoes it, so that the next
 * row finds the song as it was. Order matters: rows and later tests rely on the editor, tool and
 * track chosen before them.
 */
import { writeFileSync } from 'node:fs';
import type { OpenProject, ProjectSnapshot, TransportState } from '@lumivane/core/music';
import type { Page } from 'playwright-core';
import { beforeAll, expect, it } from 'vitest';
import { askEngine, askForPort, soundFile, startMusic } from '../harness/index.ts';

/**
 * Ticks to a beat, so a bar of four beats has 3840.
 */
const PPQ = 960;

type Place = { x: number; y: number };

let page: Page;
/** All that a drag may change: the song, its loop, its playhead, and what is recorded of it. */
let state: () => Promise<{ tables: ProjectSnapshot['tables'] }>;

beforeAll(async () => {
  const app = await startMusic();
  page = app.page;
  const path = app.sandbox.path('voice.wav');
  // Two tones, from 0 to 0.8 s and from 1 to 1.8 s, then silence up to a minute. The pitch editor
  // is later expected to find exactly these two notes.
  writeFileSync(
    path,
    soundFile(60, (second) => (second % 1 < 0.8 && second < 2 ? 0.3 * Math.sin(second * 2000) : 0)),
  );
  const other = await app.newWindow();
  await askForPort(other);
  // The port arrives some time after it is asked for, and the requests below go through it.
  await other.waitForFunction(() => window.enginePorts.length > 0);
  const [song] = await other.evaluate(() => window.kq.music.list());
  const { project } = await askEngine<OpenProject>(other, 'project.open', { path: song.path });
  // Four notes at ticks 0, 960, 1920 and 2880, each 480 long, so there is a gap after every one.
  const notes = [0, 1, 2, 3].map((beat) => ({ onsetTickInBar: beat * PPQ, durationTicks: PPQ / 2, midiPitch: 60 }));
  const clip = (trackId: string) => ({
    cmd: 'writeBarClip',
    trackId,
    startBar: 2,
    endBar: 3,
    bars: [{ barNumber: 2, notes }],
  });
  // Both takes are the whole recording: 60 s at 8000 samples a second, or 480,000 samples.
  const take = (id: string) => ({
    id,
    path,
    sampleRate: 8000,
    offsetSamples: 0,
    lengthSamples: 60 * 8000,
    startTick: 0,
  });
  // The 200 bars and the nine spare tracks give the views something to scroll to on the right and
  // below. The Sung clip lasts 3 s, enough for both tones. Keys gets two filters, so that the
  // first has another one to be dragged past.
  const commands = [
    { cmd: 'setTotalBars', totalBars: 200 },
    { cmd: 'addTrack', track: { id: 'keys', name: 'Keys', kind: 'instrument' } },
    { cmd: 'addTrack', track: { id: 'voice', name: 'Voice', kind: 'vocal' } },
    { cmd: 'addTrack', track: { id: 'sound', name: 'Sound', kind: 'audio' } },
    {
      cmd: 'addAudioClip',
      trackId: 'sound',
      startTick: 0,
      path,
      takes: ['1', '2'].map(take),
      comp: [{ tick: 0, takeId: '1' }],
    },
    { cmd: 'addTrack', track: { id: 'sung', name: 'Sung', kind: 'audio' } },
    { cmd: 'addAudioClip', trackId: 'sung', startTick: 0, path, sampleRate: 8000, lengthSamples: 24_000 },
    ...Array.from({ length: 9 }, (_, at) => ({ cmd: 'addTrack', track: { name: `${at}`, kind: 'audio' } })),
    clip('keys'),
    clip('voice'),
    ...[100, 200].map((freq) => ({
      cmd: 'addInsert',
      stripId: 'keys',
      insert: { node: { type: 'filter', kind: 'highPass', freq } },
    })),
    { cmd: 'addSection', section: { type: 'verse', startBar: 2, endBar: 3 } },
  ];
  await askEngine(other, 'project.transact', { project, commands });
  // Gathers what the tests compare. Of the playhead just the tick is kept, and the punch range is
  // read from the style of its strip on the page, so that strip has to exist whenever this is
  // called.
  state = async () => {
    const { tables } = await askEngine<ProjectSnapshot>(other, 'project.snapshot', { project });
    const { loopTicks, position } = await askEngine<TransportState>(other, 'transport.state', { project });
    const punch = await page.locator('.mu-punch-strip').getAttribute('style');
    return { tables, loopTicks, tick: position.tick, punch };
  };
  // Sets up the page for the rows to come: one drags a take, another the punch strip, which
  // state() reads as well.
  await page.getByRole('button', { name: '各遍录音' }).click();
  await page.getByRole('button', { name: '录音设置' }).click();
  await page.getByLabel('补录').selectOption('只录一段');
  await page.keyboard.press('Escape');
});

/** The middle of what a place of the page shows, or a place within it. */
async function at(selector: string, across = 0.5, down = 0.5): Promise<Place> {
  // The box is measured in the viewport, as mouse positions are. One that starts at 100 and is 400
  // wide gives 260 for 0.4 across. A place that is not visible has no box, and the test fails
  // here.
  const { x, y, width, height } = (await page.locator(selector).first().boundingBox())!;
  return { x: x + across * width, y: y + down * height };
}

/**
 * Leaves the button pressed, so a caller can press a key in the middle of the drag. The caller has
 * to release it.
 */
async function drag(from: Place, ...way: Place[]) {
  await page.mouse.move(from.x, from.y);
  await page.mouse.down();
  for (const { x, y } of way) await page.mouse.move(x, y, { steps: 5 });
}

/**
 * Gives a late change time to show before a test claims that nothing changed.
 */
const pause = () => page.waitForTimeout(300);

/** The editors, and how far each is scrolled to the side and down. */
const editors = {
  '.mu-lanes': () =>
    page.locator('.mu-arr').evaluate((root) => {
      // Content moves left as the view goes right, so the offsets are negated to grow with
      // scrolling.
      const { transform } = getComputedStyle(root.querySelector('.mu-rl-in')!);
      return [-new DOMMatrix(transform).e, -Number.parseFloat(getComputedStyle(root).getPropertyValue('--mu-y'))];
    }),
  '.mu-roll-notes': () =>
    page.locator('.mu-roll-body').evaluate((roll) => {
      const { debug } = roll as unknown as { debug(): Record<'originTick' | 'pxPerTick' | 'scrollY', number> };
      const { originTick, pxPerTick, scrollY } = debug();
      // The origin is kept in ticks and turned into pixels here: 2000 ticks at 0.1 pixels each are
      // 200.
      return [originTick * pxPerTick, scrollY];
    }),
  '.mu-blob-main': async () => {
    // The scroll is told from where the last note is drawn: from x = 300 to 100, the view has gone
    // 200 to the right. It has to be the last one, because the row below drags the first, whose
    // own movement would be counted too.
    const { x, y } = (await sung()).at(-1)!;
    return [-x, -y];
  },
};

/** The notes that were heard in a recording. */
const sung = () =>
  page.locator('.mu-blob-body').evaluate((notes) => {
    const { describe } = notes as unknown as {
      describe(): (Record<'x' | 'y' | 'w' | 'h', number> & { center?: number })[];
    };
    return describe().filter(({ center }) => center !== undefined);
  });

/** A place on the first note that shows. */
async function note(across = 0.5): Promise<Place> {
  const { x, y } = (await page.locator('.mu-roll-notes').boundingBox())!;
  type Roll = HTMLElement & { describe(): { rect: Record<'x' | 'y' | 'w' | 'h', number> }[] };
  // The rectangle is relative to the notes area, whose corner is added below. If no note shows,
  // this line fails.
  const [{ rect }] = await page.locator('.mu-roll-body').evaluate((roll) => (roll as Roll).describe());
  return { x: x + rect.x + across * rect.w, y: y + rect.y + rect.h / 2 };
}

const tool = (name: string) => page.locator('.mu-roll-bar').getByRole('button', { name, exact: true }).click();
async function laneTool(name: string) {
  await page.getByRole('button', { name: /^车道工具/ }).click();
  await page.getByRole('menuitemradio', { name }).click();
}

const keys = '.mu-th[data-track=keys]';
// The rows run from top to bottom on one page, and what a row prepares stays in place for those
// after it. The first one over the notes opens the piano roll by clicking the Keys track, and the
// next three need it open. A tool stays chosen too, which is why the velocities go back to the
// pointer.
it.each<{
  what: string;
  from: () => Promise<Place>;
  editor?: keyof typeof editors;
  /** Goes to the lower edge, not to the right one. */
  down?: boolean;
  before?: () => Promise<unknown>;
}>([
  { what: 'a loop', from: () => at('.mu-rl-loop', 0.4) },
  { what: 'the playhead', from: () => at('.mu-rl-time', 0.4) },
  { what: 'a section', from: () => at('[data-kind=section]') },
  { what: 'the end of a section', from: () => at('[data-kind=section] .end') },
  { what: 'what is recorded anew', from: () => at('.mu-punch-strip') },
  { what: 'a take', from: () => at('.mu-take', 0.1) },
  { what: 'a clip', from: () => at('.mu-lanes', 0.15, 0.06) },
  { what: 'a new clip', from: () => at('.mu-lanes', 0.5, 0.2) },
  { what: 'a track', from: () => at(keys, 0.3, 0.3), down: true },
  {
    what: 'a volume curve',
    from: () => at('.mu-au-band', 0.3, 0.7),
    before: async () => {
      await page.locator(keys).getByRole('button', { name: '自动化', exact: true }).click();
      await laneTool('铅笔');
    },
  },
  {
    what: 'the loop over the notes',
    from: () => at('.mu-roll-ruler', 0.5),
    editor: '.mu-roll-notes',
    before: () => page.locator(keys).click({ position: { x: 20, y: 10 } }),
  },
  { what: 'a note', from: () => note(), editor: '.mu-roll-notes' },
  { what: 'a note down', from: () => note(), editor: '.mu-roll-notes', down: true },
  { what: 'the end of a note', from: () => note(0.98), editor: '.mu-roll-notes' },
  {
    what: 'a new note',
    // Across from the middle of the area, but at the height of the first note, so the pencil draws
    // on the same pitch.
    from: async () => ({ ...(await at('.mu-roll-notes', 0.6)), y: (await note()).y }),
    editor: '.mu-roll-notes',
    before: () => tool('铅笔'),
  },
  { what: 'an eraser', from: () => note(), editor: '.mu-roll-notes', before: () => tool('橡皮') },
  {
    what: 'the velocities',
    from: () => at('.mu-roll-vel', 0.001, 0.7),
    editor: '.mu-roll-notes',
    before: () => tool('指针'),
  },
  {
    what: 'a controller',
    from: () => at('.mu-cc-cv', 0.1, 0.7),
    editor: '.mu-roll-notes',
    before: () => page.getByLabel('车道', { exact: true }).selectOption('弯音'),
  },
  {
    what: 'the pitch of a voice',
    from: () => note(),
    editor: '.mu-roll-notes',
    before: async () => {
      await page.getByRole('option', { name: /^Voice/ }).click({ position: { x: 20, y: 10 } });
      await page.locator('.mu-roll-body').press('p');
      await tool('铅笔');
    },
  },
  {
    what: 'a recorded note',
    from: async () => {
      const [{ x, y, w, h }] = await sung();
      return { x: x + w / 2, y: y + h / 2 };
    },
    editor: '.mu-blob-main',
    down: true,
    before: async () => {
      await page.getByRole('option', { name: /^Sung/ }).click({ position: { x: 20, y: 10 } });
      await page.getByRole('button', { name: '修音', exact: true }).click();
      // The notes of the recording may take a while to appear, and the drag needs the first of
      // them.
      await expect.poll(async () => (await sung()).length).toBe(2);
    },
  },
])('drags $what until Escape, and beyond the edge', async ({ from, editor = '.mu-lanes', down, before: open }) => {
  // Runs ahead of the snapshot, so that what it changes does not count as an effect of the drag.
  await open?.();
  const before = await state();
  const start = await from();
  // Goes sideways and down at once, so that things moving along either axis are caught.
  await drag(start, { x: start.x + 160, y: start.y + 30 });
  await page.keyboard.press('Escape');
  // The button is still held after Escape. Neither moving on nor letting go may bring the
  // cancelled drag back.
  await page.mouse.move(start.x + 170, start.y, { steps: 2 });
  await page.mouse.up();
  await pause();
  expect(await state()).toEqual(before);

  const { x, y, width, height } = (await page.locator(editor).boundingBox())!;
  const scrolled = editors[editor];
  const [left, top] = await scrolled();
  // Pixels scrolled since the start of the second drag, along the axis this row is about.
  const way = async () => (down ? (await scrolled())[1]! - top! : (await scrolled())[0]! - left!);
  // Stops 2 pixels inside the edge and stays there. The view has to go on scrolling by itself, as
  // no more moves are sent while the next line waits for 150 pixels.
  await drag(start, down ? { x: start.x, y: y + height - 2 } : { x: x + width - 2, y: start.y });
  await expect.poll(way).toBeGreaterThan(150);
  await page.mouse.up();
  await expect.poll(state).not.toEqual(before);
  // Letting go has to end the scrolling as well: 300 ms later the view is still at the same pixel.
  const reached = await way();
  await pause();
  expect(await way()).toBe(reached);

  // The wheel acts on what is under the pointer, so the pointer goes there first. Turning by the
  // difference brings the view back: started at 0 and now at 400, it turns by -400.
  await page.mouse.move(x + 20, y + 20);
  const [across, below] = await scrolled();
  await page.mouse.wheel(left! - across!, top! - below!);
  // A loop, the playhead or the punch range can change without the tables changing. Undo would
  // then take back an earlier edit instead, so the row ends here.
  if (JSON.stringify((await state()).tables) === JSON.stringify(before.tables)) return;
  await page.keyboard.press('Control+z');
  await expect.poll(async () => (await state()).tables).toEqual(before.tables);
});

it('follows one finger, whatever another does, until the system takes it away', async () => {
  // The table above ended in the pitch editor of another track, so the notes of Keys are brought
  // back first.
  await page.getByRole('button', { name: '钢琴卷帘', exact: true }).click();
  await page.locator(keys).click({ position: { x: 20, y: 10 } });
  const line = await page.context().newCDPSession(page);
  // A finger's id is its place in the list, so the first one stays 0 when a second joins. The end
  // and the cancel are sent with an empty list.
  const touch = (type: 'touchStart' | 'touchMove' | 'touchEnd' | 'touchCancel', ...fingers: Place[]) =>
    line.send('Input.dispatchTouchEvent', { type, touchPoints: fingers.map((place, id) => ({ ...place, id })) });
  const pitches = async () => Object.values((await state()).tables.notes).map(({ midiPitch }) => midiPitch);
  const before = await pitches();
  const from = await note();
  const to = { x: from.x, y: from.y + 30 };
  await touch('touchStart', from);
  await touch('touchMove', to);
  // The first drag is taken away by the system and the second begins at the same spot, so the
  // pitches compared below cover both.
  await touch('touchCancel');
  await touch('touchStart', from);
  await touch('touchMove', to);
  await touch('touchStart', to, { x: from.x + 200, y: from.y });
  await touch('touchMove', to);
  await pause();
  // Nothing has been written while the finger is down; the pitch changes once it is lifted.
  expect(await pitches()).toEqual(before);
  await touch('touchEnd');
  await expect.poll(pitches).not.toEqual(before);
});

// Each row has a place to drag, how many pixels down it goes (negative is up), and the key that
// takes it back while the button is still held.
it.each([
  ['the edge of a panel', '.mu-resize-row', -200, 'Escape'],
  ['a fader', '[data-strip=keys] .mu-mx-fader', 40, 'Control+z'],
  ['an effect', '[data-strip=keys] .mu-mx-insert', 60, 'Control+z'],
])('drags %s, and takes it back with a key', async (_, selector, way, key) => {
  await page.getByText('混音台', { exact: true }).click();
  // The edge of a panel changes nothing in the song, so the size of the lanes is compared along
  // with the tables.
  const all = async () => [(await state()).tables, await page.locator('.mu-lanes').boundingBox()];
  const before = await all();
  const from = await at(selector);
  const to = { x: from.x, y: from.y + way };
  await drag(from, to);
  await page.keyboard.press(key);
  await page.mouse.up();
  await pause();
  expect(await all()).toEqual(before);
  // The same drag without the key has to change something, or the check above would prove nothing.
  await drag(from, to);
  await page.mouse.up();
  await expect.poll(all).not.toEqual(before);
});

it('moves one end of a section, and leaves the other', async () => {
  const from = await at('[data-kind=section] .end');
  const { width } = (await page.locator('[data-kind=section]').boundingBox())!;
  // Bars 2 to 3 are two bars wide, so half the width is one bar and the end goes from 3 to 4.
  await drag(from, { x: from.x + width / 2, y: from.y });
  await page.mouse.up();
  const sections = async () => Object.values((await state()).tables.sections);
  await expect.poll(sections).toEqual([expect.objectContaining({ startBar: 2, endBar: 4 })]);
  // Looks again after a while, so that a late correction of either end would be noticed.
  await pause();
  expect(await sections()).toEqual([expect.objectContaining({ startBar: 2, endBar: 4 })]);
});

it('puts the playhead where the song can play on, and behind its end only to record', async () => {
  const shown = () => page.locator('.mu-place output').textContent();
  const click = async ({ x, y }: Place) => page.mouse.click(x, y);
  await click(await at('.mu-lanes', 0.3, 0.9));
  // Far more than the song is wide, so the view ends up at its right end. The click before has
  // left the pointer over the lanes.
  await page.mouse.wheel(1e6, 0);
  for (const place of [await at('.mu-rl-time', 0.9), await at('.mu-lanes', 0.9, 0.9)]) {
    // Starts from a bar in the 190s before each click, so that reading 200.1 shows a real move and
    // not what the last round left.
    await click(await at('.mu-rl-time', 0.1));
    await expect.poll(shown).toMatch(/^19/);
    await click(place);
    await expect.poll(shown).toBe('200.1');
  }
  // With a track armed, the same place on the ruler may lie behind the last bar. It is disarmed
  // again at the end.
  await page.locator(`${keys} .mu-arm`).click();
  await page.locator(`${keys} .mu-arm.on`).waitFor();
  await click(await at('.mu-rl-time', 0.9));
  await expect.poll(shown).toMatch(/^20[1-9]/);
  await page.locator(`${keys} .mu-arm`).click();
});

it('renames a track by a double click on its name', async () => {
  await page.locator(`${keys} .mu-th-name`).dblclick();
  await page.keyboard.type('Organ');
  await page.keyboard.press('Enter');
  await page.getByRole('option', { name: /^Organ/ }).waitFor();
});
