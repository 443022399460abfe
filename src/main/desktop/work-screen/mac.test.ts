/*
 * Runs the driver and the real process handling against a small helper script, which is written to
 * a temporary folder. The script appends each start, command and end to a notes file, and the test
 * reads from it how long the helper lived. The steps build on each other: probe, idle end, open
 * and close, then two crashes and a new start.
 */
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DESKTOP_DEFAULTS } from '@lumivane/ai/desktop';
import { expect, it, vi } from 'vitest';
import { createMacScreen, macDriver } from './index.ts';

/**
 * Display 13 makes it exit with code 9 before it notes the command, which stands for a crash. It
 * notes 'end' when its input closes.
 */
const HELPER = `import { appendFileSync } from 'node:fs';
import { createInterface } from 'node:readline';
const note = (text) => appendFileSync(process.env.NOTES, text + '\\n');
note('start ' + process.argv[2]);
const bounds = { x: 1440, y: 0, width: 1920, height: 1080 };
const answers = { ping: { version: 1, api: true }, create: { displayId: 7, bounds, scale: 2 }, windowAt: { top: 0, hits: [] } };
const lines = createInterface({ input: process.stdin });
lines.on('line', (line) => {
  const { id, cmd, displayId } = JSON.parse(line);
  if (displayId === 13) process.exit(9);
  note(cmd);
  console.log(JSON.stringify({ id, ok: true, data: answers[cmd] ?? null }));
});
lines.on('close', () => note('end'));`;

it('keeps the helper of a Mac only as long as there is a use for it', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'mac-'));
  const notes = join(folder, 'notes');
  writeFileSync(join(folder, 'helper.mts'), HELPER);
  const log = vi.fn();
  const helper = createMacScreen(join(folder, 'helper.mts'), { env: { NOTES: notes }, idleMs: 80, log });
  const driver = macDriver(helper);
  const gone = vi.fn();
  driver.onGone!(gone);
  const noted = () => readFileSync(notes, 'utf8').trim().split('\n');

  expect(await driver.probe()).toEqual({ supported: true });
  await vi.waitFor(() => expect(noted()).toEqual(['start serve', 'ping', 'end']));
  expect(await driver.windowAt!(1, 2)).toEqual({ top: 0, hits: [] });
  // No stop is called after windowAt, so here the idle time of 80 ms ends the helper.
  await vi.waitFor(() => expect(noted().slice(3)).toEqual(['start serve', 'windowAt', 'end']));

  // The outside tool's coordinates count.
  const listed = { id: '7', bounds: { x: 1500, y: 0, width: 1920, height: 1080 } };
  // The first listing fails, so open has to look a second time.
  const displays = vi.fn(async () => [listed]).mockRejectedValueOnce(new Error('not yet'));
  const { screen } = DESKTOP_DEFAULTS();
  // The listed display has no scale, so the 2 comes from the helper's answer.
  expect(await driver.open(screen, displays)).toEqual({ ...listed, scale: 2 });
  // Longer than the idle time of 80 ms: only the display that it holds keeps the helper running.
  await new Promise((resolve) => setTimeout(resolve, 200));
  expect(helper.running()).toBe(true);
  await driver.close('7');
  expect([helper.running(), noted().slice(-3), gone.mock.calls]).toEqual([false, ['create', 'destroy', 'end'], []]);

  // Each destroy starts a helper that exits at once, which makes the two crashes after which the
  // probe below is refused a launch.
  for (const _ of [1, 2]) await expect(helper.destroy(13)).rejects.toThrow('lumivane-desktop serve exited (9)');
  expect(gone).toHaveBeenCalledTimes(2);
  expect(await driver.probe()).toEqual({ supported: false, error: 'lumivane-desktop serve crashed twice' });
  await driver.open(screen, displays);
  await driver.close('7');
  expect(log).toHaveBeenCalledWith('serve-exit', 9);
});
