/*
 * Follows handwriting from the pen to the stored file and on to the exported PDF, including two
 * windows on one page, a full disk and a damaged file. Strokes are counted on the screen and in
 * the file, with polling, since saving and drawing come after the input. Exports are turned into
 * pixels or plain text by the Poppler tools behind `printed` and `wordsOf`, then compared with the
 * screen or with known colours and words. Other tests cover canvases, recognition by a model that
 * answers from the test, and highlights with their notes.
 */
import { execFileSync } from 'node:child_process';
import { readdirSync } from 'node:fs';
import { utils, write } from '@e965/xlsx';
import { expect, it, onTestFinished } from 'vitest';
import { openBook } from '../harness/book.ts';
import { needPeer } from '../harness/index.ts';
import { handOn, line, type Point, pictureOf, printed, strokesOn, wordsOf } from './hand.ts';
import { exportSource, letFingersWrite, notebook, patient, press, SLOW, start, turnedPages } from './steps.ts';

it(
  'keeps what a pen writes and erases in a new notebook, and prints it as it shows',
  async (test) => {
    needPeer(test, 'pdftoppm');
    const { page, file, storedStrokes } = await start({ 'a.md': '# A' });
    await page.getByRole('region', { name: '原文' }).getByRole('button', { name: '新建', exact: true }).click();
    await page.getByRole('menuitem', { name: '新建手写笔记' }).click();
    // The slash cannot stand in a file name; the notebook is stored as a-b.inkbook.
    await page.getByRole('textbox', { name: '名字' }).fill('a/b');
    await page.getByText('空白纸').click();
    await press(page, '创建');
    const paper = page.locator('.ink-paper');
    const hand = await handOn(paper);
    await press(page, '粗笔画');
    // The pressure rises from 0.05 to 1, so the line grows thicker to the right, which is measured
    // further down.
    await hand.write(line([0.1, 0.2, 0.05], [0.9, 0.3, 1]));
    await hand.write(line([0.1, 0.5], [0.9, 0.5]));
    await press(page, '荧光笔');
    await hand.write(line([0.1, 0.7], [0.9, 0.7]));
    await press(page, '橡皮');
    // At x 0.5 the first stroke is at height 0.25, the only one between 0.1 and 0.35. Two of three
    // are left until the undo.
    await hand.write(line([0.5, 0.1], [0.5, 0.35]));
    await expect.poll(() => storedStrokes('a-b.inkbook'), patient).toBe(2);
    await press(page, '撤销');
    await expect.poll(() => strokesOn(page), patient).toBe(3);
    // Now the middle stroke goes, so the thickening one and the highlighter remain for the
    // comparison.
    await hand.write(line([0.5, 0.45], [0.5, 0.55]));
    await expect.poll(() => storedStrokes('a-b.inkbook'), patient).toBe(2);

    // After the reload all that shows comes from the file.
    await page.reload();
    await expect.poll(() => strokesOn(page), patient).toBe(2);
    const box = (await paper.boundingBox())!;
    const shown = await pictureOf(await page.screenshot({ clip: { ...box, height: box.width * 0.8 } }));
    await exportSource(page, 'a-b.inkbook');
    // This resolution makes a page 210 mm wide exactly as wide in pixels as the screenshot: 827
    // pixels give about 100 dpi. The two pictures can then be compared pixel by pixel.
    const print = await printed(file, 1, (shown.width * 25.4) / 210);
    // In three columns the amount of black and the height of its middle must agree. The range ends
    // at 0.6, above the highlighter at 0.7.
    for (const x of [0.15, 0.5, 0.85]) {
      const [one, other] = [shown.inkAt(x, 0.1, 0.6), print.inkAt(x, 0.1, 0.6)];
      expect(Math.abs(one.amount - other.amount)).toBeLessThan(0.8);
      expect(Math.abs(one.middle - other.middle)).toBeLessThan(1.5);
    }
    expect(shown.inkAt(0.85, 0.1, 0.6).amount).toBeGreaterThan(2 * shown.inkAt(0.15, 0.1, 0.6).amount);
    for (const picture of [shown, print])
      expect(picture.colorAt(0.5, 0.7)).toEqual([254, 236, 153].map((value) => expect.closeTo(value, -1)));
  },
  SLOW,
);

