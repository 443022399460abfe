/*
 * Edits handwriting that is already on a page: erases it whole or in part, moves it with the
 * lasso, undoes and redoes, and fills and resizes bands. Input goes in as pen, touch, keyboard and
 * mouse events, and the outcome is mostly read from the stored file, polled because saving follows
 * the input with a delay. `boxes` brings strokes down to whole hundredths of the page's width, so
 * a stroke's place compares as four small integers.
 */
import { execFileSync } from 'node:child_process';
import { type Stroke, strokeBounds } from '@lumivane/core/ink';
import sharp from 'sharp';
import { expect, it, onTestFinished, vi } from 'vitest';
import { needPeer } from '../harness/index.ts';
import { book } from '../pdf/documents.ts';
import { handOn, line, type Point, printed, strokesOn, wordsOf } from './hand.ts';
import { exportSource, notebook, patient, press, SLOW, start, turnedPages } from './steps.ts';

vi.setConfig({ testTimeout: SLOW });

/**
 * `pts` is flat, three numbers to a point: x, y and pressure. So this is a level stroke from 0.2
 * to 0.4, and at a height of 0.3 `boxes` gives [20, 30, 40, 30].
 */
const across = (id: string, y: number) => ({ id, tool: 'pen', color: 'red', size: 0.01, pts: [0.2, y, 1, 0.4, y, 1] });
/** In hundredths of the page's width. */
const boxes = (ink: Stroke[]) => ink.map((stroke) => strokeBounds(stroke).map((edge) => Math.round(edge * 100)));
/**
 * One step to a side sends just the four corners. The left side stays open, and the lasso has to
 * close it.
 */
const around = (left: number, top: number, right: number, bottom: number): Point[] => [
  ...line([left, top], [right, top], 1),
  ...line([right, bottom], [left, bottom], 1),
];

it('writes, erases and moves what is in sight on a page with a fold and a band', async () => {
  // Folds and bands measure in fractions of the page's height, strokes in its width. On this page,
  // 4/3 as high as wide, the fold hides 0.2 to 0.6 and the band sits at 0.8. So the stroke at 0.3
  // is hidden, and the one at 0.7 shows between fold and band.
  const annotations = {
    ink: [across('above', 0.1), across('folded', 0.3), across('below', 0.7)].map((one) => ({ ...one, page: 1 })),
    folds: [{ id: 'f', page: 1, y0: 0.15, y1: 0.45 }],
    bands: [{ id: 'b', page: 1, at: 0.6, h: 0.075, kind: 'text', text: 'Between' }],
  };
  const { page, stored } = await start({ 'p.pdf': await turnedPages(0), '.p.pdf.ink': JSON.stringify(annotations) });
  await page.locator('.pdf-fold').waitFor();
  await press(page, '手写');
  const hand = await handOn(page.locator('.pdf-page'));
  // The fold and the band split the page into three sheets. Their offsets are measured on the
  // screen and not worked out from the annotations, so whatever room the fold's mark takes is
  // counted in.
  const [first, ...others] = await page
    .locator('.pdf-sheet')
    .evaluateAll((sheets) => sheets.map((sheet) => sheet.getBoundingClientRect().toJSON() as DOMRect));
  /** Where a height of the page shows: below the fold, and below the band too. */
  const [middle, low] = others.map((sheet) => (y: number) => y + (sheet.top - first!.top) / first!.width);
  const ink = () => boxes(JSON.parse(stored('.p.pdf.ink')).ink);
  const folded = [20, 30, 40, 30];

  // One stroke that starts above the band and ends below it. The stored heights, 75 to 90, leave
  // the band's own height out.
  await hand.write(line([0.7, middle!(0.75)], [0.7, low!(0.9)]));
  await expect.poll(() => ink().at(-1), patient).toEqual([70, 75, 70, 90]);
  await press(page, '橡皮');
  // On its way down the eraser meets the strokes at 0.1 and 0.7. The folded one at 0.3 has the
  // same x but is out of sight, so it must stay.
  await hand.write(line([0.3, 0.05], [0.3, middle!(0.75)]));
  await expect.poll(ink, patient).toEqual([folded, [70, 75, 70, 90]]);
  await press(page, '撤销');
  // A single undo brings back both strokes that the one movement erased.
  await expect.poll(() => ink().length, patient).toBe(4);

  await press(page, '套索');
  // The loop ends at 0.65, short of the stroke at 0.7, and spans the fold, whose stroke must not
  // be picked up.
  await hand.write(around(0.1, 0.05, 0.5, middle!(0.65)));
  // Dragging from 0.1 to 0.85 crosses the fold and the band, yet the stroke lands at 85 in the
  // page's own heights.
  await hand.write(line([0.3, 0.1], [0.3, low!(0.85)]));
  await expect.poll(() => ink().slice(0, 2), patient).toEqual([[20, 85, 40, 85], folded]);
  // The moved stroke is still selected, so Delete takes that one and leaves the folded one as the
  // first.
  await page.keyboard.press('Delete');
  await expect.poll(() => ink()[0], patient).toEqual(folded);
});

