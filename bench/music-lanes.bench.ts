/*
 * Measures a large song in the application's window: opening it, scrolling, zooming, playing, and
 * showing an edit in two windows. Each row has a baseline from the same machine that does the
 * least such work needs: parsing the file, moving strips on a canvas, moving a line, an echo over
 * the socket. The steps build on each other: the last application opened stays for all that
 * follows, the view is brought near before scrolling is timed, and playing is stopped before the
 * edits.
 */
import type { OpenProject } from '@lumivane/core/music';
import type { Page } from 'playwright-core';
import {
  askEngine,
  askForPort,
  closeAll,
  createSandbox,
  plainBrowser,
  showMusic,
  startMusic,
} from '../tests/harness/index.ts';
import { largeSong } from './large-song.ts';
import { median, middleHalf, middlePair } from './measuring.ts';
import { framesOf, middleOfThree } from './pointer-frames.ts';

const VIEW = { width: 1480, height: 900 };
const STEPS = 120;

interface Frames {
  middle: number;
  longest: number;
}

async function wheelFrames(page: Page, turn: (step: number) => Promise<void>): Promise<Frames> {
  const frames = await framesOf(page, 'wheel', async () => {
    for (let step = 0; step < STEPS; step++) await turn(step);
  });
  return { middle: median(frames), longest: Math.max(...frames) };
}

/**
 * Sixty steps one way and sixty back, so that a run ends about where it began and the next one
 * starts from the same view. A scroll goes 1,800 pixels out and returns.
 */
const back = (step: number) => (step < STEPS / 2 ? 1 : -1);
const scroll = (page: Page) => wheelFrames(page, (step) => page.mouse.wheel(30 * back(step), 0));
async function zoom(page: Page): Promise<number> {
  // The wheel zooms only while the key is held. It has to be let go afterwards, or the next scroll
  // would zoom as well.
  await page.keyboard.down('Control');
  const { longest } = await wheelFrames(page, (step) => page.mouse.wheel(0, -20 * back(step)));
  await page.keyboard.up('Control');
  return longest;
}

/** Comes so near, at the song's beginning, that the wheel has something to scroll all its way. */
async function comeNear(page: Page): Promise<void> {
  await page.keyboard.down('Control');
  for (let step = 0; step < 4; step++) await page.mouse.wheel(0, -39);
  await page.keyboard.up('Control');
  // The strips beside which it is timed have their pictures too.
  await page.waitForTimeout(500);
  // Its times are dropped: it makes the first counted scroll pass over strips that have been shown
  // before.
  await scroll(page);
}

/** Forty prepared strips on one canvas, moved or stretched by the wheel. */
async function openStrips(): Promise<Page> {
  const page = await (await plainBrowser()).newPage({ viewport: VIEW });
  await page.setContent('<body style="margin:0"><canvas></canvas>');
  await page.evaluate(({ width, height }) => {
    const canvas = document.querySelector('canvas')!;
    Object.assign(canvas, { width, height });
    const context = canvas.getContext('2d')!;
    // Forty rows of 22 pixels take 880 of the window's 900, so all strips are in view and each is
    // drawn in every paint.
    const strips = Array.from({ length: 40 }, (_, row) => {
      const strip = new OffscreenCanvas(3000, 40);
      const inside = strip.getContext('2d')!;
      inside.fillStyle = `hsl(${row * 9} 60% 70%)`;
      inside.fillRect(0, 0, 3000, 40);
      return strip;
    });
    let x = 0;
    let scale = 1;
    const paint = () => {
      context.clearRect(0, 0, width, height);
      for (const [row, strip] of strips.entries()) context.drawImage(strip, x, row * 22, 3000 * scale, 20);
    };
    paint();
    window.addEventListener(
      'wheel',
      (event) => {
        // Without this the browser would zoom the whole page on Ctrl and wheel. It has an effect
        // only because the listener is registered as not passive.
        event.preventDefault();
        // A step of -20 stretches by exp(0.06), about 1.06; sixty of them come to about 37 times,
        // and the sixty back undo it.
        if (event.ctrlKey) scale *= Math.exp(-event.deltaY * 0.003);
        else x -= event.deltaX;
        requestAnimationFrame(paint);
      },
      { passive: false },
    );
  }, VIEW);
  // The wheel goes to what lies under the pointer, so the pointer has to be over the canvas before
  // the first step.
  await page.mouse.move(700, 300);
  return page;
}

