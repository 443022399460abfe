/*
 * Moves windows of two real programs to the work screen and checks each way they come home. The
 * original places are noted before the application starts, and every return is measured against
 * them. What has been moved is kept in `moved.json`, which lets a new run restore windows after
 * the last one was killed. The conversation id given to `call` decides whose windows a request may
 * put back.
 */
import { readFileSync } from 'node:fs';
import type { Approval, SessionConfig } from '@lumivane/core/channels';
import { expect, it } from 'vitest';
import { runTurn } from '../dudor/steps.ts';
import { startFakeModel, textOf } from '../harness/fake-model.ts';
import { type Application, startApplication } from '../harness/index.ts';
import { startPrograms } from '../harness/programs/index.ts';

it('takes windows to a screen of its own, and home after a kill, at quitting and on request', {
  timeout: 180_000,
}, async (test) => {
  const programs = await startPrograms(test, { monitors: true });
  const model = await startFakeModel('好了');
  await programs.open('l3afpad');
  await programs.open('galculator');
  const placeOf = async (name: string) => {
    const windows = (await programs.ask('list-windows')).data as { app_name: string; bounds: { x: number } }[];
    return windows.find((window) => window.app_name === name)?.bounds;
  };
  const [editor, calculator] = [await placeOf('l3afpad'), await placeOf('galculator')];

  // Replaced after the kill. The helpers below look at `app` whenever they are called, so they go
  // on with the new instance.
  let app: Application = await startApplication({
    files: { 'home/p/a': '' },
    env: { ...model.env, ...programs.env },
  });
  const call = async (args: object, sid = '.vibe::1') => {
    const config: SessionConfig = { root: app.sandbox.path('home/p') };
    model.reply({ tools: [{ name: 'desktop_screen', args }] });
    const { cards } = await runTurn(app.page, sid, config, '试试', 'allow');
    const results = model.requests.at(-1)!.body.messages.filter(({ role }) => role === 'tool');
    return { cards: cards.map(({ title }: Approval) => title), text: textOf(results.at(-1)!) };
  };
  // Reads the file from disk each time, which works while the application is down as well.
  const record = () =>
    JSON.parse(readFileSync(app.sandbox.path('data/desktop/moved.json'), 'utf8')).moved as { key: string }[];

  expect(await call({ action: 'status' })).toEqual({ cards: [], text: '工作屏没开' });
  const moved = await call({ action: 'move_in', app: 'l3afpad' });
  // Access to the program and opening the screen are two separate questions.
  expect(moved.cards).toEqual(['让 AI 读取、操作「l3afpad」', '打开工作屏']);
  expect(moved.text).toMatch(/^工作屏 2：1920×1080，左上角在 \(1500, 0\)\nw-\d+ 「.*」 移进了工作屏$/);
  expect((await placeOf('l3afpad'))!.x).toBeGreaterThan(1500);
  expect(record()).toMatchObject([{ key: '.vibe::1' }]);

  // Nothing can be tidied up in a kill. The extra monitor goes away all the same, while the
  // window's return has to wait for the restart, which works from the record.
  await app.kill();
  await expect.poll(programs.monitors).toBe(1);
  app = await app.restart();
  await expect.poll(() => placeOf('l3afpad'), { timeout: 20_000 }).toEqual(editor);
  await expect.poll(record).toEqual([]);

  // Each conversation puts back its own windows, and a person all of them.
  await call({ action: 'move_in', app: 'l3afpad' });
  await call({ action: 'move_in', app: 'galculator' }, '.vibe::2');
  // The editor was moved by the first conversation, so the second finds nothing of its own to put
  // back.
  expect((await call({ action: 'move_back', app: 'l3afpad' }, '.vibe::2')).text).toBe('没有要放回的窗口');
  expect((await call({ action: 'move_back' }, '.vibe::2')).text).toMatch(/^放回了原位：w-\d+ 「galculator」$/);
  // The one entry left is the editor's.
  expect([await placeOf('galculator'), record().length]).toEqual([calculator, 1]);
  // Resetting a conversation sends its windows home without a tool call.
  await app.page.evaluate(() => window.kq.agent.reset('.vibe::1'));
  await expect.poll(() => placeOf('l3afpad')).toEqual(editor);

  await call({ action: 'move_in', app: 'galculator' }, '.vibe::2');
  // The display vanishes with the calculator still on it, and the window must come home unasked.
  // The next move then has to open the screen again.
  await programs.secondMonitor(null);
  await expect.poll(() => placeOf('galculator')).toEqual(calculator);
  await call({ action: 'move_in', app: 'galculator' }, '.vibe::2');
  expect(await programs.monitors()).toBe(2);
  // Quitting waits for windows and monitor to be put back; this bounds how long that may take.
  const asked = performance.now();
  await app.quit();
  expect(performance.now() - asked).toBeLessThan(10_000);
  // The application has ended by now, so the empty record is what it left on disk.
  expect([await placeOf('galculator'), await programs.monitors(), record()]).toEqual([calculator, 1, []]);
  await model.close();
});
