import english from '@lumivane/core/guide/all.en.md?raw';
import chinese from '@lumivane/core/guide/all.zh.md?raw';
import { expect, it } from 'vitest';
import { SHORTCUT_CATALOG } from '../../kit/shortcuts/index.ts';

it('names the standard keys in the guide, where agents read them', () => {
  const known = SHORTCUT_CATALOG.map(
    ({ id, mac, other }) => `{{${[id, ...new Set([mac || '–', other || '–'])].join(' ')}}}`,
  );
  const named = (english + chinese).match(/\{\{[a-z][^}]*\}\}/g);
  expect(named?.filter((shortcut) => !known.includes(shortcut))).toEqual([]);
});
