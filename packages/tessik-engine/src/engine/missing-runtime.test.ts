/*
 * Runs the check on a temporary folder in place of the Windows one, first without the library and
 * then with it.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { missingRuntime } from './missing-runtime.ts';

it('says what a new Windows lacks for sound, and where it is', () => {
  const windows = mkdtempSync(join(tmpdir(), 'windows-'));
  const { zh, en } = missingRuntime('win32', windows)!.texts;
  for (const text of [zh, en]) expect(text).toMatch(/VCRUNTIME140\.dll.*https:\/\/\S+\.exe/);
  mkdirSync(join(windows, 'System32'));
  writeFileSync(join(windows, 'System32', 'VCRUNTIME140.dll'), '');
  // An empty file will do, as only its existence counts; on Linux the folder isn't looked at.
  expect([missingRuntime('win32', windows), missingRuntime('linux', '/nowhere')]).toEqual([undefined, undefined]);
  rmSync(windows, { recursive: true });
});
