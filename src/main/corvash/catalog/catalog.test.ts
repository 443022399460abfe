/*
 * Checks that catalog texts have English, that versions get the right verdicts, and that a new
 * version table is taken whole or refused. The language and the table in `compatStore` are shared
 * module state, so a test that changes one puts it back through `onTestFinished`. The verdicts for
 * `claude` and `codex` rest on the shipped compat.json and have to follow it.
 */
import { setLang, tx } from '@lumivane/core/i18n';
import { expect, it, onTestFinished } from 'vitest';
import { BUILTIN_META, compat, compatOf, metaTexts, transferCompat } from './index.ts';
import { compatStore } from './versions.ts';

it('has English for every text that pages take from the catalog', () => {
  // In English, a text that `tx` hands back unchanged has no translation, so a failure lists the
  // missing ones.
  setLang('en');
  onTestFinished(() => setLang('zh'));
  expect(BUILTIN_META.flatMap(metaTexts).filter((text) => tx(text) === text)).toEqual([]);
});

// `2.1.1000` shows that parts compare as numbers, and `constructor` that an unknown id finds
// nothing inherited from `Object`.
it.each([
  ['claude', '2.0.9', { state: 'old', tested: false, recommended: '2.1.330' }, 'untested'],
  ['claude', '2.1.325', { state: 'ok', tested: true, recommended: '2.1.330' }, 'untested'],
  ['claude', '2.1.330', { state: 'ok', tested: true }, 'tested'],
  ['claude', '2.1.1000', { state: 'ok', tested: false }, 'untested'],
  ['codex', '0.171.4', { state: 'ok', tested: true }, 'untested'],
  ['codex', '0.169.0', { state: 'ok', tested: false, recommended: '0.171.0' }, 'untested'],
  ['cursor', '0.9.0', { state: 'ok', tested: false }, 'unsupported'],
  ['constructor', '0.9.0', { state: 'ok', tested: false }, 'unsupported'],
])('judges %s %s', (id, version, verdict, transfer) =>
  expect([compat(id, version), transferCompat(id, version)]).toEqual([verdict, transfer]),
);

it('recommends a way out of a known-bad range, also downwards', () => {
  const entry = { depth: 3, recommended: '2.1.0', broken: ['2.1.1-2.1.9'] };
  expect(compatOf(entry, '2.1.9')).toMatchObject({ broken: true, recommended: '2.1.0' });
  expect(compatOf(entry, '2.1.10')).toEqual({ state: 'ok', tested: false });
});

it('takes a new table only when all of it is sound', () => {
  const before = compatStore.table();
  onTestFinished(() => void compatStore.update(before));
  const update = (entry: object) => compatStore.update({ version: 1, shells: { claude: { depth: 3, ...entry } } });
  expect(update({ broken: ['2.1.330'] })).toBe(true);
  const unsound = [
    { depth: 4 },
    { tested: '2.1' },
    { broken: ['2.1.5-2.1.1'] },
    { min: '2.2.0', tested: '2.1.0' },
    { more: 1 },
  ];
  // The refused tables must also leave the earlier one active, which the next line checks.
  expect(unsound.filter(update)).toEqual([]);
  expect(compat('claude', '2.1.330').broken).toBe(true);
});
