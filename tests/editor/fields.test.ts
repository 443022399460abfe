/*
 * Drives the editor page in a real browser and checks how text fields format selections, expand
 * formulas, undo and copy. One page is opened before the tests and never reset between them, so
 * edits carry over: the first test relies on an empty title, and the formula buttons rely on the
 * starting text "area x". Most input goes through Playwright's keyboard, while the DevTools
 * session plays the input method.
 */
import type { CDPSession, Page } from 'playwright-core';
import { beforeAll, expect, test } from 'vitest';
import { openPage } from '../harness/index.ts';

let page: Page;
let devtools: CDPSession;
beforeAll(async () => {
  page = await openPage('editor', { offers: 'editor', viewport: { width: 900, height: 1000 } });
  devtools = await page.context().newCDPSession(page);
});

test('a title is formatted by key and by bar, and the browser’s undo takes each step back', async () => {
  const title = page.locator('#title');
  const selected = () =>
    title.evaluate((field: HTMLInputElement) => field.value.slice(field.selectionStart!, field.selectionEnd!));
  await title.click();
  await page.keyboard.type('one two');
  await page.keyboard.press('Control+Shift+ArrowLeft');
  await page.keyboard.press('Control+b');
  expect(await title.inputValue()).toBe('one **two**');
  expect(await selected()).toBe('two');
  await page.click('.input-format-bar button[title="高亮"]');
  expect(await title.inputValue()).toBe('one **==two==**');
  // The selection is still the bare word "two", with the markers for bold outside those for
  // highlight. Pressing the key again has to find the outer pair and remove it past the inner one:
  // "**==two==**" becomes "==two==".
  await page.keyboard.press('Control+b');
  expect(await title.inputValue()).toBe('one ==two==');
  // Three edits were made, so three undos are checked, newest first. This holds only if each edit
  // enters the browser's own undo history as one step.
  for (const before of ['one **==two==**', 'one **two**', 'one two']) {
    await page.keyboard.press('Control+z');
    expect(await title.inputValue()).toBe(before);
  }
});

test('a title expands mathematics, shows it, and stays inside the window', async () => {
  const title = page.locator('#title');
  await title.fill('');
  await title.click();
  await page.keyboard.type('$x_1$ mk');
  expect(await title.inputValue()).toBe('$x_{1}$ $$');
  await title.fill('');
  await page.keyboard.type('$@a+//1');
  expect(await title.inputValue()).toBe('$\\alpha+\\frac{1}{}');
  await page.waitForSelector('.input-math-preview .mfrac');
  await page.keyboard.press('End');
  // Text that is still being composed must stay as it is: "sum" is in the field here but may not
  // become "\sum" until the next message commits it.
  await devtools.send('Input.imeSetComposition', { text: 'sum', selectionStart: 3, selectionEnd: 3 });
  expect(await title.inputValue()).toMatch(/\}sum$/);
  await devtools.send('Input.insertText', { text: 'sum' });
  await page.waitForFunction(() => document.querySelector<HTMLInputElement>('#title')!.value.endsWith('\\sum'));
  // 220 characters of plain text push the formula far to the right of the field. ArrowLeft then
  // puts the cursor just inside the closing dollar, where the preview shows.
  await title.fill(`${'long words '.repeat(20)}$x+y$`);
  await page.keyboard.press('ArrowLeft');
  await page.waitForSelector('.input-math-preview:not([hidden])');
  const box = (await page.locator('.input-math-preview').boundingBox())!;
  // The viewport is 900 wide, so a right edge of at most 892 leaves 8 pixels free.
  expect(box.x + box.width).toBeLessThanOrEqual(892);
});

test('the formula buttons wrap the selection, and undo takes them back', async () => {
  const area = page.locator('.math-input textarea');
  // Characters 5 to 6 of "area x" are the "x".
  await area.evaluate((field: HTMLTextAreaElement) => field.setSelectionRange(5, 6));
  await page.click('.math-input button:text-is("√")');
  expect(await area.inputValue()).toBe('area $\\sqrt{x}$');
  await page.keyboard.type('+1');
  expect(await area.inputValue()).toBe('area $\\sqrt{x+1}$');
  await page.waitForSelector('.math-input .md-card .sqrt');
  for (let step = 0; step < 3; step++) await page.keyboard.press('Control+z');
  expect(await area.inputValue()).toBe('area x');
});

test.each(['#title', '.cm-content', '#words'])('a marker goes around what is selected in %s', async (place) => {
  if (place !== '#words') await page.fill(place, 'some words');
  await page.click(place);
  await page.keyboard.press('End');
  await page.keyboard.press('Control+Shift+ArrowLeft');
  expect(await page.evaluate(() => window.editor.wrapSelection('=='))).toBe(true);
  // Typing replaces the selection, so "==sign==" proves that only the word was left selected,
  // without its markers.
  await page.keyboard.type('sign');
  const text = await page.$eval(place, (element) => (element as HTMLInputElement).value ?? element.textContent);
  expect(text?.trim()).toBe('some ==sign==');
});

test('copying part of a formula copies its TeX', async () => {
  const copied = await page.evaluate(() => {
    // The formula field can show a card of its own, so the last one on the page is taken.
    const card = [...document.querySelectorAll('.md-card')].at(-1)!;
    const range = document.createRange();
    range.setStart(card.querySelector('p')!.firstChild!, 0);
    range.setEnd(card.querySelector('.katex-display .mfrac')!, 1);
    getSelection()!.removeAllRanges();
    getSelection()!.addRange(range);
    // The event carries its own DataTransfer, which can be read back without touching the system
    // clipboard. It bubbles, so that listeners further up also get it.
    const event = new ClipboardEvent('copy', { clipboardData: new DataTransfer(), bubbles: true, cancelable: true });
    card.dispatchEvent(event);
    return event.clipboardData!.getData('text/plain');
  });
  // The range ends inside the fraction, yet the formula comes out whole, as TeX.
  expect(copied).toBe('before $E = mc^2$ after\n\n$$\\frac12$$');
});
