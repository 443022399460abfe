/*
 * Types into the note editor as a person would and checks the text, the cursor and what was saved.
 * The tests share one browser page, but the note is emptied and focused before each of them.
 * Expected notes carry "¦" where the cursor stands, so a right text with a misplaced cursor also
 * fails. Keys go through Playwright, and composed text goes through the DevTools session.
 */
import type { CDPSession, Page } from 'playwright-core';
import { beforeAll, beforeEach, expect, test } from 'vitest';
import { openPage } from '../harness/index.ts';

let page: Page;
let devtools: CDPSession;
beforeAll(async () => {
  page = await openPage('editor', { offers: 'editor', viewport: { width: 900, height: 1000 } });
  devtools = await page.context().newCDPSession(page);
});

const note = () => page.evaluate(() => window.editor.note());
const type = (text: string) => page.keyboard.type(text);
const press = async (...keys: string[]) => {
  for (const key of keys) await page.keyboard.press(key);
};

/** Composes a text as an input method does, letter by letter, and puts in what it stands for. */
async function compose(letters: string, result: string): Promise<void> {
  // Each message holds the whole text so far with the cursor at its end: "pi" is sent as "p", then
  // "pi". The insertion afterwards replaces the composed letters with the result.
  for (let end = 1; end <= letters.length; end++) {
    const text = letters.slice(0, end);
    await devtools.send('Input.imeSetComposition', { text, selectionStart: end, selectionEnd: end });
  }
  await devtools.send('Input.insertText', { text: result });
  await page.waitForTimeout(50);
}

beforeEach(async () => {
  await page.evaluate(() => window.editor.show(''));
  // The emptied note has to reach the editor before the click, or the next test would type into
  // the old text.
  await page.waitForFunction(() => window.editor.note() === '¦');
  await page.click('.cm-content');
});

test('a formula is typed with triggers, places and a preview', async () => {
  await type('so mk@a=//1');
  expect(await note()).toBe('so $\\alpha=\\frac{1¦}{}$');
  await page.waitForSelector('.cm-math-preview .mfrac');
  await press('Tab');
  await type('x');
  // Two Tabs lead from the denominator to behind the closing dollar, where " costs" goes on as
  // plain text.
  await press('Tab', 'Tab');
  await type(' costs $5 and sum');
  expect(await note()).toBe('so $\\alpha=\\frac{1}{x}$ costs $5 and sum¦');
  // The dollar of "$5" must not open a formula, nor may "sum" expand after it, so just one formula
  // is rendered.
  expect(await page.locator('.cm-math .katex').count()).toBe(1);
  expect(await page.evaluate(() => window.editor.saved())).toBe('so $\\alpha=\\frac{1}{x}$ costs $5 and sum');
});

test('what the last key expands is saved', async () => {
  await type('mk@a');
  expect(await note()).toBe('$\\alpha¦$');
  expect(await page.evaluate(() => window.editor.saved())).toBe('$\\alpha$');
});

test('formulas written by hand, as in plain TeX, come out as meant', async () => {
  // The dollar typed after "a_i" adds no new one: it takes the cursor out past the bracket and
  // dollar that were already put in.
  await type('$x_1 + x_2$, $f(x)$ mk(a_i$ and $a$.');
  expect(await note()).toBe('$x_{1} + x_{2}$, $f(x)$ $(a_{i})$ and $a$.¦');
});

test('places wait while others inside them are filled', async () => {
  await type('mk//@a+x_i');
  // The subscript is expanded while the numerator is being filled. The fraction must still
  // remember its denominator, which the second Tab reaches.
  await press('Tab', 'Tab');
  await type('sinx');
  await press('Tab', 'Tab');
  await type(' end');
  expect(await note()).toBe('$\\frac{\\alpha+x_{i}}{\\sin x}$ end¦');
});

test('a matrix grows by Tab and Enter', async () => {
  // "dm" opens a display formula and "pmat" a matrix in it, so "a" is the first cell. Tab then
  // adds " & " and Enter adds a row break.
  await type('dmpmata');
  await press('Tab');
  await type('b');
  await press('Enter');
  await type('c');
  expect(await note()).toBe('$$\n\\begin{pmatrix}\na & b \\\\\nc¦\n\\end{pmatrix}\n$$');
  // Enter alone would add another row, so Shift+Enter is the way out of the matrix.
  await press('Shift+Enter');
  expect(await note()).toContain('\\end{pmatrix}¦');
});

