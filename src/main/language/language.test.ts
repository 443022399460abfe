/*
 * Checks which language a process starts in and what the requests to change it, to save a pack and
 * to delete one do. The files are real, in a temporary folder made for each test, while restarting
 * and its confirmation are mocks that can be counted.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { getLang, setLang, tx } from '@lumivane/core/i18n';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { useFirstLang } from '../language-choice/index.ts';
import { languageRequests } from './requests.ts';

let data = '';
beforeEach(() => {
  data = mkdtempSync(join(tmpdir(), 'lumivane-language-'));
  // The language is state of the i18n module and outlasts a test, so each one has to begin from
  // the same.
  setLang('zh');
});
afterEach(() => rmSync(data, { recursive: true, force: true }));

const choose = (text: string) => writeFileSync(join(data, 'lang.json'), text);

// A file that cannot be read, like the cut-off one, leaves the decision to the system. One that
// can be read but names an unknown language does not: the system is not asked, and `zh` from the
// setup stays. Dutch is not offered, so it falls back to `en`.
it.each([
  { file: '{"lang":"ja"}', system: 'en-GB', expected: 'ja' },
  { file: null, system: 'zh-Hans-CN', expected: 'zh' },
  { file: null, system: 'pt-BR', expected: 'pt' },
  { file: null, system: 'nl-NL', expected: 'en' },
  { file: '{"la', system: 'en-GB', expected: 'en' },
  { file: '{"lang":"xx"}', system: 'en-GB', expected: 'zh' },
])('starts in $expected with $file on a $system system', ({ file, system, expected }) => {
  if (file) choose(file);
  useFirstLang(data, () => [system]);
  expect(getLang()).toBe(expected);
});

function requests() {
  const ports = {
    data: () => data,
    makeFolder: async (path: string) => void mkdirSync(path, { recursive: true }),
    saveFile: async (path: string, text: string) => writeFileSync(path, text),
    saveFileNow: (path: string, text: string) => writeFileSync(path, text),
    removeFile: async (path: string) => rmSync(path, { force: true }),
    mayRestart: vi.fn(async () => true),
    restart: vi.fn(),
    changed: vi.fn(),
  };
  return { ports, ...languageRequests(ports) };
}

it('restarts and renews the menus only for another language, and not against the user’s will', async () => {
  const { ports, set } = requests();
  // Already the current language: it is stored, but adds nothing to the counts at the end.
  await set('zh', true);
  expect(readFileSync(join(data, 'lang.json'), 'utf8')).toBe('{"lang":"zh"}');
  ports.mayRestart.mockResolvedValueOnce(false);
  // A refusal gives false and leaves the language as it was.
  expect([await set('en', true), getLang()]).toEqual([false, 'zh']);
  expect(ports.restart).not.toHaveBeenCalled();
  await set('en', true);
  // Not a language, so the file keeps `en`.
  await set('../en', true);
  expect(readFileSync(join(data, 'lang.json'), 'utf8')).toBe('{"lang":"en"}');
  // Of the four requests only the third, the accepted change to `en`, restarts and renews.
  expect([ports.restart.mock.calls.length, ports.changed.mock.calls.length]).toEqual([1, 1]);
});

it('keeps the choice for this run when it cannot be stored', () => {
  const { set } = requests();
  // Without the folder, writing the choice fails.
  rmSync(data, { recursive: true });
  // Not awaited: the language has to change before `set` first gives way to other code.
  set('en');
  expect(getLang()).toBe('en');
});

it('uses a pack as soon as it is saved, and refuses what is none', async () => {
  const { set, savePack, deletePack } = requests();
  set('fr');
  await savePack('fr', '{"取消":"Laisser"}');
  expect(tx('取消')).toBe('Laisser');
  // Valid JSON but not a pack. The refusal must leave the saved one in use.
  await expect(savePack('fr', '[]')).rejects.toThrow();
  expect(tx('取消')).toBe('Laisser');
  // Has to resolve without effect, since a language that is not known must not become part of a
  // path.
  await savePack('../../fr', '{}');
  await deletePack('fr');
  // Chosen again so that the texts are loaded afresh, now without the deleted pack.
  set('fr');
  expect(tx('取消')).not.toBe('Laisser');
});
