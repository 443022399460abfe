/*
 * Writes made-up cards, maps, set files and lib files, reads them back and expects the same
 * values, and the same text when they are written once more. Everything is drawn from `dice`,
 * whose seed is the loop's number, so a failure can be repeated from that number alone. Even seeds
 * draw mostly ordinary texts, odd ones string together pieces that are awkward for YAML, Markdown
 * or JSON. One test also holds the short YAML reader against the full one, on heads damaged at
 * random.
 */
import { describe, expect, it } from 'vitest';
import type { Card, CardPart } from './card.ts';
import { cardToMarkdown, frontMatterOf, parseCard } from './card-file.ts';
import { readAnyYaml, writeAnyYaml, writeFrontMatter } from './front-matter.ts';
import { type LibDoc, libToJson, parseLib } from './lib-file.ts';
import { type FloatNode, type MapNode, type MindMap, mapToJson, parseMapJson } from './map.ts';
import { readPlainYaml } from './plain-yaml.ts';
import { parseSetMeta, setMetaToJson } from './set-file.ts';

/** The same made-up files on every run; a failure names the number to start from. */
function dice(seed: number) {
  // `| 0` and `Math.imul` keep the state within 32 bits, and `>>> 0` makes the result unsigned, so
  // that the division gives a number from 0 up to, but never reaching, 1.
  let state = seed;
  const next = () => {
    state = (state + 0x6d2b79f5) | 0;
    let t = Math.imul(state ^ (state >>> 15), 1 | state);
    t = (t + Math.imul(t ^ (t >>> 7), 61 | t)) ^ t;
    return ((t ^ (t >>> 14)) >>> 0) / 4294967296;
  };
  const below = (n: number) => Math.floor(next() * n);
  const pick = <T>(list: readonly T[]): T => list[below(list.length)]!;
  // Gives from none up to and including `most` items, as `below` stays under its argument.
  const many = <T>(most: number, make: () => T): T[] => Array.from({ length: below(most + 1) }, make);
  const maybe = <T>(make: () => T): T | undefined => (next() < 0.5 ? make() : undefined);
  // The chance that `text` picks an ordinary text. With 0 the comparison in `text` can't hold, so
  // odd seeds use nothing but pieces.
  return { next, below, pick, many, maybe, tame: seed % 2 ? 0 : 0.97 };
}

/**
 * Split at the bar, so no piece can hold a bar itself. The real line breaks at the ends of these
 * lines belong to the piece before them.
 */
const PIECES =
  `a|word|两个字|😀|  | |\n|\n\n|\n\n\n|\t|\r\n|\r|> |>|>>|\n> |---|\n---\n|...|<!-- part 1 -->|\n\n<!-- part 1 -->\n> x
|<!-- part 2 -->|![](../assets/p.png)|: |:|#| #|"|'|''|\\|\\n|- |-|? |[|]|{}|[]|, |&a|*a|!t|%|@|\`|=|<<|0|7|-1|1.50|-0|.5|1e3|0x1F|0o7
|123456789012345678|true|NULL|null|~|no|y|.nan|2026-01-05|T09:30:00.000Z|__proto__|constructor|\0|\u0007|\u0085|\u00a0|\u2028|\ufeff
|\ud83d|\udc00`.split('|');

type Dice = ReturnType<typeof dice>;
const TAME = [
  'word',
  '两个字, 和',
  '3 apples (a - b)',
  'sources/a.pdf',
  'Who’s “there”? Ünal & co',
  'two\nlines',
  '"quoted"',
];
const text = ({ many, pick, next, tame }: Dice, most = 5) =>
  next() < tame ? pick(TAME) : many(most, () => pick(PIECES)).join('');
/**
 * Never empty: x stands in when no piece was drawn.
 */
const word = (d: Dice) => text(d) || 'x';
const name = (d: Dice) => (d.tame ? d.pick(['born', 'page_no', 'a-b', '生日']) : text(d, 2));