it('erases a part of a stroke, keeps what is dragged on its page, and reads a boxed area', async () => {
  const { page, model, stored } = await start({ 'n.inkbook': notebook });
  model.reply('Read in the box');
  const hand = await handOn(page.locator('.ink-paper'));
  const ink = () => boxes(JSON.parse(stored('n.inkbook')).pages[0].ink);
  await hand.write(line([0.1, 0.3], [0.9, 0.3]));
  await press(page, '橡皮');
  // In this mode the eraser cuts a stroke instead of removing it: the line from 10 to 90 becomes
  // two, with a gap at 50.
  await page.getByText('擦局部').click();
  await hand.write(line([0.5, 0.2], [0.5, 0.4]));
  await expect.poll(ink, patient).toEqual([
    [10, 30, 49, 30],
    [51, 30, 90, 30],
  ]);
  await press(page, '套索');
  await hand.write(around(0.05, 0.2, 0.5, 0.4));
  // The drag asks for 1.3 widths to the right, far off the paper. The piece, 39 wide, stops at the
  // edge with 60 to 99, while the 0.2 downwards is carried out in full.
  await hand.write(line([0.3, 0.3], [1.6, 0.5]));
  await expect.poll(() => ink()[0], patient).toEqual([60, 50, 99, 50]);
  await page.keyboard.press('Control+z');
  await expect.poll(() => ink()[0], patient).toEqual([10, 30, 49, 30]);
  await page.keyboard.press('Control+Shift+z');
  await expect.poll(() => ink()[0], patient).toEqual([60, 50, 99, 50]);

  await press(page, '框选');
  await hand.write(line([0.45, 0.25], [0.95, 0.35]));
  await page.getByRole('button', { name: '识别为文字' }).waitFor();
  // Enter takes the offered recognition, and the reply set at the start comes back as a card.
  await page.keyboard.press('Enter');
  await page.locator('.map-node').getByText('Read in the box').waitFor();
});

it('shows a whiteboard with its items, zooms about two fingers and stays still under a resting hand', async () => {
  const items = [{ id: 'i', kind: 'sticky', x: 3, y: 3, w: 0.2, h: 0.2, data: { text: 'A note' } }];
  const { page } = await start({ 'c.inkcanvas': JSON.stringify({ ink: [], items }) });
  const [stage, note] = [page.locator('.ink-stage'), page.locator('.board-item', { hasText: 'A note' })];
  await page.locator('.ink-world:not(.moving) .ink-layer[data-tool]').waitFor({ state: 'attached' });
  const { x, width, height } = (await stage.boundingBox())!;
  // handOn measures both directions in widths of the element, so half the stage's height has to be
  // converted.
  const y = height / width / 2;
  const hand = await handOn(stage);
  // The fingers go from 0.2 to 0.4 apart around the middle of the stage, which doubles the scale
  // and leaves the centre where it is.
  await hand.touch(line([0.4, y], [0.3, y]), line([0.6, y], [0.7, y]));
  await page.locator('.ink-world:not(.moving)').waitFor({ state: 'attached' });
  const zoomed = (await note.boundingBox())!;
  // With -1 digits closeTo allows a difference of just under 5 pixels.
  expect([zoomed.width, zoomed.x + zoomed.width / 2]).toEqual([400, x + width / 2].map((n) => expect.closeTo(n, -1)));

  const session = await page.context().newCDPSession(page);
  const palm = (type: 'touchStart' | 'touchMove', top: number) =>
    session.send('Input.dispatchTouchEvent', { type, touchPoints: [{ x: x + width / 2, y: top }] });
  await palm('touchStart', 400);
  // Halfway through the stroke the resting palm slides 70 pixels. The note must stay exactly where
  // it was, and the pen's stroke must be the one that is there.
  await hand.write(line([0.2, 0.2], [0.6, 0.2]), () => palm('touchMove', 470));
  expect([await strokesOn(page), await note.boundingBox()]).toEqual([1, zoomed]);
  await page.keyboard.press('-');
  await page.locator('.ink-reader').getByText('160%').waitFor();
});