it(
  'draws nothing with a finger while the pen is down',
  async () => {
    const { page } = await start({ 'n.inkbook': notebook });
    await letFingersWrite(page);
    const hand = await handOn(page.locator('.ink-paper'));
    // The finger's whole way falls between two points of the pen. The same way draws a stroke
    // below, once the pen is up.
    await hand.write(line([0.1, 0.2], [0.9, 0.2]), () => hand.touch(line([0.2, 0.6], [0.8, 0.5])));
    expect(await strokesOn(page)).toBe(1);
    await hand.touch(line([0.2, 0.6], [0.8, 0.5]));
    await expect.poll(() => strokesOn(page), patient).toBe(2);
  },
  SLOW,
);

it.for([
  { source: 'n.inkbook', file: 'n.inkbook', paper: '.ink-paper' },
  { source: 'p.pdf', file: '.p.pdf.ink', paper: '.pdf-sheet' },
])(
  'loses nothing of two windows that write on one page of $source',
  { timeout: SLOW },
  async ({ source, file, paper }) => {
    const application = await start({ [source]: source === 'p.pdf' ? await turnedPages(0) : notebook });
    // Both windows belong to one application and show the same file.
    const pages = [application.page, await application.newWindow()];
    await openBook(pages[1]!, source);
    // The windows write at the same time, so their saves can overlap.
    await Promise.all(
      pages.map(async (page, index) => {
        await page.locator(`${paper} .ink-layer`).waitFor();
        if (source === 'p.pdf') await press(page, '手写');
        await page.locator('.ink-layer[data-tool]').waitFor();
        const hand = await handOn(page.locator(paper));
        // Eight short strokes from each window, the first on the left half and the second on the
        // right, make the 16 expected in the file and in both windows.
        for (let row = 1; row <= 8; row++)
          await hand.write(line([0.1 + index / 2, row / 20], [0.4 + index / 2, row / 20], 3));
      }),
    );
    const counts = async () => [application.storedStrokes(file), ...(await Promise.all(pages.map(strokesOn)))];
    await expect.poll(counts, patient).toEqual([16, 16, 16]);
    // Undo takes back one stroke, and it has to vanish from the other window and the file as well.
    await press(pages[0]!, '撤销');
    await expect.poll(counts, patient).toEqual([15, 15, 15]);
  },
);

it.runIf(process.platform === 'linux')(
  'says that the disk is full, and saves the strokes once there is room',
  async () => {
    const { page, process: main, kill, stored, storedStrokes } = await start({ 'n.inkbook': notebook });
    onTestFinished(kill);
    const hand = await handOn(page.locator('.ink-paper'));
    // With files limited to 100 bytes the process cannot write the notebook, just as on a full
    // disk. Only the soft limit is set, so it can be lifted again.
    execFileSync('prlimit', [`--pid=${main.pid}`, '--fsize=100:']);
    for (const y of [0.3, 0.4]) await hand.write(line([0.1, y], [0.9, y]));
    await page.getByText('这个磁盘放不下这么大的文件').waitFor();
    // A failed save must leave the old file whole, byte for byte, and the unsaved strokes on the
    // screen.
    expect([stored('n.inkbook'), await strokesOn(page)]).toEqual([notebook, 2]);
    execFileSync('prlimit', [`--pid=${main.pid}`, '--fsize=unlimited:']);
    // Nothing is written or pressed in between: the application has to try again on its own.
    await expect.poll(() => storedStrokes('n.inkbook'), patient).toBe(2);
    await page.getByText('这个磁盘放不下这么大的文件').waitFor({ state: 'hidden' });
  },
  SLOW,
);

it(
  'keeps a copy of a damaged file before the first stroke replaces it',
  async () => {
    // Without its last nine characters the JSON no longer parses.
    const damaged = notebook.slice(0, -9);
    const { page, folder, stored, storedStrokes } = await start({ 'n.inkbook': damaged });
    await page.getByText('手写文件已损坏').waitFor();
    await (await handOn(page.locator('.ink-paper'))).write(line([0.1, 0.3], [0.9, 0.3]));
    await expect.poll(() => storedStrokes('n.inkbook'), patient).toBe(1);
    // Exactly one copy, with the damaged text unchanged, while the notebook itself now holds just
    // the new stroke.
    expect(
      readdirSync(folder)
        .filter((name) => name.includes('.unreadable-'))
        .map(stored),
    ).toEqual([damaged]);
    await page.getByText('手写文件已损坏').waitFor({ state: 'hidden' });
  },
  SLOW,
);