function value(d: Dice, depth = 0): unknown {
  // Functions rather than values, so that only the chosen kind is made; otherwise the recursion
  // would not end. Text stands twice to come up more often.
  const kinds = [
    () => text(d),
    () => text(d),
    () => d.pick([0, -0, 1, -2.5, 0.1234, 1e21, 1e-7, 2 ** 53, true, false, null]),
    () => d.many(3, () => value(d, depth + 1)),
    () => record(d, depth + 1),
  ];
  // From depth 3 on only the first three kinds are left, which hold no further values.
  return d.pick(depth > 2 ? kinds.slice(0, 3) : kinds)();
}
/**
 * `Object.fromEntries` defines own members, so a drawn `__proto__` is an ordinary key here.
 */
const record = (d: Dice, depth = 0) => Object.fromEntries(d.many(3, () => [name(d), value(d, depth)]));

/**
 * Fields that are undefined or an empty text are left out, as they are not expected to come back
 * from a file. Empty lists, false and null stay.
 */
const without = <T extends object>(item: T): T =>
  Object.fromEntries(Object.entries(item).filter(([, v]) => v !== undefined && v !== '')) as T;

function card(d: Dice): Card {
  const part = () =>
    without<CardPart>({
      excerpt: d.maybe(() => text(d)),
      image: d.maybe(() => word(d)),
      anchor: d.maybe(() => ({ type: 'media', t: 1.5 })),
      later: d.maybe(() => word(d)),
    });
  const filled = <T extends { length: number }>(list: T) => (list.length ? list : undefined);
  const key = () => `${d.pick(['S', 'T'])}/${d.pick(['k3', 'C', '__proto__', '12', 'S'])}`;
  // The x in front keeps a drawn name from matching one of the card's own fields.
  const extra = Object.entries(record(d)).map(([key, v]) => [`x${key}`, v]);
  // The `satisfies` at the end makes the type check fail when `Card` gains a field that is not
  // drawn here. A null anchor counts as none.
  const made = {
    id: d.pick(['k3v', '12', 'null', '1e3', '__proto__', 'a b']),
    set: 'S',
    kind: d.pick(['excerpt', 'topic', 'true', '新']),
    title: d.maybe(() => text(d)),
    excerpt: d.maybe(() => text(d)),
    color: d.maybe(() => text(d)),
    source: d.maybe(() => text(d)),
    anchor: d.maybe(() => value(d)) ?? undefined,
    image: d.maybe(() => text(d)),
    parts: filled(d.many(2, part)),
    origin: d.maybe(() => ({ set: word(d), source: word(d) })),
    links: filled(d.many(2, () => without({ to: key(), v: d.pick(['C', 'R', key()]), st: d.maybe(() => text(d)) }))),
    relation: d.maybe(() => true as const),
    rel: d.maybe(() => text(d)),
    attrs: d.maybe(() => ({ gender: 'm', ...record(d) })),
    updated: d.maybe(() => '2026-01-05T09:30:00.000Z'),
    extra: extra.length ? Object.fromEntries(extra) : undefined,
  } satisfies Record<Exclude<keyof Card, 'note' | 'tags' | 'created'>, unknown>;
  // Kept apart from `without`, which would drop an empty note.
  const always = { note: text(d, 8), tags: d.many(3, () => word(d)), created: '2026-01-05T09:30:00.000Z' };
  return { ...without(made), ...always } as Card;
}

/** The texts of a body pass through UTF-8, which has no halves of surrogate pairs. */
function onDisk(item: Card): Card {
  // A lone half becomes the replacement character U+FFFD. Texts of the head, such as the title,
  // are not changed here, so their halves must come back as they were.
  const copy = { ...item, note: item.note.toWellFormed() };
  if (copy.excerpt) copy.excerpt = copy.excerpt.toWellFormed();
  if (copy.parts) {
    copy.parts = copy.parts.map((part) => (part.excerpt ? { ...part, excerpt: part.excerpt.toWellFormed() } : part));
  }
  return copy;
}

/**
 * Counts through all maps, so that no two node ids are equal and the reader has no reason to
 * renumber them.
 */
let nodes = 0;

/**
 * Children end below depth 4, so a tree has at most five levels. Unknown keys begin with z,
 * because x and y are keys that the reader of nodes knows.
 */