/** Seconds of processor time that the page's process takes in a while. */
async function processorTime(page: Page, milliseconds: number): Promise<number> {
  const session = await page.context().newCDPSession(page);
  await session.send('Performance.enable');
  const read = async () => {
    const { metrics } = await session.send('Performance.getMetrics');
    return metrics.find(({ name }) => name === 'ProcessTime')!.value;
  };
  // The figure counts up from the start of the process, so only the difference between two
  // readings tells what this while has cost.
  const before = await read();
  await page.waitForTimeout(milliseconds);
  const used = (await read()) - before;
  await session.detach();
  return used;
}

/**
 * One line that moves in every frame, as the baseline for playing. At 50 pixels a second it begins
 * anew after 28 seconds.
 */
async function openLine(): Promise<Page> {
  const page = await (await plainBrowser()).newPage({ viewport: VIEW });
  await page.setContent('<i style="position:fixed;inset:0 auto 0 0;width:1px;background:red;will-change:transform">');
  await page.evaluate(() => {
    const line = document.querySelector('i')!;
    requestAnimationFrame(function move(now) {
      line.style.transform = `translateX(${(now / 20) % 1400}px)`;
      requestAnimationFrame(move);
    });
  });
  return page;
}

const EDITS = 40;
/** So long the debugger is silent after an edit: what it asks and is told would keep the pages from showing it. */
const SILENCE_MS = 50;

/** Tells when a name stands among the heads of the tracks, by a clock that all windows share. */
const watchHeads = (page: Page, name: string) =>
  page.evaluateHandle(
    (wanted) => ({
      shown: new Promise<number>((done) => {
        // The heads have to be there already. A name is noticed only when something changes
        // beneath them, so the watch must be set before the edit is sent.
        const heads = document.querySelector('.mu-heads')!;
        const observer = new MutationObserver(() => {
          if (!heads.textContent.includes(wanted)) return;
          observer.disconnect();
          done(performance.timeOrigin + performance.now());
        });
        observer.observe(heads, { subtree: true, childList: true, characterData: true });
      }),
    }),
    name,
  );

/** Milliseconds from an edit until all windows show it, and of an echo over the socket that it takes. */
async function editEverywhere(windows: Page[], path: string): Promise<{ shown: number; echo: number }> {
  const [page] = windows as [Page];
  await askForPort(page);
  await page.waitForFunction(() => window.enginePorts.length > 0);
  const { project } = await askEngine<OpenProject>(page, 'project.open', { path });
  const shown: number[] = [];
  const echoes: number[] = [];
  for (let edit = 0; edit < EDITS; edit++) {
    // The full stop closes the number: without it, `Edit 1` would also be found in `Edit 10`.
    const name = `Edit ${edit}.`;
    const watches = await Promise.all(windows.map((each) => watchHeads(each, name)));
    // Asked for now but awaited only after the edit, so that the debugger's questions are already
    // with the pages before the clock starts.
    const times = Promise.all(watches.map((watch) => watch.evaluate((watching) => watching.shown)));
    const { began, echo } = await page.evaluate(
      async ([params, silence]) => {
        const { ask } = window.enginePorts.at(-1)!;
        const asked = performance.now();
        await ask('host.ping');
        // The end of the echo is also the beginning of the edit, so both are taken under the same
        // load. The answer to the edit isn't awaited, since what counts is when the windows show
        // it.
        const now = performance.now();
        void ask('project.transact', params);
        await new Promise((done) => setTimeout(done, silence));
        return { began: performance.timeOrigin + now, echo: now - asked };
      },
      [{ project, commands: [{ cmd: 'updateTrack', trackId: 't0', name }] }, SILENCE_MS] as const,
    );
    // The slowest window counts: if one shows the name after 12 ms and the other after 15, the
    // edit took 15.
    shown.push(Math.max(...(await times)) - began);
    echoes.push(echo);
  }
  return { shown: middleHalf(shown), echo: middleHalf(echoes) };
}

/**
 * Milliseconds from the click that `act` makes until the lanes are painted, by the page's own clock: from outside it is
 * asked only now and then.
 */
async function timeToLanes(page: Page, act: () => Promise<void>): Promise<number> {
  // The promise is wrapped in an object because `evaluateHandle` would wait for a bare one, and
  // `act` would never get its turn.
  const watch = await page.evaluateHandle(() => ({
    time: new Promise<number>((done) => {
      let clicked = 0;
      const onClick = ({ timeStamp }: Event) => {
        clicked = timeStamp;
      };
      window.addEventListener('click', onClick, { capture: true, once: true });
      // The observer is called before the browser goes on to its next task. A message makes a task
      // of its own, without the least delay that a timer may have, and the time is taken there.
      const painted = new MessageChannel();
      painted.port1.onmessage = () => done(performance.now() - clicked);
      const observer = new MutationObserver(() => {
        if (!document.querySelector('.mu-lanes[data-painted]')) return;
        observer.disconnect();
        painted.port2.postMessage(null);
      });
      // The whole document is watched, as the lanes may not exist yet. The attribute filter alone
      // turns on the watching of attributes.
      const options = { subtree: true, childList: true, attributeFilter: ['data-painted'] };
      observer.observe(document, options);
    }),
  }));
  await act();
  return watch.evaluate(({ time }) => time);
}

