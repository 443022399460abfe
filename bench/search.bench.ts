/*
 * Sets the search against two plain rivals: the engine's vector search against a bare loop, and
 * the application's keyword search against SQLite's FTS5 over the same card files. Words, notes
 * and vectors all draw from one seeded generator, so every run gets the same data as long as the
 * order of the draws stays the same. Moving a draw or adding one changes everything generated
 * after it.
 */
import { readFileSync } from 'node:fs';
import { DatabaseSync } from 'node:sqlite';
import { cardToMarkdown } from '@lumivane/core/formats';
import { type IndexItem, MODEL_KEY, SemanticEngine } from '@lumivane/core/semantic';
import { createSandbox, startApplication } from '../tests/harness/index.ts';
import { byTurns, inWindowAlone, median, starter, timed } from './measuring.ts';

const [SETS, CARDS] = [10, 1000];

/**
 * Must not be 0, from which the generator would never get away.
 */
let seed = 1;
function random(): number {
  // The product stays below 2 ** 53 and is therefore exact. The result lies strictly between 0 and
  // 1, so an index made from it stays within its list.
  seed = (seed * 48_271) % 2_147_483_647;
  return seed / 2_147_483_647;
}
/** By Zipf's law, as the words of a language are used. */
const pick = (words: string[]): string => words[Math.floor(words.length ** random()) - 1]!;
/**
 * Lengths run from least to most, both included. Squaring prefers the front of the alphabet: a
 * draw of 0.5 becomes 0.25, which of 26 letters picks the one at index 6. The same word may come
 * up twice.
 */
const wordsOf = (letters: string[], least: number, most: number): string[] =>
  Array.from({ length: 30_000 }, () =>
    Array.from(
      { length: least + Math.floor(random() * (most - least + 1)) },
      () => letters[Math.floor(random() ** 2 * letters.length)],
    ).join(''),
  );
const english = wordsOf([...'etaoinshrdlcumwfgypbvkjxqz'], 3, 9);
const chinese = wordsOf(
  Array.from({ length: 3000 }, (_, at) => String.fromCharCode(0x4e00 + at)),
  2,
  3,
);

/** 4 kB, half of them Chinese. */
function note(): string {
  const some = (words: string[], count: number) => Array.from({ length: count }, () => pick(words));
  return Array.from({ length: 8 }, () => `${some(english, 35).join(' ')}. ${some(chinese, 32).join('')}。`).join(
    '\n\n',
  );
}

/** Trigrams find nothing shorter than three characters. */
const longChinese = chinese.filter((word) => word.length === 3);
/**
 * Twelve queries, from frequent words to rare ones, since pick prefers the front of a list. Rank 3
 * gives the English word at 3, the Chinese one at 3, and the pair of those at 4 and 6.
 */
const QUERIES = [3, 30, 300, 3000].flatMap((rank) => [
  english[rank]!,
  longChinese[rank]!,
  `${english[rank + 1]} ${english[2 * rank]}`,
]);
const ROUNDS = 9;
/**
 * An empty list throws, as reduce has no starting value here.
 */
const mean = (values: number[]) => values.reduce((a, b) => a + b) / values.length;

async function withSqlite(files: string[]) {
  const database = new DatabaseSync(':memory:');
  const index = await timed(() => {
    database.exec("create virtual table cards using fts5(text, tokenize = 'trigram'); begin");
    // All rows go into the one transaction begun above; committing each by itself would slow the
    // rival down. Reading the files is part of the time.
    const insert = database.prepare('insert into cards values (?)');
    for (const file of files) insert.run(readFileSync(file, 'utf8'));
    database.exec('commit');
  });
  const select = database.prepare(
    "select snippet(cards, 0, '', '', '', 64) from cards where cards match ? order by rank limit 20",
  );
  const times: number[] = [];
  for (const query of QUERIES) {
    const rounds: number[] = [];
    // FTS5 would want both words of a pair, so they are joined by OR. Replacing the first space is
    // enough, as no query has more than two words.
    for (let round = 0; round < ROUNDS; round++) rounds.push(await timed(() => select.all(query.replace(' ', ' OR '))));
    times.push(median(rounds));
  }
  return { index, query: mean(times) };
}