function node(d: Dice, depth = 0): MapNode {
  return without<MapNode>({
    node: `${word(d)} ${++nodes}`,
    card: `${d.pick(['S', 'T'])}/${d.pick(['k3', '__proto__', 'S'])}`,
    collapsed: d.maybe(() => true),
    w: d.maybe(() => d.pick([120, 0.5])),
    children: depth > 3 ? [] : d.many(3, () => node(d, depth + 1)),
    extra: d.maybe(() => ({ later: value(d), [`z${text(d)}`]: 1 })),
  });
}

describe('files read back as they were written', () => {
  it('cards', () => {
    for (let seed = 0; seed < 400; seed++) {
      const made = card(dice(seed));
      const file = cardToMarkdown(made);
      const read = parseCard(file, 'S');
      expect(read, `card ${seed}`).toEqual(onDisk(made));
      // A second writing must change nothing, or files would differ after each save.
      expect(cardToMarkdown(read as Card), `card ${seed}`).toBe(file);
      const record = frontMatterOf(made);
      // The quick writer must give the very text of the full one.
      expect(writeFrontMatter(record), `card ${seed}`).toBe(writeAnyYaml(record));
    }
  });

  it('front matter reads the same on the short way and in full, also when it was edited by hand', () => {
    let short = 0;
    for (let seed = 0; seed < 1000; seed++) {
      const d = dice(seed);
      const file = cardToMarkdown(card(d));
      // Skips the opening dashes with their line break, four characters, and keeps the break that
      // ends the last line.
      let yaml = file.slice(4, file.indexOf('\n---\n') + 1);
      if (seed % 2) {
        const at = d.below(yaml.length);
        // Puts a piece at a random place and drops up to two characters after it, like a slip in
        // editing by hand.
        yaml = yaml.slice(0, at) + d.pick(PIECES) + yaml.slice(at + d.below(3));
      }
      const quick = readPlainYaml(yaml);
      // Undefined means that the short reader is not sure, which is allowed; a wrong answer is
      // not.
      if (!quick) continue;
      short++;
      expect(quick, `yaml ${seed}`).toEqual(readAnyYaml(yaml, new Set()));
    }
    // Guards against a short reader that passes by giving up on nearly everything.
    expect(short).toBeGreaterThan(200);
  });

  it('maps', () => {
    for (let seed = 0; seed < 300; seed++) {
      const d = dice(seed);
      // Whole numbers from -450 to 449, which the writer's rounding leaves alone.
      const floats = d.many(2, (): FloatNode => ({ ...node(d), x: d.below(900) - 450, y: 7 }));
      const map = without<MindMap>({
        id: word(d),
        set: 'S',
        title: word(d),
        root: node(d),
        floats: floats.length ? floats : undefined,
        complex: d.maybe(() => true as const),
        extra: d.maybe(() => ({ layout: value(d), [`x${text(d)}`]: value(d) })),
      });
      const file = mapToJson(map);
      const read = parseMapJson(file, 'S') as MindMap;
      expect(mapToJson(read), `map ${seed}`).toBe(file);
      // The detour through JSON gives the expected map the losses that any JSON file has, such as
      // -0 turning into 0.
      expect(read, `map ${seed}`).toEqual(JSON.parse(JSON.stringify(map)));
    }
  });

  it('set and lib files', () => {
    for (let seed = 0; seed < 300; seed++) {
      const d = dice(seed);
      const set = setMetaToJson({ ...record(d), name: text(d), created: '', sourceOrder: d.many(3, () => text(d)) });
      expect(setMetaToJson(parseSetMeta(set, 'S')!)).toBe(set);
      const keys = () => d.many(4, () => text(d));
      const file = JSON.stringify({
        later: value(d),
        order: keys(),
        kids: Object.fromEntries(d.many(4, () => [text(d, 1), keys()])),
        groups: d.many(2, () => ({ id: text(d), name: text(d), items: keys(), created: '' })),
      } satisfies Omit<LibDoc, 'extra'> & { later: unknown });
      const lib = libToJson(parseLib(file));
      // Compared as values, since the writer may order the keys differently. The missing `v` stays
      // missing, because JSON leaves out undefined.
      expect(JSON.parse(lib)).toEqual(JSON.parse(file));
      expect(libToJson(parseLib(lib))).toBe(lib);
    }
  });
});