it(
  'prints a long text box of a canvas whole, and makes a card of a boxed area',
  async (test) => {
    needPeer(test, 'pdftoppm');
    const { page, file, stored } = await start({ 'c.inkcanvas': '{"ink":[],"bg":"dots"}' });
    const stage = page.locator('.ink-stage');
    await page.locator('.ink-layer[data-tool]').waitFor({ state: 'attached' });
    const hand = await handOn(stage);
    await hand.write(line([0.2, 0.2], [0.6, 0.3]));
    await press(page, '文本框');
    await stage.click({ position: { x: 40, y: 260 } });
    // Thirty paragraphs and a last line, so an export that cuts the box short would lose the words
    // looked for below.
    await page.getByRole('textbox', { name: '文本框' }).fill(`${'A paragraph.\n\n'.repeat(30)}The very end.`);
    // The text is stored while the editor is still open, before the click elsewhere closes it.
    await expect.poll(() => stored('c.inkcanvas'), patient).toContain('The very end.');
    await stage.click({ position: { x: 40, y: 200 } });
    await page.getByRole('textbox', { name: '文本框' }).waitFor({ state: 'hidden' });
    // The clicks that opened and closed the text box drew nothing.
    expect(await strokesOn(page)).toBe(1);
    await exportSource(page, 'c.inkcanvas');
    expect(wordsOf(file)).toContain('The very end.');

    await press(page, '框选');
    // The box leaves a margin of 0.05 around the stroke, which runs from 0.2 to 0.6 across.
    await hand.write(line([0.15, 0.15], [0.65, 0.35]));
    await page.getByRole('button', { name: '保留图片' }).waitFor();
    await press(page, '保留图片');
    await page.locator('.map-node img').waitFor();
    await page.locator('.ink-mark').waitFor();
  },
  SLOW,
);

it(
  'turns encircled handwriting on a PDF into text, which a band cannot take',
  async () => {
    // In widths of the page, 4/3 as high as wide, this band reaches from 0.4 to about 0.67. So the
    // conversion at 0.06 happens on the page and the one at 0.5 inside the band.
    const bands = [{ id: 'b', page: 1, at: 0.3, h: 0.2, kind: 'ink' }];
    const { page, model, stored } = await start({
      'p.pdf': await turnedPages(0),
      '.p.pdf.ink': JSON.stringify({ bands }),
    });
    await page.locator('.ink-band').waitFor();
    // The printed words must be there before the pen starts on them, or the first stroke would not
    // meet any.
    await page.locator('.pdf-text span').first().waitFor();
    await press(page, '手写');
    const { x, y, width } = (await page.locator('.pdf-page').boundingBox())!;
    // Plain mouse input, unlike the pen of handOn.
    const drag = async (points: Point[]) => {
      for (const [index, [across, down]] of points.entries()) {
        await page.mouse.move(x + across * width, y + down * width);
        if (index === 0) await page.mouse.down();
      }
      await page.mouse.up();
    };
    // Writes a short stroke, draws a loop around it from 0.04 above to 0.1 below its start, and
    // asks for the conversion.
    const convert = async (top: number) => {
      await press(page, '钢笔');
      await drag(line([0.15, top], [0.5, top + 0.03], 4));
      await press(page, '套索');
      await drag([...line([0.05, top - 0.04], [0.6, top - 0.04], 1), ...line([0.6, top + 0.1], [0.05, top + 0.1], 1)]);
      await press(page, '手写转文字');
    };
    model.reply('Read by the model');
    // The first stroke begins on the page's printed words.
    await convert(0.06);
    await page.locator('.ink-text').getByText('Read by the model').first().waitFor();
    expect(JSON.stringify(model.requests[0]?.body)).toContain('data:image/png;base64,');
    await convert(0.5);
    await page.getByText('这里放不了文本框').waitFor();
    // On the page the text has taken the place of the stroke; in the band the stroke stays as it
    // was.
    await expect
      .poll(() => JSON.parse(stored('.p.pdf.ink')), patient)
      .toMatchObject({ ink: [], texts: [{ page: 1, text: 'Read by the model' }], bands: [{ ink: [{ tool: 'pen' }] }] });
    // The band is refused before the model is asked, so there is no second request.
    expect(model.requests).toHaveLength(1);
  },
  SLOW,
);