const STARTS = 5;
/** Of scrolling and zooming, by turns with the bare page. */
const ROUNDS = 7;
const PLAYS = 3;

/** Starts the application and opens the song there; gives how long that took, and how long its file takes to be parsed. */
async function openSong({ name, files }: Awaited<ReturnType<typeof largeSong>>) {
  const sandbox = createSandbox();
  sandbox.write(Object.fromEntries(Object.entries(files).map(([file, content]) => [`songs/${file}`, content])));
  const path = sandbox.path(`songs/${name}`);
  const app = await startMusic({ song: false, sandbox, answers: [[path]] });
  const { page } = app;
  // Parsed in the same page and before the song is opened, so that the same engine does both. The
  // text is handed over before the clock starts.
  const parsing = await middleOfThree(() =>
    page.evaluate((json) => {
      const began = performance.now();
      JSON.parse(json);
      return performance.now() - began;
    }, new TextDecoder().decode(files[name]!)),
  );
  const opening = await timeToLanes(page, () => page.getByRole('button', { name: '打开工程…' }).click());
  return { app, path, times: [opening, parsing] as [number, number] };
}

export default async function* musicLanesBench() {
  try {
    const song = await largeSong();
    const openings: [number, number][] = [];
    // Starts at 1, so four applications are opened and closed here. The fifth opening gives the
    // last pair, and its window serves all later rows.
    for (let start = 1; start < STARTS; start++) {
      const { app, times } = await openSong(song);
      openings.push(times);
      await app.close();
    }
    const { app, path, times } = await openSong(song);
    const { page, newWindow } = app;
    const name = 'opening a song of 20,000 notes until its lanes are painted, against parsing its file';
    yield { name, ...middlePair([...openings, times]), unit: 'ms', aim: 4 };

    const lanes = (await page.locator('.mu-lanes').boundingBox())!;
    // Puts the pointer over the lanes, which then get the wheel. The zoom after it isn't counted.
    await page.mouse.move(lanes.x + 100, lanes.y + 150);
    await zoom(page);
    await comeNear(page);
    const bare = await openStrips();
    const scrolls: [Frames, Frames][] = [];
    const zooms: [number, number][] = [];
    // One after the other, never both at once, so that neither page takes time from the other's
    // frames.
    while (scrolls.length < ROUNDS) scrolls.push([await scroll(page), await scroll(bare)]);
    while (zooms.length < ROUNDS) zooms.push([await zoom(page), await zoom(bare)]);
    // The round is chosen for each figure by itself, so the two rows may come from different
    // rounds.
    const scrolling = (part: keyof Frames) => middlePair(scrolls.map(([ours, plain]) => [ours[part], plain[part]]));
    yield { name: 'a frame of scrolling 40 tracks', ...scrolling('middle'), unit: 'ms', aim: 1.1 };
    yield { name: 'its longest', ...scrolling('longest'), unit: 'ms', aim: 2 };
    yield { name: 'the longest frame of zooming', ...middlePair(zooms), unit: 'ms', aim: 2 };

    await page.keyboard.press('Space');
    // Waits until the place shown has left its first number, so that the measuring begins while
    // the song is playing.
    await page.waitForFunction(() => /^[2-9]/.test(document.querySelector('.mu-place output')?.textContent ?? ''));
    const line = await openLine();
    const plays: [number, number][] = [];
    // Here both pages are measured in the same ten seconds, unlike the frames: processor time is
    // counted for each process by itself. The song plays on through all three.
    while (plays.length < PLAYS)
      plays.push(await Promise.all([processorTime(page, 10_000), processorTime(line, 10_000)]));
    const playing = 'processor time of the page in ten seconds of playing';
    yield { name: playing, ...middlePair(plays), unit: 's', aim: 1.3 };
    // The same key stops the playing, which would otherwise weigh on the times of the edits.
    await page.keyboard.press('Space');

    const other = await newWindow();
    await showMusic(other);
    // The second window needs its view of the song before the watches can be set in it.
    await other.locator('.mu-lanes[data-painted]').waitFor();
    const { shown, echo } = await editEverywhere([page, other], path);
    await other.close();
    const editing = 'an edit until all windows show it, against an echo over the same socket';
    yield { name: editing, value: shown, baseline: echo, unit: 'ms', aim: 3 };
  } finally {
    await closeAll();
  }
}
