/*
 * Runs both checks of translations on small samples: single texts with the fault expected of each,
 * then a whole pack against its English counterpart.
 */
import { expect, it } from 'vitest';
import { packFaults, placeholderFault } from './faults.ts';

it.each([
  ['de', '{n} 个「{name}」', '„{name}“: {n} {n|Karte|Karten}', undefined],
  ['de', '{n} 个', 'Karten', 'no placeholder in place of {n}'],
  ['de', '没有', 'Keine {n}', '{n} in place of none'],
  ['de', '{n} 个', '{n} {n|Karte}', 'needs 2 forms'],
  ['ru', '{n} 个', '{n} {n|слово|слова}', 'needs 3 forms'],
  ['ja', '{n} 个', '{n} {n|枚|枚}', 'no forms'],
  ['fr', '{n} 个', '{n} {m|mot|mots}', 'counts by {m}'],
  ['it', '{n} 个', '{n|una|{n} parole}', 'inside another'],
])('%s: %s as %s', (lang, source, translation, fault) => {
  const found = placeholderFault(lang, source, translation);
  // Comparing only a part of the message leaves its wording free; a row with `undefined` allows no
  // fault at all.
  if (fault) expect(found).toContain(fault);
  else expect(found).toBeUndefined();
});

it('names texts that are gone, but none that are missing', () => {
  const english = new Map([['shelf', { 新建: 'New', 删除: 'Delete' }]]);
  // `删除` has no translation here and goes unreported, since the check walks the pack's keys, not
  // the English ones.
  const pack = new Map([['shelf', { 新建: 'Neu', 旧的: 'Alt' }]]);
  expect(packFaults('de', english, pack)).toEqual(['de/shelf.json: "旧的" is no text of this feature']);
});
