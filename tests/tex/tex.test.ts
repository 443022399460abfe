/*
 * Checks TeX, code and notebook sources from the page down to the bytes on disk: following cards
 * back to their place, compiling, and editing while files are renamed, deleted or cannot be
 * written. Most steps go through helpers such as `openBook`, `press` and `typeAt`, and the files
 * are then read with `sourceBytes`. Several tests leave a `typeAt` promise pending on purpose, so
 * that another action falls in the middle of the typing.
 */
import { existsSync, readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, it, onTestFinished } from 'vitest';
import { excerpt, followCard, limitFiles, press, soon, sourceBytes } from '../documents/steps.ts';
import { bookWith, openBook } from '../harness/book.ts';
import { createSandbox, needPeer, startApplication } from '../harness/index.ts';
import { renewedApplication } from '../harness/vitest/shared.ts';

const renewed = renewedApplication();

const r = String.raw;
const article = (body: string) =>
  `\\documentclass{article}\n\\newcommand{\\R}{\\mathbf{R}}\n\\begin{document}\n${body}\n\\end{document}\n`;
const filler = 'The river rises slowly.\n\n'.repeat(60);

/** The comment 中文 in GB18030, with the line ends of Windows. */
const oldSource = (end = '') =>
  Buffer.concat([Buffer.from('%'), Buffer.from('d6d0cec4', 'hex'), Buffer.from(`\r\nmiddle${end}\r\n`)]);

async function typeAt(page: Page, line: string, key: 'Home' | 'End', text: string): Promise<void> {
  await page.locator('.cm-line', { hasText: line }).click();
  await page.keyboard.press(key);
  await page.keyboard.type(text, { delay: 40 });
}

it('leads from cards back into TeX, code and a notebook after a restart, and says what is wrong with a file', async () => {
  const cells = [
    { cell_type: 'markdown', source: filler },
    { source: 'print(depth)', outputs: [{ output_type: 'stream', text: 'seven metres' }] },
  ];
  // `\a` calls itself with its argument doubled, `x`, `xx`, `xxxx` and so on, so expanding it
  // never ends by itself; the text after it must still be shown. The filler puts each searched
  // passage far down in its source.
  const files = bookWith({
    'sources/a.tex': article(r`\def\a#1{\a{#1#1}}$\a{x}$ \section{Water}${filler}The level lies in $\R$ always.`),
    'sources/a.py': `${'x = 1\n'.repeat(200)}def rise():\n    return "flood mark"\n`,
    'sources/a.ipynb': JSON.stringify({ cells }),
    'sources/cut.ipynb': '{"cells": [{"sou',
    'sources/other.ipynb': '{"name": "a package"}',
    'sources/empty.tex': '',
    'sources/picture.py': Buffer.from('89504e470d0a1a0a0000', 'hex'),
  });
  const places = [
    ['a.tex', 'p', 'The level'],
    ['a.py', '.hljs-string', 'flood mark'],
    ['a.ipynb', '.nb-stream', 'seven metres'],
  ] as const;
  const first = await renewed({ files });
  for (const [name, selector, text] of places) {
    await openBook(first.page, name);
    await excerpt(first.page, selector, text);
  }
  const { page } = await first.restart();
  for (const [, , text] of places) await followCard(page, text);
  // The excerpt leaves the preamble behind, so the formula in the card must carry `\mathbf{R}` in
  // place of `\R`, which would mean nothing there.
  expect(await page.locator('.map-card', { hasText: 'The level' }).locator('annotation').textContent()).toBe(
    r`\mathbf{R}`,
  );
  await press(page, '编辑和运行');
  await followCard(page, 'seven metres');

  const messages = {
    'cut.ipynb': '不是完整的笔记本',
    'other.ipynb': '没有笔记本的单元格',
    'empty.tex': '空文件',
    'picture.py': '不是文本文件',
  };
  for (const [name, message] of Object.entries(messages)) {
    await openBook(page, name);
    await page.getByText(message).waitFor();
  }
}, 180_000);

it('names the line of an error, and compiles over its own PDF only', async (test) => {
  needPeer(test, 'latexmk');
  const application = await renewed({
    files: bookWith({ 'sources/paper.tex': article(r`Hello \oops`), 'sources/paper.pdf': 'imported' }),
  });
  const { page, sandbox } = application;
  // Leaves out hidden files and the imported `paper.pdf`, so what remains are the PDFs made by
  // compiling.
  const pdfs = () =>
    readdirSync(join(sandbox.library, 'Book/sources')).filter(
      (name) => /^[^.].*pdf$/.test(name) && name !== 'paper.pdf',
    );
  // Waiting for the cancel button first shows that compiling has begun. The compile button is
  // there beforehand, so waiting for it alone could end too early.
  const compile = async () => {
    await press(page, '编译 PDF');
    await page.getByRole('button', { name: '取消' }).waitFor();
    await page.getByRole('button', { name: '编译 PDF' }).waitFor();
  };
  await openBook(page, 'paper.tex');
  await press(page, '编译 PDF');
  await page.getByText('第 4 行：Undefined control sequence.').waitFor();
  await press(page, '转到这一行');
  await page.locator('.cm-focused .cm-activeLine', { hasText: 'oops' }).waitFor();
  // `String.raw` keeps the backslash, so this is five presses, which take away exactly `\oops`
  // when the cursor stands behind it.
  for (const _ of r`\oops`) await page.keyboard.press('Backspace');
  await compile();
  const [made = ''] = pdfs();
  const former = sourceBytes(application, made);

  await typeAt(page, 'Hello', 'End', 'again');
  await page.locator('.tex-preview', { hasText: 'Hello again' }).waitFor();
  await compile();
  expect(pdfs()).toEqual([made]);
  expect(sourceBytes(application, made)).not.toEqual(former);

  // Once the compiled PDF has been replaced from outside, it no longer counts as the application's
  // own: the next run must write a second file and leave this one and `paper.pdf` as they are.
  sandbox.write({ [`data/Library/Book/sources/${made}`]: 'put there by hand' });
  await compile();
  expect(pdfs()).toHaveLength(2);
  expect([made, 'paper.pdf'].map((name) => String(sourceBytes(application, name)))).toEqual([
    'put there by hand',
    'imported',
  ]);
  await expect(page.evaluate(() => window.kq.tex.compile('../x.tex'))).rejects.toThrow('路径不在书库内');
}, 180_000);