it(
  'exports a PDF with its highlights, handwriting, folds, bands and notes, however its pages are turned',
  async (test) => {
    needPeer(test, 'pdftoppm');
    const turns = [0, 90, 180, 270];
    const stroke = (id: string, color: string, y: number) => ({
      id,
      tool: 'pen',
      color,
      size: 0.02,
      pts: [0.1, y, 1, 0.3, y, 1],
    });
    // Pages 5 to 8 repeat the four turns of pages 1 to 4, with a fold and two bands added to each.
    const cut = [5, 6, 7, 8];
    const annotations = {
      ink: [1, 2, 3, 4, ...cut].map((page) => ({ ...stroke(`s${page}`, '#ff0000', 0.55), page })),
      texts: [1, 6].map((page) => ({
        id: `t${page}`,
        page,
        x: 0.1,
        y: 0.9,
        w: 0.5,
        fs: 0.02,
        text: `手写框 ${page} $x^2$`,
      })),
      folds: cut.map((page) => ({ id: `f${page}`, page, y0: 0.8, y1: 0.9 })),
      bands: cut.flatMap((page) => [
        { id: `b${page}`, page, at: 0.3, h: 0.15, kind: 'ink', bg: 'grid', ink: [stroke(`i${page}`, '#00ff00', 0.1)] },
        { id: `w${page}`, page, at: 0.75, h: 0.1, kind: 'text', text: `Typed on ${page}` },
      ]),
    };
    // The rectangle is in fractions of the page: its heights of 0.4 to 0.43 are 0.533 to 0.573 in
    // widths, which takes in the 0.55 probed below.
    const fields =
      'color: yellow\nsource: sources/p.pdf\nanchor: {type: pdf, page: 6, quote: q, rects: [[0.7, 0.4, 0.2, 0.03]]}';
    const { page, file } = await start(
      { 'p.pdf': await turnedPages(...turns, ...turns), '.p.pdf.ink': JSON.stringify(annotations) },
      [{ title: 'Marked', fields, note: '我的想法' }],
    );
    await exportSource(page, 'p.pdf', '导出带批注的 PDF…');
    for (let number = 1; number <= 8; number++) {
      const { colorAt } = await printed(file, number, 72);
      // The upper band is 0.15 of the page's height, or 0.2 of its width, and pushes down what
      // lies below it. The lower band and the fold come after the heights probed here.
      const band = cut.includes(number) ? 0.2 : 0;
      // The red is the stroke's. No annotation is blue, so that colour belongs to the page itself
      // and shows that both moved together.
      expect([number, colorAt(0.2, 0.55 + band), colorAt(0.55, 0.55 + band)]).toEqual([
        number,
        [255, 0, 0],
        [0, 0, 255],
      ]);
      // The upper band starts at 0.4 widths and its stroke lies 0.1 below that.
      if (band) expect(colorAt(0.2, 0.5)).toEqual([0, 255, 0]);
      // Yellow takes away blue, so a low third channel shows the highlight, which must be on page
      // 6 alone.
      expect(colorAt(0.8, 0.55 + band)[2]! < 220).toBe(number === 6);
    }
    for (const words of ['Turned by 90', '手写框 1', '手写框 6', 'Typed on 8', '[1]', '我的想法'])
      expect(wordsOf(file)).toContain(words);
    // Each of the cut pages has its words once, and none of those in its fold.
    expect(wordsOf(file).match(/Turned by 0|Near the end/g)).toEqual(['Turned by 0', 'Near the end', 'Turned by 0']);
  },
  SLOW,
);

it(
  'exports a document with its highlights and their notes',
  async (test) => {
    needPeer(test, 'pdftoppm');
    // `start` counts characters in the section's text, and the end follows from the quote: "two
    // three" begins at 4 and ends at 13.
    const card = (quote: string, start: number, source = 'a.md') => ({
      title: quote,
      fields: `source: sources/${source}\nanchor: {type: doc, section: 0, start: ${start}, end: ${start + quote.length}, quote: ${quote}}`,
      note: `About ${quote}`,
    });
    const sheet = utils.aoa_to_sheet([['Name', 'Salary']]);
    sheet['!cols'] = [{}, { hidden: true }];
    const staff = new Uint8Array(write(utils.book_new(sheet, 'Staff'), { type: 'array' }));
    const { page, file } = await start({ 'a.md': 'one two three four five', 'b.xlsx': staff }, [
      card('three four', 8),
      card('two three', 4),
      card('Salary', 9, 'b.xlsx'),
    ]);
    await exportSource(page, 'a.md', '导出带批注的 PDF…');
    // The two highlights overlap on "three". The numbers follow their places in the text and not
    // the order of the cards, and each stands where its highlight ends. Whitespace is dropped
    // because line breaks in the extracted text depend on the layout.
    expect(wordsOf(file).replace(/\s+/g, '')).toMatch(
      /^onetwothree\[1\]four\[2\]five.*\[1\].*Abouttwothree\[2\].*Aboutthreefour/,
    );
    // Of words that the workbook hides only the note comes along.
    await exportSource(page, 'b.xlsx', '导出带批注的 PDF…');
    expect(wordsOf(file).replace(/\s+/g, '')).toBe('StaffName笔记[1]AboutSalary');
  },
  SLOW,
);
