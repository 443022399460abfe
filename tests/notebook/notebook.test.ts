/*
 * Opens notebooks written for each test, works on them in the page and reads the saved JSON back
 * from the disk. The tests cover how outputs are displayed, how a kernel lives and ends, and how
 * two windows edit one notebook while saving fails. Page and file are checked separately, since an
 * edit shows at once but is saved later; hence the polling before a file is compared.
 */
import type { Page } from 'playwright-core';
import { expect, it } from 'vitest';
import { limitFiles, press, soon, sourceBytes } from '../documents/steps.ts';
import { bookWith, openBook } from '../harness/book.ts';
import { type Application, needPeer } from '../harness/index.ts';
import { isRunning } from '../harness/processes.ts';
import { renewedApplication } from '../harness/vitest/shared.ts';

/**
 * The id is repeated as a tag, so that a saved cell also shows whether its metadata was kept.
 */
const code = (id: string, source: string, outputs: object[] = []) => ({
  cell_type: 'code',
  execution_count: null,
  id,
  metadata: { tags: [id] },
  outputs,
  source: [source],
});
/**
 * The fields own and later stand for whatever else a notebook may carry. Saving has to preserve
 * them, as the whole file is compared.
 */
const notebook = (...cells: object[]) => ({ cells, metadata: { own: 1 }, nbformat: 4, nbformat_minor: 5, later: true });
const renewed = renewedApplication();
const start = (file: object) => renewed({ files: bookWith({ 'sources/a.ipynb': JSON.stringify(file) }) });
const saved = (application: Application) => JSON.parse(String(sourceBytes(application, 'a.ipynb')));
const cell = (page: Page, index: number) => page.locator('.nb-edit-cell').nth(index);

async function edit(page: Page): Promise<void> {
  await openBook(page, 'a.ipynb');
  await press(page, '编辑和运行');
}

it('shows outputs without letting them do anything', async () => {
  // Each piece of markup below would set the title if it ran, so one look at the title at the end
  // covers them together.
  const hit = "document.title='hit'";
  const html = `</div><script>${hit}</script><img src="data:image/png;base64,x" onerror="${hit}"><a href="javascript:${hit}">Run</a>
    <p style="position:fixed" class="modal" data-wiki="x">Cell</p><svg><a xlink:href="javascript:${hit}"><text>S</text></a></svg>`;
  const outputs = [
    { output_type: 'display_data', data: { 'text/html': html } },
    {
      output_type: 'display_data',
      data: {
        'image/svg+xml': `<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9" onload="${hit}"/>`,
        'text/plain': 'hidden',
      },
    },
    { output_type: 'error', traceback: ['\u001b[0;31m<b>Oops</b>\u001b[0m'] },
  ];
  const { page } = await start(notebook(code('a', 'x', outputs)));
  await openBook(page, 'a.ipynb');
  // The first round checks the reading view and then opens the editor; the second checks the
  // editor and then leaves it.
  for (const button of ['编辑和运行', '完成']) {
    await page.locator('.nb-html a', { hasText: 'Run' }).click();
    expect(await page.locator('.nb-html').innerHTML()).not.toMatch(/hit|style|class|data-wiki/);
    // The colour codes are gone and the tag is plain text. Read as markup, it would leave just
    // Oops here.
    expect(await page.locator('.nb-error').textContent()).toBe('<b>Oops</b>');
    // Of the two forms of one output the image is shown, not its plain text.
    expect(await page.locator('.nb-outputs').textContent()).not.toContain('hidden');
    // The width comes from the SVG itself, so 9 means that the image was really loaded.
    await soon(() => page.locator('.nb-img').evaluate((image: HTMLImageElement) => image.naturalWidth)).toBe(9);
    await press(page, button);
  }
  expect(await page.title()).toBe('Lumivane');
}, 120_000);

