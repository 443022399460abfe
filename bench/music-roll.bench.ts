/*
 * Yields two figures of the piano roll: the longest frame while a quarter of its notes is dragged,
 * against rectangles on a bare canvas, and the time from a pencil stroke to the drawn note,
 * against an engine round trip plus one frame. Two windows share the work. One shows the roll and
 * receives the pointer, the other holds the engine port and writes the tracks. Each track must be
 * written before the first window can choose it, and every drag has to leave the view as it found
 * it, because it is repeated nine times.
 */
import type { OpenProject } from '@lumivane/core/music';
import type { Page } from 'playwright-core';
import { askEngine, askForPort, closeAll, startMusic } from '../tests/harness/index.ts';
import { median } from './measuring.ts';
import { longestFrame, middleOfNine } from './pointer-frames.ts';

const NOTES = 2000;
const DRAGGED = 500;
const BARS = 8;
const FRAME = 1000 / 60;
const WRITTEN = 15;
/**
 * Milliseconds for which a hand holds the pencil down, at least. What the press itself causes is over by then. The page
 * answers a press at the beginning of a frame: after one and the same time, the pencil would always be let go at the same
 * moment of a later one, just after its beginning.
 */
const HELD = 60;
/**
 * Spreads the strokes evenly over one frame: each is held 1.1 ms longer than the one before, from
 * 60 ms for note 0 to about 75.6 ms for note 14.
 */
const heldFor = (note: number) => HELD + (note * FRAME) / WRITTEN;

interface DrawnNote {
  id: string;
  rect: { x: number; y: number; w: number; h: number };
}
/**
 * What the benchmark needs from the roll's element. It is reached by a cast, so a change in the
 * element shows only when this runs.
 */
type RollElement = HTMLElement & {
  describe(): DrawnNote[];
  debug(): { pending: number; scrollY: number; originTick: number; pxPerTick: number };
};

/** All notes on screen at once, the first 500 of them in bar 1 and 2. */
const song = (trackId: string) => [
  { cmd: 'addTrack', track: { id: trackId, name: 'Many', kind: 'instrument' } },
  {
    cmd: 'writeBarClip',
    trackId,
    startBar: 1,
    endBar: BARS,
    bars: Array.from({ length: BARS }, (_, bar) => ({
      barNumber: bar + 1,
      notes: Array.from({ length: NOTES / BARS }, (_, note) => ({
        onsetTickInBar: Math.floor(note / 10) * 150,
        durationTicks: 120,
        midiPitch: 55 + (note % 10),
      })),
    })),
  },
];

/**
 * The answer is copied out of the page, so it is a snapshot that later scrolling does not change.
 */
const stateOf = (page: Page) => page.locator('.mu-roll-body').evaluate((roll) => (roll as RollElement).debug());

/**
 * Draws a selection over the first two bars, drags one of the selected notes and with it the rest,
 * then gives up the drag and scrolls back.
 */
async function dragNotes(page: Page): Promise<number> {
  const before = await stateOf(page);
  const area = (await page.locator('.mu-roll-notes').boundingBox())!;
  await page.keyboard.press('Escape');
  // The song fills the width but for 24 pixels.
  const twoBars = (area.width - 24) / 4;
  // Two of eight bars are a quarter of the song's width. In an area 1,430 wide they end at 351.5,
  // and the selection starts 4 pixels before that, to leave out the first notes of bar 3.
  await page.mouse.move(area.x + twoBars - 4, area.y + area.height - 23);
  await page.mouse.down();
  await page.mouse.move(area.x + 1, area.y + 23, { steps: 3 });
  await page.mouse.up();
  // Also a check: if the selection caught another number of notes, this wait fails and no figure
  // is yielded.
  await page.getByText(`选中 ${DRAGGED} 个音符`).waitFor();
  // The note taken must be one of the selected ones, or the drag would not move all 500. Its
  // rectangle is relative to the notes' area, whose corner is added below.
  const { x, y, w, h } = await page
    .locator('.mu-roll-body')
    .evaluate((roll) => (roll as RollElement).describe()[20]!.rect);
  const longest = await longestFrame(page, area.x + x + w / 2, area.y + y + h / 2);
  // Comes before the release, since the next run selects by the same places and counts on the
  // notes still being there.
  await page.keyboard.press('Escape');
  await page.mouse.up();
  // The pointer has gone beyond the edges, and the view with it.
  const { scrollY, originTick, pxPerTick } = await stateOf(page);
  await page.mouse.move(area.x + 200, area.y + 50);
  // Ticks become pixels: if the view has moved on by 480 ticks at 0.05 pixels each, the wheel
  // turns by -24. The pointer must already be over the roll.
  await page.mouse.wheel((before.originTick - originTick) * pxPerTick, before.scrollY - scrollY);
  return longest;
}

