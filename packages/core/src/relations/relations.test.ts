/*
 * Checks kinship titles, the impact of a deletion and relation distances on small libraries
 * written as lines of text. `library` turns each line into a card with its links and offers the
 * two lookups that the computations need. Links are written on one card only in these libraries,
 * so the expected results also depend on their being seen from the other end.
 */
import { describe, expect, it } from 'vitest';
import type { Card } from '../formats/index.ts';
import { deletionImpact } from './deletion.ts';
import { relationDistances } from './distances.ts';
import type { CardLibrary } from './graph.ts';
import { kinshipTitles } from './kinship.ts';

/** A library in which each line says `card links…`, a link being `kind>card`. */
function library(lines: string[], fields: Record<string, Partial<Card>> = {}): CardLibrary {
  const cards = new Map(
    lines.map((line) => {
      const [id = '', ...links] = line.split(' ');
      // One letter stays a built-in kind, while a longer word becomes the key of a relation card:
      // `love>b` gives `{ to: 'S/b', v: 'S/love' }`.
      const link = (text: string) => {
        const [v = '', to = ''] = text.split('>');
        return { to: `S/${to}`, v: v.length === 1 ? v : `S/${v}` };
      };
      const card = {
        id,
        set: 'S',
        kind: 'topic',
        note: '',
        tags: [],
        created: '',
        links: links.map(link),
        ...fields[id],
      };
      return [`S/${id}`, card as Card];
    }),
  );
  return { card: (key) => cards.get(key), allCards: () => [...cards.values()] };
}

it('names the relatives of a person', () => {
  // `uncle` has no year, which counts as 0 and makes him older than `father`: 伯. `younger` has the
  // same year as `father`, which is not older: 叔.
  const people: [id: string, gender: string, born?: number][] = [
    ['me', 'm', 2000],
    ['father', 'm', 1970],
    ['mother', 'f', 1972],
    ['grandpa', 'm', 1940],
    ['nana', 'f', 1945],
    ['uncle', 'm'],
    ['younger', 'm', 1970],
    ['aunt', 'f', 1960],
    ['cousin', 'f', 1999],
    ['cousin2', 'm', 2001],
    ['sister', 'f', 2001],
    ['niece', 'f', 2020],
    ['daughter', 'f', 2025],
    ['grandson', 'm', 2050],
  ];
  // `stranger` is a child of `father` but gets no gender, so no title is expected for that card.
  const family = library(
    [
      'grandpa C>father C>uncle C>younger',
      'mother F>nana C>me C>sister',
      'aunt F>nana C>cousin2',
      'father C>me C>sister C>stranger',
      'uncle C>cousin',
      'sister C>niece',
      'me C>daughter',
      'daughter C>grandson',
      'stranger',
      ...['nana', 'younger', 'cousin', 'cousin2', 'niece', 'grandson'],
    ],
    Object.fromEntries(people.map(([id, gender, born]) => [id, { attrs: { gender, ...(born && { born }) } }])),
  );
  const titles = kinshipTitles(family, 'S/me');
  expect(Object.fromEntries(titles.map(({ who, title, path }) => [who.slice(2), `${title} ${path}`]))).toEqual({
    father: '父 F',
    mother: '母 F',
    daughter: '女 C',
    grandpa: '祖父 F·F',
    nana: '外祖母 F·F',
    sister: '妹 F·C',
    grandson: '外孙 C·C',
    uncle: '伯 F·F·C',
    younger: '叔 F·F·C',
    aunt: '姨 F·F·C',
    niece: '外甥女 F·C·C',
    cousin: '堂姐 F·F·C·C',
    cousin2: '表弟 F·F·C·C',
  });
  // The object above keeps one title for each card, so a second title for somebody would show only
  // in this count.
  expect(titles).toHaveLength(13);
  expect(titles.map(({ steps }) => steps)).toEqual(titles.map(({ steps }) => steps).sort());
  expect(kinshipTitles(family, 'S/stranger')).toEqual([]);
});

describe('deleting a card', () => {
  const relations = { love: { relation: true as const }, work: { relation: true as const } };
  // `gone` is a link target without a card, and the expected impact doesn't list it. `work` also
  // joins `c` and `d`, so it outlives `a`; `love` joins only `a` and `b`.
  const cards = library(
    [
      'a love>b work>b M>image Y>friend S>gone',
      'b',
      'c work>d',
      'd',
      'image S>servant',
      'servant',
      'friend',
      'love',
      'work',
    ],
    relations,
  );

  it('drags along what depends on it and the relations it alone has', () => {
    // `servant` goes because it depends on `image`, which itself depends on `a`.
    expect(deletionImpact(cards, 'S/a')).toEqual({
      gone: 'S/a',
      dangling: ['S/image', 'S/servant', 'S/love'],
      safe: ['S/b', 'S/friend'],
    });
  });

  it('keeps the thing when its mirror image goes', () => {
    // From the image's side the link reads `O`, which isn't marked as dependent, so `a` stays.
    expect(deletionImpact(library(['a M>image', 'image']), 'S/image')).toMatchObject({ dangling: [], safe: ['S/a'] });
  });
});

it('measures distances along relations from both sides', () => {
  // `like` stands for the kind `C`. Seen from `c`, the link that `d` holds is therefore turned
  // round to `F`.
  const cards = library(['a C>b', 'b like>c', 'c', 'd like>c', 'like X>e', 'e'], {
    like: { relation: true, rel: 'C' },
  });
  // `a` is not in this set, yet as the starting card it is still reported at distance 0.
  const allowed = new Set(['b', 'c', 'd', 'like', 'e'].map((id) => `S/${id}`));
  const from = (start: string, max: number) =>
    [...relationDistances(cards, `S/${start}`, max, allowed)].map(([key, { dist, via, kind }]) =>
      [key.slice(2), dist, via?.slice(2), kind].filter((part) => part !== undefined).join(' '),
    );
  expect(from('a', 0)).toEqual(['a 0']);
  expect(from('a', 3)).toEqual(['a 0', 'b 1 a C', 'c 2 b C', 'd 3 c F']);
  // A relation card is itself a step: from `like`, the cards that it joins are reached with the
  // kind `card`.
  expect(from('e', 2)).toEqual(['e 0', 'like 1 e E', 'b 2 like card', 'c 2 like card', 'd 2 like card']);
});