it('runs cells, streams and interrupts them, saves every field, and leaves no kernel', async (test) => {
  needPeer(test, 'python3');
  const text = {
    attachments: { 'a.png': { 'image/png': 'iVBORw0=' } },
    cell_type: 'markdown',
    id: 't',
    metadata: {},
    source: ['# T'],
  };
  // The cells have the indexes 0 to 3. Cell 2 never ends by itself, so cell 3 can run only if the
  // interruption fails to stop the rest of the queue.
  const file = notebook(
    text,
    code('a', 'import os; os.getpid()'),
    code('b', 'while True: print("tick")'),
    code('c', '"never"'),
  );
  const application = await start(file);
  const { page } = application;
  await edit(page);
  await press(page, '全部运行');
  await cell(page, 2).locator('.nb-stream', { hasText: 'tick' }).waitFor();
  await press(page, '中断运行');
  await cell(page, 2).locator('.nb-error', { hasText: 'KeyboardInterrupt' }).waitFor();
  // Text cells do not count, so the endless cell at index 2 is the second to run.
  await soon(() => saved(application).cells[2].execution_count).toBe(2);
  const [, first, second] = file.cells;
  const result = {
    output_type: 'execute_result',
    execution_count: 1,
    metadata: {},
    data: { 'text/plain': expect.any(String) },
  };
  const interrupted = [
    expect.objectContaining({ name: 'stdout' }),
    expect.objectContaining({ ename: 'KeyboardInterrupt' }),
  ];
  // Comparing the whole file shows that just the two cells that ran have changed. The last one
  // still has no count and no outputs.
  expect(saved(application)).toEqual(
    notebook(
      text,
      { ...first, execution_count: 1, outputs: [result] },
      { ...second, execution_count: 2, outputs: interrupted },
      file.cells[3]!,
    ),
  );

  // The name os comes from cell 1, so the kernel must have outlived the interruption. The call
  // ends its process at once.
  await cell(page, 3).locator('.cm-content').fill('os._exit(3)');
  await page.keyboard.press('Shift+Enter');
  await page.getByText('内核意外结束了').waitFor();
  // Shift+Enter on the last cell has added one at index 4 and put the cursor there. The new kernel
  // knows nothing of the old one, hence the second import.
  await page.keyboard.insertText('import os; print(os.getpid())\nwhile True: pass');
  await page.keyboard.press('Control+Enter');
  // The endless loop keeps the kernel busy, so quitting has to end a process that would not finish
  // by itself.
  const kernel = Number(await cell(page, 4).locator('.nb-stream').textContent());
  expect(isRunning(kernel)).toBe(true);
  await application.quit();
  await soon(() => isRunning(kernel)).toBe(false);
  expect(saved(application).cells[4].source.join('')).toContain('while True: pass');
}, 180_000);

it.runIf(process.platform === 'linux')(
  'keeps what two windows type, through a failing disk, a deletion and closing',
  async () => {
    const application = await start(notebook({ source: 'one' }, { source: 'two' }));
    const windows = [application.page, await application.newWindow()] as const;
    const [first, second] = windows;
    // The pause between keys stretches the typing, so that the edits of the two windows overlap.
    const type = async (page: Page, index: number, text: string) => {
      await cell(page, index).locator('.cm-content').click();
      await page.keyboard.press('End');
      await page.keyboard.type(text, { delay: 40 });
    };
    for (const page of windows) await edit(page);
    await Promise.all([type(first, 0, ' first'), type(second, 1, ' second')]);
    // Both windows must arrive at the same text, with neither edit overwriting the other.
    for (const page of windows)
      await soon(() => page.locator('.cm-line').allTextContents()).toEqual(['one first', 'two second']);

    limitFiles(application, 10);
    await type(second, 0, '!');
    await second.locator('.unsaved-notice').waitFor();
    // The exclamation mark is not on the disk yet, so restoring the cell must bring back its text
    // from memory.
    await cell(second, 0).getByRole('button', { name: '删除单元格' }).press('Enter');
    await second.getByRole('button', { name: '恢复删除的单元格' }).press('Enter');
    limitFiles(application, 'unlimited');
    await type(second, 1, '?');
    // The window closes right after the last key, so the question mark reaches the file only if
    // closing waits for it. With void, the call does not wait for an answer from a window that is
    // going away.
    await second.evaluate(() => void window.kq.closeWindow());
    await application.windows(1);
    expect(saved(application).cells).toMatchObject([{ source: ['one first!'] }, { source: ['two second?'] }]);
  },
  180_000,
);
