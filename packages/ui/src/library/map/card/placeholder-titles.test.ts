/*
 * Holds the list of placeholder titles against the map texts of every language pack, so that a
 * pack whose wording is missing from the list makes the test fail.
 */
import { expect, it } from 'vitest';
import { isPlaceholderTitle } from './placeholder-titles.ts';

const packs = import.meta.glob<Record<string, string>>('../../../../../core/src/i18n/packs/*/map.json', {
  eager: true,
  import: 'default',
});

it('knows a new card from a computer in any language', () => {
  const titles = ['新节点', '新主题', 'New card', 'New topic'];
  for (const texts of Object.values(packs)) titles.push(texts.新节点!, texts.新主题!);
  expect(titles.length).toBeGreaterThan(18);
  expect(titles.filter((title) => !isPlaceholderTitle(title))).toEqual([]);
  expect(isPlaceholderTitle('New')).toBe(false);
});
