/*
 * Edits real files through the application's windows and compares them on disk, byte for byte
 * where encoding matters. One application and one folder serve all the tests, so they depend on
 * their order: windows.md gets an x in the first and a y in a later one, and the last closes
 * whatever is still open.
 */
import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { beforeAll, expect, it } from 'vitest';
import { type Application, closedBy, createSandbox, launch, startApplication } from '../harness/index.ts';

const sandbox = createSandbox();
const folder = sandbox.home;
const put = (name: string, content: string | Uint8Array) => {
  writeFileSync(join(folder, name), content);
  return join(folder, name);
};
const content = (name: string) => readFileSync(join(folder, name));
const utf8 = (name: string) => content(name).toString();

const soon = <T>(value: () => T) => expect.poll(value, { timeout: 20_000 });

let shown: Application;
/**
 * Types at the end of the first line that contains `before`, in the window titled with the file's
 * name.
 */
const edit = async (name: string, before: string, typed: string): Promise<Page> => {
  const page = await shown.window(name);
  await page.locator('.cm-line', { hasText: before }).first().click();
  await page.keyboard.press('End');
  await page.keyboard.type(typed);
  return page;
};

/**
 * Four bytes that aren't valid UTF-8, which the editor has to show as 字幕, between mixed line
 * endings. Saving must keep both.
 */
const subtitles = Buffer.concat([Buffer.from('1\r\n'), Buffer.from([0xd7, 0xd6, 0xc4, 0xbb]), Buffer.from('\r\n2\n')]);
/**
 * A byte order mark and CRLF endings, which must also survive an edit.
 */
const windowsNote = Buffer.from('\uFEFF# 一\r\n\r\n二\r\n');

beforeAll(async () => {
  const files = [put('gb.srt', subtitles), put('windows.md', windowsNote), put('shared.txt', '1\n2\n3\n4\n')];
  shown = await startApplication({ sandbox, args: files });
});

it('changes one letter of a file and nothing else', async () => {
  await edit('gb.srt', '字幕', 'x');
  await edit('windows.md', '二', 'x');
  await soon(() => content('gb.srt').length).toBe(subtitles.length + 1);
  // The x belongs at offset 7: three bytes for "1\r\n" and four for the word. The rest must be
  // unchanged.
  expect(content('gb.srt')).toEqual(Buffer.concat([subtitles.subarray(0, 7), Buffer.from('x'), subtitles.subarray(7)]));
  await soon(() => utf8('windows.md')).toBe('\uFEFF# 一\r\n\r\n二x\r\n');
});

it('keeps both when the file changes outside while somebody types', async () => {
  const page = await edit('shared.txt', '1', ' mine');
  put('shared.txt', '1\n2\n3\n4 theirs\n');
  await page.keyboard.type('!');
  const both = '1 mine!\n2\n3\n4 theirs\n';
  await soon(() => utf8('shared.txt')).toBe(both);
  // The text ends in a newline, so split yields a last empty string, matching the editor's empty
  // last line.
  await soon(() => page.locator('.cm-line').allTextContents()).toEqual(both.split('\n'));
});

it('shows an outside change that brings back the text it last heard of', async () => {
  const page = await shown.window('shared.txt');
  // The second round writes the very text the editor took in during the first. It still counts as
  // a change, since the file had become "as it was!" in between.
  for (const _ of ['heard of', 'brought back']) {
    put('shared.txt', 'as it was');
    await soon(() => page.locator('.cm-line').allTextContents()).toEqual(['as it was']);
    await edit('shared.txt', 'as it was', '!');
    await soon(() => utf8('shared.txt')).toBe('as it was!');
  }
});

it('says when it can’t save, keeps the text and the window, and saves it later', async () => {
  mkdirSync(join(folder, 'stick'));
  const path = put('stick/far.md', 'far\n');
  // This second process hands its file to the running application and ends with 0; the window then
  // appears in the first.
  expect(await launch(sandbox, { args: [path] }).ended()).toBe(0);
  await (await shown.window('far.md')).getByText('far').waitFor();
  // With the folder renamed away the path is gone, so saving on Ctrl+W fails. The window must stay
  // and keep the text.
  renameSync(join(folder, 'stick'), join(folder, 'away'));
  const page = await edit('far.md', 'far', ' away');
  await page.keyboard.press('Control+w');
  const notice = page.getByRole('alert');
  await notice.waitFor();
  expect(await page.locator('.cm-content').innerText()).toContain('far away');

  // Once the folder is back, the button in the notice saves the text that was held.
  renameSync(join(folder, 'away'), join(folder, 'stick'));
  await notice.getByRole('button').click();
  await notice.waitFor({ state: 'detached' });
  expect(utf8('stick/far.md')).toBe('far away\n');
});

it('saves what was just typed when the window closes, and gives a file to its own window only', async () => {
  const [one, other] = await Promise.all([shown.window('windows.md'), shown.window('shared.txt')]);
  // The window's address carries its file's id in the hash. The other window then tries that id
  // and must be turned down for info, read and write alike.
  const id = decodeURIComponent(new URL(one.url()).hash.replace('#quick-open=', ''));
  const ask = (page: Page) =>
    page.evaluate(async (id) => {
      const { quickMd } = (window as unknown as { kq: { quickMd: Record<string, (...args: string[]) => unknown> } }).kq;
      const calls = [quickMd.info!(id), quickMd.read!(id), quickMd.write!(id, 'stolen')];
      return (await Promise.allSettled(calls)).map(({ status }) => status);
    }, id);
  expect(await ask(other)).toEqual(['rejected', 'rejected', 'rejected']);

  await edit('windows.md', '二x', 'y');
  await closedBy(one, one.keyboard.press('Control+w'));
  // Read without polling: the save has to be complete by the time the window is gone.
  expect(utf8('windows.md')).toBe('\uFEFF# 一\r\n\r\n二xy\r\n');
});

it('ends with the last file, and leaves nothing behind', async () => {
  for (const page of shown.pages()) {
    // The page may vanish before evaluate returns, so that error is swallowed.
    await page.evaluate(() => window.kq.closeWindow()).catch(() => {});
  }
  expect(await shown.ended()).toBe(0);
  // Opening single files must not create a library.
  expect(existsSync(sandbox.library)).toBe(false);
});
