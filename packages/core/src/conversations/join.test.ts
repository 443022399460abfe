/*
 * Tests what `joinTalks` makes of a stored chat and a page's own messages. A table pins single
 * rules by the texts that come out. Then `play` lets five pages work against one `stored` array
 * that only `save` replaces, and returns the faults it finds at the end. Its choices come from a
 * seeded generator, and each fault is reported with its seed.
 */
import { expect, it } from 'vitest';
import { createChance } from '../../../../tests/harness/chance.ts';
import { joinTalks } from './join.ts';

interface Said {
  role: 'user' | 'assistant';
  text: string;
  cp?: string;
}

/**
 * Without an answer this gives one message, but an empty answer still gives two, which keeps
 * questions at even places in `play`.
 */
const ask = (cp: string, answer?: string): Said[] => [
  { role: 'user', text: cp, cp },
  ...(answer === undefined ? [] : [{ role: 'assistant' as const, text: answer }]),
];
const join = (stored: Said[], messages: Said[], known: string[] = [], running = false) =>
  joinTalks(stored, { messages, known, running })?.map(({ text }) => text);

// A null from `joinTalks` arrives as undefined. Where the running answer stays last, the page does
// not know `b`, so `b` is kept, and `a` is then taken out and set again behind it: b, a, A..
it.each<[string, Said[], Said[], string[], boolean, string[] | undefined]>([
  ['puts new questions behind those that are stored', ask('a', 'A'), ask('b', 'B'), [], false, ['a', 'A', 'b', 'B']],
  ['takes the longer answer of either', ask('a', 'Aa'), ask('a', 'A'), ['a'], false, ['a', 'Aa']],
  ['keeps its own answer that differs', ask('a', 'A'), ask('a', 'B'), ['a'], false, ['a', 'B']],
  ['takes away what the page took away', [...ask('a'), ...ask('b')], ask('a'), ['a', 'b'], false, ['a']],
  ['brings nothing back that another page took away', ask('a'), [...ask('a'), ...ask('b')], ['a', 'b'], false, ['a']],
  ['keeps a running answer last', [...ask('a', 'A'), ...ask('b')], ask('a', 'A..'), ['a'], true, ['b', 'a', 'A..']],
  ['leaves an answer that was completed elsewhere', ask('a', 'A.'), ask('a', 'A'), ['a'], true, undefined],
  ['keeps what stands before the first question', [{ role: 'assistant', text: 'x' }], ask('a'), [], false, ['x', 'a']],
])('%s', (_, stored, messages, known, running, expected) => {
  expect(join(stored, messages, known, running)).toEqual(expected);
});

const SEEDS = Number(process.env.SEEDS ?? 100);
/**
 * `SEEDS=1` with `FROM` set to a reported seed plays that one alone.
 */
const FROM = Number(process.env.FROM ?? 1);

/** Pages that hear nothing of each other ask, go on with answers, go back and save, while saves fail and pages reload. */
function play(seed: number): string[] {
  const chance = createChance(seed);
  let stored: Said[] = [];
  const gone = new Set<string>();
  const asked: string[] = [];
  // The array is copied because pages push and splice in place, which would otherwise change
  // `stored` without a save.
  const open = () => ({ messages: [...stored], known: stored.flatMap(({ cp }) => cp ?? []), unsaved: [] as string[] });
  const pages = Array.from({ length: 5 }, open);
  const save = (page: (typeof pages)[number]) => {
    stored = joinTalks(stored, { ...page, running: false })!;
    Object.assign(page, { messages: [...stored], known: stored.flatMap(({ cp }) => cp ?? []), unsaved: [] });
  };
  for (let step = 0; step < 60; step++) {
    const at = chance(pages.length);
    const page = pages[at]!;
    const event = chance(10);
    if (event < 3) {
      const cp = `q${asked.length}`;
      asked.push(cp);
      page.unsaved.push(cp);
      page.messages.push(...ask(cp, ''));
    } else if (event < 5 && page.messages.length > 0) {
      const last = page.messages.at(-1)!;
      // The message object may be shared with `stored` and other pages, so a new one takes its
      // place.
      page.messages.splice(-1, 1, { ...last, text: `${last.text}.` });
    } else if (event === 5 && page.messages.length > 0) {
      // An even index cuts whole exchanges: six messages give 0, 2 or 4.
      const from = chance(page.messages.length / 2) * 2;
      for (const { cp } of page.messages.splice(from)) if (cp) gone.add(cp);
    } else if (event === 6) {
      // Its message box has what was not saved.
      for (const cp of page.unsaved) gone.add(cp);
      pages[at] = open();
    } else save(page);
  }
  // In the first round an early page saves before later ones have added their words. The second
  // brings these to it.
  for (let round = 0; round < 2; round++) pages.forEach(save);
  const questions = stored.flatMap(({ cp }) => cp ?? []);
  const lost = asked.filter((cp) => !gone.has(cp) && !questions.includes(cp));
  const doubled = questions.filter((cp, at) => questions.indexOf(cp) !== at);
  const astray = stored.filter(({ role }, at) => role !== (at % 2 === 0 ? 'user' : 'assistant'));
  const apart = pages.filter((page) => JSON.stringify(page.messages) !== JSON.stringify(stored));
  return [
    ...lost.map((cp) => `${cp} is lost`),
    ...doubled.map((cp) => `${cp} stands twice`),
    ...(astray.length > 0 ? ['an answer stands with another question'] : []),
    ...(apart.length > 0 ? ['a page shows something else'] : []),
  ];
}

it('keeps each message once and in one order, however pages save that hear nothing of each other', () => {
  const seeds = Array.from({ length: SEEDS }, (_, at) => FROM + at);
  const failed = seeds.flatMap((seed) => play(seed).map((fault) => `seed ${seed}: ${fault}`));
  expect(failed.slice(0, 5)).toEqual([]);
});
