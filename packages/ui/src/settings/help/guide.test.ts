/*
 * Checks the Chinese and English guides against the shortcut catalogue and the interface's own
 * texts, so that renaming a button or changing a standard key without changing the guide fails a
 * test.
 */
import { english as texts } from '@lumivane/core/english';
import english from '@lumivane/core/guide/all.en.md?raw';
import chinese from '@lumivane/core/guide/all.zh.md?raw';
import { expect, it } from 'vitest';
import { SHORTCUT_CATALOG } from '../../kit/shortcuts/index.ts';

it('names the standard keys in the guide, where agents read them', () => {
  // The Set merges equal keys: K on both systems gives `{{id K}}`, while K and J give `{{id K
  // J}}`. A missing key is written as a dash.
  const known = SHORTCUT_CATALOG.map(
    ({ id, mac, other }) => `{{${[id, ...new Set([mac || '–', other || '–'])].join(' ')}}}`,
  );
  const named = (english + chinese).match(/\{\{[a-z][^}]*\}\}/g);
  expect(named?.filter((shortcut) => !known.includes(shortcut))).toEqual([]);
});

/** Quoted in the guide without being a whole text of the interface: signs, products, and what people say or type. */
const OTHERS = {
  english: [
    ...['+', 'A/B', 'Guitar amp', 'Transfer to …', 'portable context', 'in the background', 'task', 'kitten'],
    ...['import the PDFs in my downloads into Physics', 'make a map of chapter 2', 'which cards mention entropy?'],
  ],
  chinese: ['+', 'A/B', '吉他箱头', '转接到 …', '便携上下文', '改了 N 个文件', 'Zarize', 'Dudor', 'Corvash'],
};

it.each([
  ['english', english, /[“"]([^”"\n]{1,80})[”"]/g, Object.values(texts)],
  ['chinese', chinese, /「([^」]{1,80})」/g, Object.keys(texts)],
] as const)('calls buttons and menus in the %s guide what the interface calls them', (language, guide, quoted, all) => {
  const bare = (text: string) => text.replace(/[….:：]+$/, '');
  const known = new Set([...all.map(bare), ...OTHERS[language].map(bare)]);
  // A menu path such as “A → B” counts as two names.
  const names = Array.from(guide.matchAll(quoted), ([, name]) => name!.split(/ *[→›] */)).flat();
  // Without this, a pattern that finds nothing would pass the next check.
  expect(names.length).toBeGreaterThan(100);
  expect(names.filter((name) => !known.has(bare(name)))).toEqual([]);
});