/** Runs in the window. */
async function inWindow({ queries, rounds }: { queries: string[]; rounds: number }) {
  const { semantic, fs } = window.kq;
  const since = (start: number) => performance.now() - start;
  let [indexing, longestWait] = [true, 0];
  // Runs beside the indexing and asks for a small file again and again, which shows how long other
  // requests are held up.
  const asking = (async () => {
    while (indexing) {
      const start = performance.now();
      await fs.readText('Set 0/.set.json');
      longestWait = Math.max(longestWait, since(start));
      await new Promise((done) => setTimeout(done, 10));
    }
  })();
  const start = performance.now();
  // Each search that is still partial is simply followed by the next; the first complete one ends
  // the index time.
  while ((await semantic.search(queries[0]!)).partial);
  const index = since(start);
  // The loop is stopped and awaited before the queries start, so its reads do not disturb them and
  // its maximum is final.
  indexing = false;
  await asking;

  const times: number[][] = [];
  for (const query of queries) {
    times.push([]);
    for (let round = 0; round < rounds; round++) {
      const asked = performance.now();
      // A search that finds nothing would be quick for the wrong reason, so it ends the run.
      if ((await semantic.search(query, { quick: true })).hits.length === 0) throw new Error(`${query} was not found`);
      times.at(-1)!.push(since(asked));
    }
  }
  return { index, longestWait, times };
}

async function* keywords() {
  const sandbox = createSandbox();
  const files: string[] = [];
  for (let number = 0; number < SETS; number++) {
    const set = `Set ${number}`;
    sandbox.write({ [`data/Library/${set}/.set.json`]: JSON.stringify({ name: set }) });
    for (let at = 0; at < CARDS; at++) {
      const path = `data/Library/${set}/cards/c${at}.md`;
      const card = {
        id: `c${at}`,
        set,
        kind: 'topic',
        title: pick(english),
        note: note(),
        tags: [],
        created: '2026-01-05',
      };
      sandbox.write({ [path]: cardToMarkdown(card) });
      files.push(sandbox.path(path));
    }
  }
  // Finished before the application starts, so the two do not compete for the processor.
  const plain = await withSqlite(files);
  // As `npm start` runs it: from its sources, it would first translate those of the search.
  await using app = await startApplication({ sandbox, language: 'en', main: starter });
  await app.page.locator('main').getByText('Set 0', { exact: true }).first().waitFor({ timeout: 120_000 });
  // The function travels to the window as source text. It can use nothing from this module, only
  // the window's globals and what is passed in as JSON.
  const script = `(${inWindow})(${JSON.stringify({ queries: QUERIES, rounds: ROUNDS })})`;
  const { index, longestWait, times } = await inWindowAlone<Awaited<ReturnType<typeof inWindow>>>(app, 'Set 0', script);
  yield {
    name: 'the first index of 10,000 cards (40 MB), against FTS5',
    value: index,
    baseline: plain.index,
    unit: 'ms',
    aim: 1.5,
  };
  // Both sides are reduced alike: the median of nine rounds for each query, then the mean over the
  // queries.
  yield {
    name: 'a query from a window, against FTS5',
    value: mean(times.map(median)),
    baseline: plain.query,
    unit: 'ms',
    aim: 1,
  };
  yield { name: 'the longest wait of a request while indexing', value: longestWait, unit: 'ms', aim: 50 };
}

/**
 * The least work such a search can do: one product per row and only the best score kept, without
 * ids or sorting. Scores below 0 count as 0.
 */
function bareLoop(query: Float32Array, vectors: Int8Array, scales: Float32Array): number {
  const dim = query.length;
  let best = 0;
  for (let row = 0; row < scales.length; row++) {
    let sum = 0;
    // Row 2 of vectors with 768 numbers starts at 1536; the second index runs along with the
    // first.
    for (let j = 0, at = row * dim; j < dim; j++, at++) sum += query[j]! * vectors[at]!;
    best = Math.max(best, sum * scales[row]!);
  }
  return best;
}

async function* vectors() {
  const [count, dim] = [50_000, 768];
  const items = Array.from(
    { length: count },
    (_, at): IndexItem => ({ id: `card:S/${at}#0`, set: 'S', kind: 'card', card: `S/${at}`, title: '', text: 'text' }),
  );
  // Scales, items and vectors share one order: row n of each belongs to the same card. The
  // vectors' numbers lie between -127 and 127 and lose their fraction when stored as bytes.
  const shard = {
    modelKey: MODEL_KEY,
    dim,
    items: items.map(({ text, ...item }) => ({ ...item, hash: item.id, preview: text })),
    scales: new Float32Array(count).fill(0.002),
    vectors: new Int8Array(count * dim).map(() => random() * 254 - 127),
  };
  const engine = new SemanticEngine();
  await engine.setSet('S', shard, items);
  const query = new Float32Array(dim).map(() => (random() - 0.5) / 8);
  const [ours, plain]: [number[], number[]] = [[], []];
  for (let round = 0; round < 15; round++) {
    // Ours and the loop take turns within each round, so that a change in the machine's speed
    // affects both.
    ours.push(await timed(() => engine.search('query', query, { mode: 'semantic' })));
    plain.push(await timed(() => bareLoop(query, shard.vectors, shard.scales)));
  }
  yield {
    name: 'a search of 50,000 vectors, against a bare loop',
    ...byTurns(ours, plain),
    unit: 'ms',
    aim: 1.1,
  };
}

export default async function* measure() {
  yield* vectors();
  yield* keywords();
}