/** As many rectangles on a bare canvas, of which as many follow the pointer. */
async function dragRectangles(page: Page): Promise<number> {
  await page.setContent('<canvas width="1430" height="170">');
  await page.evaluate(
    ([notes, dragged]) => {
      const context = document.querySelector('canvas')!.getContext('2d')!;
      let at = 0;
      const draw = () => {
        context.clearRect(0, 0, 1430, 170);
        // Ten notes to a column, columns 7 pixels apart: note 1,999 is drawn at 199 * 7 = 1,393.
        // The first 500, which are columns 0 to 49, are shifted by the pointer's x.
        for (let note = 0; note < notes; note++)
          context.fillRect(Math.floor(note / 10) * 7 + (note < dragged ? at : 0), (note % 10) * 14, 6, 13);
      };
      window.onpointermove = ({ clientX }) => {
        at = clientX;
        requestAnimationFrame(draw);
      };
      draw();
    },
    [NOTES, DRAGGED] as const,
  );
  const longest = await longestFrame(page, 500, 100);
  await page.mouse.up();
  return longest;
}

/** Milliseconds from letting go of the pencil until the song's own note is drawn. */
async function writeNote(page: Page, x: number, y: number, held: number): Promise<number> {
  // The promise is wrapped in an object on purpose. Returned by itself it would be awaited here,
  // and the click that fulfils it would never come.
  const seen = await page.locator('.mu-roll-body').evaluateHandle((roll) => {
    // Both are called without their element below, so they must not depend on `this`.
    const { describe, debug } = roll as RollElement;
    const before = describe().length;
    return {
      time: new Promise<number>((done) => {
        let released = 0;
        // Listens in the capture phase and takes the event's own timestamp, so that handlers in
        // the page do not shorten the measured time.
        window.addEventListener(
          'pointerup',
          ({ timeStamp }) => {
            released = timeStamp;
          },
          { capture: true, once: true },
        );
        requestAnimationFrame(function look() {
          // A further note is not enough while anything is pending. The timeout puts the end of
          // the measurement after the frame's drawing, as animation callbacks run before it.
          if (released && debug().pending === 0 && describe().length > before)
            setTimeout(() => done(performance.now() - released));
          else requestAnimationFrame(look);
        });
      }),
    };
  });
  await page.mouse.click(x, y, { delay: held });
  return seen.evaluate(({ time }) => time);
}

export default async function* musicRollBench() {
  try {
    const { page, newWindow } = await startMusic();
    const other = await newWindow();
    await askForPort(other);
    await other.waitForFunction(() => window.enginePorts.length > 0);
    const [{ path }] = await other.evaluate(() => window.kq.music.list());
    const { project } = await askEngine<OpenProject>(other, 'project.open', { path });
    await askEngine(other, 'project.transact', { project, commands: song('many') });
    await page.getByRole('option', { name: /^Many/ }).click();
    await page.waitForTimeout(1500);
    const drag = await middleOfNine(() => dragNotes(page));
    const bare = await page.context().newPage();
    const baseline = await middleOfNine(() => dragRectangles(bare));
    await bare.close();
    yield { name: 'longest frame while 500 of 2,000 notes are dragged', value: drag, baseline, unit: 'ms', aim: 1.5 };

    // Four bars without notes, so that the pencil meets none but its own.
    const clip = { cmd: 'writeBarClip', trackId: 'few', startBar: 1, endBar: 4, bars: [] };
    const commands = [{ cmd: 'addTrack', track: { id: 'few', name: 'Few', kind: 'instrument' } }, clip];
    await askEngine(other, 'project.transact', { project, commands });
    await page.getByRole('option', { name: /^Few/ }).click();
    await page.getByRole('button', { name: '铅笔' }).click();
    await page.waitForTimeout(500);
    const area = (await page.locator('.mu-roll-notes').boundingBox())!;
    const written: number[] = [];
    // Strokes are 80 pixels apart, the last one 1,150 from the left edge, so none lands on the
    // same place as an earlier one.
    for (let note = 0; note < WRITTEN; note++)
      written.push(await writeNote(page, area.x + 30 + note * 80, area.y + 40 + (note % 5) * 15, heldFor(note)));
    // Timed inside the window, so that the way between the test and the browser does not count.
    // Each trip sets a new title and thus really changes the song.
    const trips = await other.evaluate(async (project) => {
      const times: number[] = [];
      for (let trip = 0; trip < 15; trip++) {
        const began = performance.now();
        const commands = [{ cmd: 'setMetadata', title: `Trip ${trip}` }];
        await window.enginePorts.at(-1)!.ask('project.transact', { project, commands });
        times.push(performance.now() - began);
      }
      return times;
    }, project);
    const name = 'from the pencil to the written note, against a round trip to the engine and one frame';
    yield { name, value: median(written), baseline: median(trips) + FRAME, unit: 'ms', aim: 1 };
  } finally {
    await closeAll();
  }
}
