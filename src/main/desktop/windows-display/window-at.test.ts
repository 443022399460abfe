/*
 * Checks the lookup of windows at a point against a small Node program that speaks the same
 * protocol of one JSON object a line. The program logs each start and each question, which shows
 * how many processes were used and what they were asked. The last test puts mocks behind
 * `winDriver` and starts no process.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { expect, it, onTestFinished, vi } from 'vitest';
import { createSandbox } from '../../../../tests/harness/index.ts';
import { winDriver } from './index.ts';
import { createWinWindowAt, type WindowAtOptions } from './window-at.ts';

/** Notes its questions, and is silent on a point at 7. */
const PROGRAM = `#!${process.execPath}
require('node:fs').appendFileSync(__filename + '.log', 'start\\n');
console.log('\\ufeff{"ready":true}\\r');
require('node:readline').createInterface({ input: process.stdin }).on('line', (line) => {
  require('node:fs').appendFileSync(__filename + '.log', line + '\\n');
  const { id, x, cursor } = JSON.parse(line);
  if (cursor) console.log(JSON.stringify({ id, ok: true, data: { x: 4, y: 5 } }));
  else if (x === 8) console.log(JSON.stringify({ id, ok: false, error: { code: 'INTERNAL', message: 'not 8' } }));
  else if (x !== 7) console.log(JSON.stringify({ id, ok: true, data: { top: x, hits: [] } }));
});`;

/**
 * The `.cjs` ending lets the program use `require`. Its ready line starts with a byte order mark
 * and ends in a carriage return, so the reader has to cope with both.
 */
function query(options: WindowAtOptions = {}, program = PROGRAM) {
  const bin = createSandbox().path('powershell.cjs');
  writeFileSync(bin, program, { mode: 0o755 });
  const made = createWinWindowAt({ bin, ...options });
  // The process stays on between questions, so it must be stopped even when a test fails.
  onTestFinished(() => made.stop());
  return { ...made, log: () => readFileSync(`${bin}.log`, 'utf8').trim().split('\n') };
}

it('asks one process many questions, and another after a silence', async () => {
  const { windowAt, cursor, running, log } = query({ timeoutMs: 300 });
  expect(await windowAt(100.4, 200.6, 'C:\\工具')).toEqual({ top: 100, hits: [] });
  // Both questions are under way at once, and each answer has to find its own by `id`.
  const tops = (await Promise.all([windowAt(1, 1), windowAt(2, 2)])).map(({ top }) => top);
  expect(tops).toEqual([1, 2]);
  await expect(windowAt(8, 0)).rejects.toThrow('not 8');
  // The point is rounded, 100.4 to 100 and 200.6 to 201, and `skip` is left out when not given.
  expect(log().slice(0, 3)).toEqual(['start', '{"id":1,"x":100,"y":201,"skip":"C:\\\\工具"}', '{"id":2,"x":1,"y":1}']);
  // The program never answers for 7, so the limit of 300 ms passes and the process is ended with
  // it.
  await expect(windowAt(7, 0)).rejects.toThrow('没有在 0.3 秒里答出');
  // `cursor` gives null here and doesn't start a process for its question; only the next
  // `windowAt` does.
  expect([running(), await cursor()]).toEqual([false, null]);
  await windowAt(3, 3);
  expect(await cursor()).toEqual({ x: 4, y: 5 });
  // One start for all questions up to the late one, and one after it. The refusal for 8 cost no
  // process.
  expect(log().filter((line) => line === 'start')).toHaveLength(2);
});

it('says why it could not ask', async () => {
  const compile = query({}, '#!/bin/sh\necho "Add-Type : 无法添加类型。出现编译错误。" >&2; exit 1');
  await expect(compile.windowAt(1, 1)).rejects.toThrow(/^Add-Type : 无法添加类型。出现编译错误。$/);
  expect(compile.running()).toBe(false);
  // The ready line never comes, so `startMs` decides here and not the limit for an answer.
  const silent = query({ startMs: 50 }, '#!/bin/sh\nexec sleep 60');
  await expect(silent.windowAt(1, 1)).rejects.toThrow('没能及时准备好');
});

it('works without the display’s driver, and carries on why there is no display', async () => {
  const windowAt = vi.fn(async () => ({ top: 0, hits: [] }));
  const driver = winDriver(
    {
      status: async () => ({ driver: 'missing' }),
      open: async () => ({ error: 'ask the user', reason: 'layout', detail: 'why' }),
      close: async () => {},
      install: async () => ({ ok: true }),
    },
    { windowAt, cursor: async () => null },
  );
  expect(await driver.probe()).toEqual({ supported: false, driver: 'missing' });
  await driver.windowAt!(1.5, 2, 'C:\\x');
  // The driver hands on 1.5 as it is; rounding is left to `createWinWindowAt`.
  expect(windowAt).toHaveBeenCalledWith(1.5, 2, 'C:\\x');
  const screen = { name: '', width: 1, height: 1, hidpi: false };
  await expect(driver.open(screen, async () => [])).rejects.toMatchObject({ reason: 'layout', detail: 'why' });
});
