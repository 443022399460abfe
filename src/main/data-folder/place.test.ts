/*
 * Checks on real temporary folders how the data folder is found and prepared: moved from its
 * former name, left alone, or isolated. Each test gets its own folder from `appData`, removed when
 * the test ends.
 */
import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { findDataPlace, prepare } from './place.ts';

function appData(...folders: string[]) {
  const path = mkdtempSync(join(tmpdir(), 'lumivane-place-'));
  onTestFinished(() => rmSync(path, { recursive: true, force: true }));
  for (const folder of folders) {
    mkdirSync(join(path, folder));
    // The file bears its folder's name, so it shows where the contents went: after the move,
    // `lumivane` holds a file `Orvindale`.
    writeFileSync(join(path, folder, folder), '');
  }
  return path;
}

it('moves what the former product left, once', () => {
  const path = appData('Orvindale');
  prepare(findDataPlace(path, ''));
  expect(existsSync(join(path, 'lumivane', 'Orvindale'))).toBe(true);
  expect(findDataPlace(path, '').former).toBeNull();
});

it('moves nothing over an existing data folder', () => {
  const path = appData('Orvindale', 'lumivane');
  prepare(findDataPlace(path, ''));
  expect(existsSync(join(path, 'Orvindale', 'Orvindale'))).toBe(true);
});

it('keeps an isolated instance in its own folder', () => {
  const path = appData();
  const own = join(path, 'isolated');
  const place = findDataPlace(path, own);
  prepare(place);
  expect(place).toMatchObject({ folder: own, downloads: join(own, 'Downloads') });
  expect(existsSync(join(own, 'Downloads'))).toBe(true);
});

// `/proc` takes no new folders, even from root, so the error of `mkdirSync` must come through.
it.runIf(process.platform === 'linux')('gives up where no folder can be made', () => {
  expect(() => prepare(findDataPlace(appData(), '/proc/none'))).toThrow('/proc/none');
});