it.runIf(process.platform === 'linux')('undoes the last stroke, also one that a full disk held back', async () => {
  // 20,000 points of three numbers make this stroke alone more than 500 kB in the file.
  const old = { ...across('old', 0.9), pts: Array(60_000).fill(0.912345) };
  const large = JSON.stringify({ v: 1, aspect: Math.SQRT2, pages: [{ id: 'p', bg: 'blank', ink: [old] }] });
  const { page, process: main, kill, stored, storedStrokes } = await start({ 'n.inkbook': large });
  onTestFinished(kill);
  // The colon at the end sets the soft limit alone. The hard one stays as it was, so the limit can
  // be raised again later.
  const limitFiles = (size: string) => execFileSync('prlimit', [`--pid=${main.pid}`, `--fsize=${size}:`]);
  await page.locator('.ink-layer[data-tool]').waitFor();
  const hand = await handOn(page.locator('.ink-paper'));
  await hand.write(line([0.1, 0.3], [0.9, 0.3]));
  await expect.poll(() => storedStrokes('n.inkbook'), patient).toBe(2);
  // The limit falls while the pen is down, after the first stroke was saved, so this stroke is the
  // one held back.
  await hand.write(line([0.1, 0.4], [0.9, 0.4]), async () => limitFiles('100'));
  await page.getByText('这个磁盘放不下这么大的文件').waitFor();
  limitFiles('unlimited');
  await press(page, '撤销');
  // Waiting for this mark shows that the undo has reached the disk. The old stroke is then
  // skipped, and of the two new ones only the first, at 30, is left.
  await expect.poll(() => stored('n.inkbook'), patient).toContain('"deleted"');
  expect(boxes(JSON.parse(stored('n.inkbook')).pages[0].ink).slice(1)).toEqual([[10, 30, 90, 30]]);
});

it('makes room in a band for a pasted picture, and exports a locked PDF with all that its bands hold', async (test) => {
  needPeer(test, 'pdftoppm');
  const bands = [{ id: 'b', page: 1, at: 0.1, h: 0.05, kind: 'text' }];
  const { page, file, stored } = await start({
    'p.pdf': await book(1, 'secret'),
    '.p.pdf.ink': JSON.stringify({ bands }),
  });
  await page.locator('input[type=password]').fill('secret');
  await page.keyboard.press('Enter');
  await page.locator('.pdf-band-text').click();
  const png = await sharp({ create: { width: 1200, height: 300, channels: 3, background: '#00f' } })
    .png()
    .toBuffer();
  // The paste event is built inside the page, where the bytes arrive as a plain array, because a
  // Buffer does not survive the way into the browser as such.
  await page.getByRole('textbox', { name: '文字留白' }).evaluate(
    (field, bytes) => {
      const clipboardData = new DataTransfer();
      clipboardData.items.add(new File([new Uint8Array(bytes)], 'a.png', { type: 'image/png' }));
      field.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }));
    },
    [...png],
  );
  const band = () => JSON.parse(stored('.p.pdf.ink')).bands[0];
  await expect.poll(() => band().text, patient).toMatch(/^!\[\]\(assets\/.+\.png\)$/);
  await page.keyboard.type('\n\nPostscript');
  await page.keyboard.press('Escape');
  await page.locator('.pdf-band img[src]').waitFor();
  const [picture, frame] = await Promise.all(
    ['.pdf-band img', '.pdf-band'].map((one) => page.locator(one).boundingBox()),
  );
  // The band began at 0.05 and must have grown, as the picture now ends inside its frame.
  expect(picture!.y + picture!.height).toBeLessThan(frame!.y + frame!.height);

  await page.locator('.pdf-band-edge').hover();
  await page.mouse.down();
  // The edge is dragged to above the band's top, which would make its height negative; it stops at
  // 0.03.
  await page.mouse.move(frame!.x + 50, frame!.y - 20, { steps: 4 });
  await page.mouse.up();
  await expect.poll(() => band().h, patient).toBe(0.03);
  await exportSource(page, 'p.pdf', '导出带批注的 PDF…');
  // The picture must be printed although the band was just made that low. No password is passed to
  // the tool, so the export of the locked file has to open without one.
  expect((await printed(file, 1, 72)).colorAt(0.5, 0.33)).toEqual([0, 0, expect.closeTo(255, -1)]);
  expect(wordsOf(file)).toContain('Postscript');
});