test('nothing expands in code', async () => {
  await type('```');
  await press('Enter');
  await type('mk $x and');
  expect(await note()).toBe('```\nmk $x and¦');
});

test('repeated places fill together, and undo goes back to what was typed', async () => {
  await type('mktaylg');
  await press('Tab');
  await type('a');
  // "g" and "a" were each typed once, but appear wherever the expansion repeats that place.
  expect(await note()).toMatch(/^\$g\(a¦ \+ h\) = g\(a\) \+ g'\(a\)h/);
  // Three undos take back "a", "g" and the expansion, leaving the letters of the trigger itself.
  for (let step = 0; step < 3; step++) await press('Control+z');
  expect(await note()).toBe('$tayl¦$');
});

test('Control with N and M puts in formulas, also in a title', async () => {
  await press('Control+n');
  await type('x');
  expect(await note()).toBe('$x¦$');
  await press('End', 'Enter', 'Control+m');
  expect(await note()).toBe('$x$\n$$¦$$');

  // Filling the title also focuses it, so the keys below no longer reach the note.
  await page.locator('#title').fill('area ab');
  await press('Control+Shift+ArrowLeft', 'Control+n');
  expect(await page.locator('#title').inputValue()).toBe('area $ab$');
});

test('an input method is never disturbed', async () => {
  await type('**粗** ');
  // The letters contain the triggers "sum" and "pi", and neither may expand while they are being
  // composed.
  await compose("sum'pi", '和');
  await type('mk');
  // Inside a formula the committed "pi" does expand, to \pi. The quotation mark then opens
  // \text{}, which takes the next composed character.
  await compose('pi', 'pi');
  await type('"');
  await compose('and', '且');
  expect(await note()).toBe('**粗** 和$\\pi\\text{且¦}$');
});

test('Enter goes on with a list, and in an empty item ends it', async () => {
  await type('1. a');
  await press('Enter');
  await type('b');
  // The first Enter starts item 3, and the second finds it empty and leaves a blank line in its
  // place.
  await press('Enter', 'Enter');
  await type('after');
  expect(await note()).toBe('1. a\n2. b\n\nafter¦');
});

test('dragged text moves, and what is typed next shows rendered', async () => {
  await type('one.two.');
  const line = (await page.locator('.cm-line').boundingBox())!;
  const y = line.y + line.height / 2;
  await press('Home', 'Control+Shift+ArrowRight');
  await page.mouse.move(line.x + 14, y);
  await page.mouse.down();
  // The drop point lies far right of the short line, so "one" lands at its end: "one.two." becomes
  // ".two.one".
  await page.mouse.move(line.x + 300, y, { steps: 60 });
  await page.mouse.up();
  await press('End');
  await type(' **bold**');
  await press('Enter', 'Enter');
  expect(await note()).toBe('.two.one **bold**\n\n¦');
  // The cursor has moved to another line, so the asterisks are hidden there.
  await page.waitForFunction(() => document.querySelector('.cm-line')?.textContent === '.two.one bold');
});

test('a change from elsewhere waits for the input method, and both are kept', async () => {
  await type('ab');
  await devtools.send('Input.imeSetComposition', { text: 'ni', selectionStart: 2, selectionEnd: 2 });
  // This puts "new " in front while "ni" is still being composed. The editor has to hold the
  // change back, or it would break the composition.
  await page.evaluate(() => window.editor.show(`new ${window.editor.saved()}`));
  await devtools.send('Input.imeSetComposition', { text: 'nih', selectionStart: 3, selectionEnd: 3 });
  expect(await note()).toBe('abnih¦');
  await devtools.send('Input.insertText', { text: '你' });
  // Once the character is committed, the outside change appears at the front and the typed one at
  // the end.
  await page.waitForFunction(() => window.editor.note() === 'new ab你¦');
  expect(await page.evaluate(() => window.editor.saved())).toBe('new ab你');
});
