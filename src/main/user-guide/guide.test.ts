/*
 * Checks how the user's copy of the guide is kept up to date, and how a section is found in its
 * text. The stored digest of the last written copy tells an untouched copy from an edited one.
 */
import { createHash } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setLang } from '@lumivane/core/i18n';
import { setFolder } from '@lumivane/runtime';
import { expect, it } from 'vitest';
import { folderWith } from '../../../tests/harness/folder.ts';
import { loadConfig, saveConfig } from '../config/index.ts';
import { ensureGuide, guideSection, readGuide } from './index.ts';

const sha1 = (text: string) => createHash('sha1').update(text).digest('hex');

async function startWith(copy?: string, guideSha?: string) {
  const data = folderWith(copy === undefined ? {} : { '使用说明.md': copy });
  // The folder must be set first, so that the configuration and the guide use this one.
  setFolder('userData', data);
  saveConfig({ guideSha });
  await ensureGuide();
  return { copy: readFileSync(join(data, '使用说明.md'), 'utf8'), guideSha: loadConfig().guideSha };
}

it('updates the copy unless the user has edited it', async () => {
  const first = await startWith();
  expect(first.guideSha).toBe(sha1(first.copy));
  expect(first.copy).toMatch(/`(Ctrl|Cmd)\+Z`/);
  expect(first.copy).not.toMatch(/\{\{[\w.]+[ }]/);
  // The digest fits "old", so that copy is replaced. A current copy without a digest gets one, and
  // "mine" doesn't fit and stays.
  expect(await startWith('old', sha1('old'))).toEqual(first);
  expect(await startWith(first.copy)).toEqual(first);
  expect((await startWith('mine', sha1('old'))).copy).toBe('mine');
  expect(await readGuide()).toBe('mine');
  setLang('en');
  expect(await readGuide()).toContain('mind map');
});

it('finds sections with what belongs to them', () => {
  const guide = '## Keys\na\n### Map keys\n```\n## no heading\n```\n## Math\nb';
  // Case doesn't matter, and the section runs through its subheading and the fenced "## no
  // heading" up to the next heading of its level.
  expect(guideSection(guide, 'KEYS')).toBe(guide.replace('\n## Math\nb', ''));
  expect(guideSection(guide, 'heading')).toMatch(/:\nKeys\n {2}Map keys\nMath$/);
  expect(guideSection(guide, ' ')).toBe(guide);
});
