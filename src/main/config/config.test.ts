/*
 * Checks reading and writing of the settings on real files, with the application's own saving
 * functions. Most cases ask what survives when a file holds something unexpected or can't be read.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { saveFileNow, setAside } from '../save/index.ts';
import { readConfig, writeConfig } from './config.ts';

/**
 * Without `text` there is no file at first, only the path for one.
 */
function configFile(text?: string) {
  const folder = mkdtempSync(join(tmpdir(), 'lumivane-config-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  const path = join(folder, 'config.json');
  if (text !== undefined) writeFileSync(path, text);
  return { folder, path, write: (record: object) => writeConfig(path, { ...record }, { saveFileNow, setAside }) };
}

it('keeps what other versions wrote', () => {
  const { path, write } = configFile('{"vaultPath":"/a","later":{"x":1}}');
  write({ ...readConfig(path), vaultPath: '/b' });
  expect(JSON.parse(readFileSync(path, 'utf8'))).toEqual({ vaultPath: '/b', later: { x: 1 } });
});

it('reads what an editor has saved with a byte-order mark', () => {
  const { folder, path, write } = configFile('\uFEFF{"vaultPath":"/a"}\r\n');
  expect(readConfig(path)).toEqual({ vaultPath: '/a' });
  write({ ...readConfig(path), lightsY: 3 });
  // Had the mark made the file unreadable, the write would have set it aside, and a second name
  // would stand here.
  expect(readdirSync(folder)).toEqual(['config.json']);
});

it('keeps all settings when the file could not be read for a moment', () => {
  const { path, write } = configFile();
  // A link to itself fails with an error other than ENOENT, so the file counts as unreadable, not
  // absent.
  symlinkSync(path, path);
  const record = readConfig(path);
  rmSync(path);
  writeFileSync(path, '{"vaultPath":"/a","sync":{}}');
  // The record was read as empty. Since that failure was remembered, the write adds the keys now
  // on disk, and only `lightsY` comes from the record.
  write({ ...record, lightsY: 3 });
  expect(readConfig(path)).toEqual({ vaultPath: '/a', sync: {}, lightsY: 3 });
});

it('takes only text for the place of the library', () => {
  expect(readConfig(configFile('{"vaultPath":7,"lightsY":3}').path)).toEqual({ lightsY: 3 });
});

// Cut off, not an object, and empty: each counts as unreadable.
it.each(['{"vaultPath":"/a","sy', '[]', ''])('keeps a copy of an unreadable file: %j', (broken) => {
  const { folder, path, write } = configFile(broken);
  expect(readConfig(path)).toEqual({});
  write({ lightsY: 3 });
  // The second write finds a readable file and sets nothing aside, so the copy still holds the
  // broken text.
  write({ lightsY: 4 });
  expect(readdirSync(folder).sort()).toEqual(['config.json', 'config.json.broken']);
  expect(readFileSync(`${path}.broken`, 'utf8')).toBe(broken);
});
