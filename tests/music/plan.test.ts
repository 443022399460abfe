/*
 * Fills in a song's brief by hand and checks that the words survive a killed engine, a refused
 * value, a second window and a page closed in mid-word. Words typed in a page are looked for in
 * the project file or in the fields of another window, while a separate client of the engine plays
 * the agent and moves the stages on. The parts share one song until a second one is made near the
 * end, and the last check goes back to the first song.
 */
import { readFileSync } from 'node:fs';
import type { BriefState, OpenProject } from '@lumivane/core/music';
import type { Page } from 'playwright-core';
import { expect, it } from 'vitest';
import { askEngine, askForPort, newSong, startMusic } from '../harness/index.ts';

const soon = { timeout: 30_000 };

async function showPlan(page: Page): Promise<void> {
  await page.getByRole('button', { name: '工程菜单' }).click();
  await page.getByRole('menuitem', { name: '歌曲方案' }).click();
  await page.getByLabel('一句话理解').waitFor(soon);
}

/**
 * Enter follows the text so that the field is handed in. The label is matched exactly because
 * other labels may contain the same word.
 */
async function write(page: Page, field: string, words: string): Promise<void> {
  await page.getByLabel(field, { exact: true }).fill(words);
  await page.keyboard.press('Enter');
}

/** Another client of the engine, which has the song at this path open. */
async function client(page: Page, path: string) {
  await askForPort(page);
  await page.waitForFunction(() => window.enginePorts.length > 0);
  const { project } = await askEngine<OpenProject>(page, 'project.open', { path });
  return {
    stage: <T>(args: object, actor = 'human') => askEngine<T>(page, 'agent.stage', { project, args, actor }),
    // Takes the newest port, since a page can collect several of them over time.
    pid: () => page.evaluate(() => window.enginePorts.at(-1)!.pid),
  };
}

it('keeps every word of a brief, whatever dies or closes, and shows what agents add and where they are', async () => {
  await using app = await startMusic();
  const { page } = app;
  const [{ path }] = await page.evaluate(() => window.kq.music.list());
  // Reads the project file itself, so a match means the words are on disk. The result is undefined
  // while the file has no brief, which polling simply waits out.
  const inFile = () => JSON.parse(readFileSync(path, 'utf8')).brief?.userWritten;
  const openGroup = (name: string) => page.locator('summary').filter({ hasText: name }).click();
  await showPlan(page);
  await write(page, '一句话理解', '雨夜里一个人开车回家');

  const other = await app.newWindow();
  const engine = await client(other, path);
  // The engine dies between two fields: the first was entered before, the next is entered while it
  // may still be gone, and both have to reach the file.
  process.kill(await engine.pid(), 'SIGKILL');
  await write(page, '情绪', '孤独、温柔');
  const { stage } = await client(other, path);
  // Written as an agent, the scale must show up only as the field's placeholder and leave the
  // person's own words as they are.
  await stage({ action: 'set_brief', brief: { harmony: { scale: '多利亚' } } }, 'agent:x');
  // The mood was typed as one text, and the mark 、 splits it into two entries.
  await expect.poll(inFile, soon).toMatchObject({ summary: '雨夜里一个人开车回家', mood: ['孤独', '温柔'] });
  await openGroup('调性与和声');
  await page.getByPlaceholder('多利亚').waitFor(soon);
  expect(await page.getByLabel('一句话理解').inputValue()).toBe('雨夜里一个人开车回家');
  expect(await page.getByLabel('情绪').inputValue()).toBe('孤独、温柔');

  // One field that can't be keeps none of the others back.
  await openGroup('节奏与律动');
  // 900 lies outside 20 to 400 and is refused, but the title entered after it still has to be
  // saved.
  await write(page, '速度', '900');
  await page.getByText('要在 20 到 400 之间').waitFor(soon);
  await write(page, '标题', '雨刷');
  await expect.poll(inFile, soon).toMatchObject({ title: '雨刷' });
  await write(page, '速度', '92');
  await expect.poll(inFile, soon).toMatchObject({ rhythm: { bpm: 92 } });

  // Two windows write into the same brief.
  await other.getByText('音乐', { exact: true }).click();
  await showPlan(other);
  await write(other, '风格标签', '梦幻流行');
  await write(page, '歌词语言', '中文');
  // Each window is asked for the field that the other one wrote.
  for (const [window, field, words] of [
    [page, '风格标签', '梦幻流行'],
    [other, '歌词语言', '中文'],
  ] as const)
    await expect.poll(() => window.getByLabel(field).inputValue(), soon).toBe(words);

  await stage({ action: 'start' });
  // The engine may refuse to advance, and that is tolerated: what counts is that the page marks a
  // current stage.
  await stage({ action: 'advance' }).catch(() => {});
  await page.locator('[data-sec=stages] [aria-current=step]').waitFor(soon);

  // Another song has a brief of its own, and the window closes in the middle of a word.
  await page.getByRole('button', { name: '工程菜单' }).click();
  await page.getByRole('menuitem', { name: '关闭工程' }).click();
  await newSong(page);
  await showPlan(page);
  await expect.poll(() => page.getByLabel('标题', { exact: true }).inputValue()).toBe('');
  await page.getByLabel('一句话理解').pressSequentially('清晨的');
  // Enter was not pressed, and the page closes without running its beforeunload handlers, so the
  // words must be kept without either.
  await page.close({ runBeforeUnload: false });
  const later = await app.newWindow();
  await later.getByText('音乐', { exact: true }).click();
  await showPlan(later);
  await expect.poll(() => later.getByLabel('一句话理解').inputValue(), soon).toBe('清晨的');
  // This client still has the first song open, so its title shows that the second song's brief
  // didn't replace it.
  const { userWritten } = await stage<BriefState>({ action: 'brief' });
  expect(userWritten).toMatchObject({ title: '雨刷' });
}, 180_000);