it.runIf(process.platform === 'linux')(
  'keeps what two windows type in the source’s own encoding, through a failing disk and closing',
  async () => {
    const application = await renewed({ files: bookWith({ 'sources/old.tex': oldSource() }) });
    onTestFinished(application.kill);
    const windows = [application.page, await application.newWindow()] as const;
    const [first, second] = windows;
    for (const page of windows) {
      await openBook(page, 'old.tex');
      await press(page, '编辑源文件');
    }
    await Promise.all([typeAt(first, 'middle', 'End', ' after'), typeAt(second, 'middle', 'Home', 'before ')]);
    for (const page of windows) await page.locator('.cm-line', { hasText: 'before middle after' }).waitFor();

    // Until the limit is lifted, saving is expected to fail. The `!` must then be reported as
    // unsaved and still be there when the editor is opened again.
    limitFiles(application, 5);
    await typeAt(second, 'middle', 'End', '!');
    await press(second, '完成');
    await second.locator('.unsaved-notice').waitFor();
    await press(second, '编辑源文件');
    await second.locator('.cm-line', { hasText: 'after!' }).waitFor();
    limitFiles(application, 'unlimited');
    await typeAt(second, 'middle', 'End', '?');
    // The window is closed right after the `?` without waiting for a save, so closing has to write
    // it. `void` keeps `evaluate` from waiting on a page that is going away.
    await second.evaluate(() => void window.kq.closeWindow());
    await application.windows(1);
    // Latin-1 turns each byte into one character, so this compares the exact bytes, with the
    // original encoding and line ends. The expected line is `before middle after!?`.
    expect(sourceBytes(application, 'old.tex').toString('latin1')).toBe(
      oldSource(' after!?').toString('latin1').replace('middle', 'before middle'),
    );
  },
  180_000,
);

it('lets one window type on while another renames the source, and while it is deleted', async () => {
  const application = await renewed({ files: bookWith({ 'sources/old.tex': 'middle' }) });
  const [page, other] = [application.page, await application.newWindow()];
  for (const window of [page, other]) await openBook(window, 'old.tex');
  await press(page, '编辑源文件');
  const row = other.locator('.source-row', { hasText: 'old.tex' });
  await row.getByRole('button', { name: '更多操作' }).click();
  await other.getByRole('menuitem', { name: '重命名…' }).click();
  await other.locator('.source-naming').getByRole('textbox').fill('new');
  // At 40 ms a key the 38 characters take about 1.5 seconds. Enter is pressed once `and all`
  // shows, with some 30 characters still to come; those must end up in `new.tex` without bringing
  // `old.tex` back.
  const typing = typeAt(page, 'middle', 'End', ' and all that is typed in the meantime');
  await page.locator('.cm-line', { hasText: 'and all' }).waitFor();
  await other.keyboard.press('Enter');
  await typing;
  await soon(() => sourceBytes(application, 'new.tex').toString()).toBe('middle and all that is typed in the meantime');
  const file = join(application.sandbox.library, 'Book/sources/new.tex');
  expect(existsSync(file.replace('new', 'old'))).toBe(false);

  const more = typeAt(page, 'middle', 'Home', 'also while it is deleted ');
  await page.locator('.cm-line', { hasText: 'also' }).waitFor();
  rmSync(file);
  await more;
  // Asking for the file first gives `false` while it is missing, where reading it would throw.
  // Saving the typed text has to create it again.
  await soon(() => existsSync(file) && sourceBytes(application, 'new.tex').toString()).toMatch(
    /^also while it is deleted middle/,
  );
}, 120_000);

it('edits a TeX file in a window of its own until the application quits, and only shows a notebook there', async () => {
  const sandbox = createSandbox();
  const files = {
    'data/Library/Book/sources/old.tex': oldSource(),
    'home/a.ipynb': '{"cells": [{"source": "shown"}]}',
  };
  const application = await startApplication({
    sandbox,
    files,
    args: Object.keys(files).map((file) => sandbox.path(file)),
  });
  const notebook = await application.window('a.ipynb');
  await notebook.locator('.nb-code', { hasText: 'shown' }).waitFor();
  expect(await notebook.getByRole('button', { name: '编辑和运行' }).count()).toBe(0);
  const page = await application.window('old.tex');
  await press(page, '编辑源文件');
  await typeAt(page, 'middle', 'End', '!');
  // Nothing waits for a save after the `!`, so quitting must write it before the process ends with
  // code 0.
  expect(await application.quit()).toBe(0);
  expect(sourceBytes(application, 'old.tex')).toEqual(oldSource('!'));
}, 120_000);
