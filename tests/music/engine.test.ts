/*
 * Follows the engine's process from its start to its end, using process ids and the project on
 * disk. The first test kills the engine, quits the application and kills the application, and
 * after each looks for the track written just before. The second checks that a trashed song is not
 * written again and that the engine ends once the page has let go of it. A page gets at the engine
 * through ports, which it collects in a list.
 */
import { existsSync, readFileSync } from 'node:fs';
import type { OpenProject, Transacted } from '@lumivane/core/music';
import type { Page } from 'playwright-core';
import { expect, it, vi } from 'vitest';
import { askEngine as ask, askForPort, startApplication } from '../harness/index.ts';

/** The page's ports so far; `count` are to be there. */
async function ports(page: Page, count: number): Promise<{ gen: number; pid: number }[]> {
  // Waits for exactly this many. Ports of engines that have ended stay in the list, so the newest
  // is the last.
  await page.waitForFunction((wanted) => window.enginePorts.length === wanted, count);
  return page.evaluate(() => window.enginePorts.map(({ gen, pid }) => ({ gen, pid })));
}

const addTrack = (project: string, id: string) => ({
  project,
  commands: [{ cmd: 'addTrack', track: { id, name: id, kind: 'instrument' } }],
});
/**
 * Reads the file and not the engine, so it shows what has really been saved.
 */
const tracksIn = (path: string) => Object.keys(JSON.parse(readFileSync(path, 'utf8')).tables.tracks);

function isRunning(pid: number): boolean {
  try {
    // Signal 0 is not delivered; it just tests for the process, and throws when there is none.
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}

const env = { KQ_MUSIC_NULL_AUDIO: '1', KQ_MUSIC_IDLE_MS: '1500' };
const song = { title: '雨', bpm: 96, timeSignature: [4, 4], bars: 8 };

it('runs the engine while a window makes music, and loses nothing of it', async () => {
  const app = await startApplication({ env });
  const { page } = app;
  // Asking for the status does not start an engine: the generation is still 0.
  expect(await page.evaluate(() => window.kq.music.status())).toEqual({
    available: true,
    state: 'stopped',
    gen: 0,
    nullAudio: true,
  });

  await askForPort(page);
  const [first] = await ports(page, 1);
  const { path, cacheDir, assetRoots } = await page.evaluate(() => window.kq.music.reserve('雨'));
  const opened = await ask<OpenProject>(page, 'project.create', { path, cacheDir, assetRoots, new: song });
  await ask<Transacted>(page, 'project.transact', addTrack(opened.project, 'kept'));
  // Nothing asks for a save, so the file is polled. The kill below has to wait for this, as
  // SIGKILL leaves the engine no time to write.
  await vi.waitFor(() => expect(tracksIn(path)).toEqual(['kept']), 5000);

  process.kill(first!.pid, 'SIGKILL');
  // The page has not asked again; the port of the next engine comes by itself.
  const [, second] = await ports(page, 2);
  expect(second!.gen).toBe(2);
  // The new process has to open the song anew, and can still undo what was done before the kill.
  const again = await ask<OpenProject>(page, 'project.open', { path });
  expect(again).toMatchObject({ title: '雨', canUndo: true });

  // What was written a moment before the end is saved by the quit.
  await ask(page, 'project.transact', addTrack(again.project, 'last'));
  expect(await app.quit()).toBe(0);
  expect([isRunning(second!.pid), tracksIn(path)]).toEqual([false, ['kept', 'last']]);

  const next = await app.restart();
  await askForPort(next.page);
  const [third] = await ports(next.page, 1);
  const last = await ask<OpenProject>(next.page, 'project.open', { path });
  // The application is killed right after this edit. The engine has to notice, save the track and
  // end by itself.
  await ask(next.page, 'project.transact', addTrack(last.project, 'orphan'));
  await next.kill();
  await vi.waitFor(() => expect(isRunning(third!.pid)).toBe(false), 15_000);
  expect(tracksIn(path)).toEqual(['kept', 'last', 'orphan']);
});

it('lets go of the engine a while after the last window has, and of a song that is thrown away', async () => {
  const app = await startApplication({ env });
  const { page } = app;
  await askForPort(page);
  const [engine] = await ports(page, 1);
  const { path } = await page.evaluate(() => window.kq.music.reserve('雨'));
  const { project } = await ask<OpenProject>(page, 'project.create', { path, new: song });
  await ask(page, 'project.transact', addTrack(project, 'gone'));
  await page.evaluate((at) => window.kq.music.trash(at), path);
  await expect(ask(page, 'project.transact', addTrack(project, 'late'))).rejects.toThrow('project.not_open');
  // Long enough for a delayed save to bring the file back, if one were still to come.
  await page.waitForTimeout(1500);
  expect(existsSync(path)).toBe(false);

  await page.evaluate(async () => {
    const frame = document.body.appendChild(document.createElement('iframe'));
    // A frame inside the page asks its parent for a port. Half a second later the page still has
    // its one port.
    frame.srcdoc = '<script>parent.postMessage({ type: "tessik:request-port" }, "*")</script>';
    await new Promise((resolve) => setTimeout(resolve, 500));
  });
  expect(await ports(page, 1)).toHaveLength(1);
  // Reloading drops the page's hold on the engine. The generation stays 1 below, so no other
  // engine was started.
  await page.reload();
  await vi.waitFor(() => expect(isRunning(engine!.pid)).toBe(false), 10_000);
  expect(await page.evaluate(() => window.kq.music.status())).toMatchObject({ state: 'stopped', gen: 1 });
});
