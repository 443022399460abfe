/*
 * Runs the search code from tokens up to the whole engine on small hand-made data. The helpers
 * build items and shards of two or three dimensions, so that similarities and ranks can be worked
 * out by hand. The first cases take tokens, keyword index, shard bytes, vector store and language
 * offsets one by one; the later ones load sets into an engine and look at order, previews and what
 * is gone. Loading is awaited before each search, because the engine replaces sets in a queue.
 */
import { expect, it } from 'vitest';
import { SemanticEngine } from './engine.ts';
import type { IndexItem } from './items.ts';
import { KeywordIndex } from './keyword-index.ts';
import { calibrate, offsetBetween } from './languages.ts';
import { MODEL_KEY } from './model.ts';
import { decodeShard, encodeShard, quantise, shardOf, usableShard } from './shard.ts';
import { tokenize, wordPattern } from './tokens.ts';
import { VectorStore } from './vector-store.ts';

/**
 * What follows a `#` counts the items of one card: `cat#0` and `cat#1` have ids of their own but
 * share the card `S/cat`, and so must come out as one hit.
 */
const item = (id: string, text: string, set = 'S'): IndexItem => ({
  id: `card:${set}/${id}`,
  set,
  kind: 'card',
  card: `${set}/${id.split('#')[0]}`,
  title: '',
  text,
});
const vector = (...values: number[]) => Float32Array.from(values);
/**
 * A row has no text of its own; here the text serves as its hash and its preview.
 */
const shard = (rows: [IndexItem, number[]][]) =>
  shardOf(
    rows.map(([{ text, ...one }, values]) => [{ ...one, hash: text, preview: text }, quantise(vector(...values))]),
  );
const cards = (hits: { item: { card?: string } }[]) => hits.map((hit) => hit.item.card);

// Joined by spaces, the tokens are compared in order and with their number. Chinese gives
// overlapping pairs, even over a line break with an indent, and a word such as `Maß` gives each of
// its spellings.
it.each([
  ['猫 线性代数', '猫 线性 性代 代数'],
  ['合上书\n  本', '合上 上书 书本'],
  ['ﾊﾞｽと髙橋', 'ばす すと と高 高橋'],
  ['a 7 Euler’s ＡＢ', '7 euler ab'],
  ['C++17, C# 和 F#; i + + # a', '和 c++ c# f# 17'],
  ['\\Alpha\\x 𠀀𠀁', '\\alpha 𠀀𠀁'],
  ['Maß Ёлка كِتَاب', 'maß mass ёлка елка كِتَاب كتاب'],
  ['והמדבר צה״ל', 'והמדבר המדבר מדבר דבר צהל'],
  ['وبالمَدرسة للولد', 'وبالمَدرسة وبالمدرسه مدرسه للولد ولد'],
  ['ภาษาไทยสวยงาม', 'ภาษา ไทย สวยงาม'],
  ['cafés running noted studies', 'cafés cafe running run noted note studies study'],
])('tokenizes %s', (text, tokens) => expect(tokenize(text).join(' ')).toBe(tokens));

it('shows a Chinese word that runs over the end of a line, and one that is stored in parts', () => {
  expect('合上书\n本'.match(wordPattern('书本')!)).toEqual(['书\n本']);
  // NFD stores each of the two syllables as three code points, so the match has to be six units
  // long; `slice(2)` skips `a `.
  const inParts = 'a 한글'.normalize('NFD');
  expect(inParts.match(wordPattern('한글')!)).toEqual([inParts.slice(2)]);
});

it('shows Hebrew and Arabic words behind an article, and with signs that were not typed', () => {
  // The match leaves out the prefix in the text but keeps its signs, since it marks the text as
  // written and not as typed.
  expect('בַּמדבר, צה"ל'.match(wordPattern('המדבר צהל')!)).toEqual(['מדבר', 'צה"ל']);
  expect('أهمّ المَدارس'.match(wordPattern('اهم مدارس')!)).toEqual(['أهمّ', 'مَدارس']);
});

it('shows Japanese words in either kana, and names in either form', () => {
  expect('バスは高橋、﨑山'.match(wordPattern('ばす 髙橋 崎山')!)).toEqual(['バス', '高橋', '﨑山']);
});

it('scores by BM25, completes unknown words, and forgets removed documents', () => {
  const index = new KeywordIndex();
  index.add('gone', 'eigenvalue eigen matrix');
  index.add('a', 'eigenvalue eigenvector eigenvector matrix');
  for (let n = 0; n < 3000; n++) index.add(`n${n}`, 'matrix');
  index.remove('gone', 'eigenvalue eigen matrix');
  // BM25 with 1.2 and 0.75: one of 3001 documents has the word, so the idf is log(1 + 3000.5 /
  // 1.5). The frequency is 2, and the lengths are 5 for `a` and 1 for each other, 3005 in sum.
  // `gone` must count nowhere. The cover is 0.5 because `zz` finds nothing.
  const [idf, average] = [Math.log(1 + 3000.5 / 1.5), 3005 / 3001];
  const score = (idf * 2 * 2.2) / (2 + 1.2 * (0.25 + (0.75 * 5) / average));
  expect(index.search('eigen zz')).toEqual([{ id: 'a', score: expect.closeTo(score, 9), cover: 0.5 }]);
  expect(index.search('ei')).toEqual([]);
  // Equal scores keep the order of adding. `a` was added before the others but is longer, so it
  // comes last.
  const all = index.search('matrix', 5000).map(({ id }) => id);
  expect([all.length, all[0], all[2999], all[3000]]).toEqual([3001, 'n0', 'n2999', 'a']);
});

it('finds a single Chinese character within a sentence', () => {
  const index = new KeywordIndex();
  for (const text of ['一只猫在窗台上', '猫', '狗 cat', '𠮷野家']) index.add(text, text);
  const found = (query: string) => index.search(query).map(({ id, cover }) => [id, cover]);
  expect(found('猫')).toEqual(
    expect.arrayContaining([
      ['猫', 1],
      ['一只猫在窗台上', 1],
    ]),
  );
  // `𠮷` is two UTF-16 units but has to be looked up as one character.
  expect([found('𠮷'), found('狗 猫').length, found('鱼')]).toEqual([[['𠮷野家', 1]], 3, []]);
});

it.each([
  ['fussgaenger', 'Der Fußgänger'],
  ['Fußgänger', 'Der FUSSGAENGER'],
  ['gefaehrlich', 'am gefährlichsten'],
  ['Groesse', 'Maß und Größe'],
  ['steueruebersicht', 'Steuerübersicht'],
])('finds and shows %s in “%s”', (query, text) => {
  const index = new KeywordIndex();
  index.add('text', text);
  // Holds `ss`, `oe` and `ue` that stand for no `ß` or umlaut, and the first half of a compound;
  // none of the queries may find it.
  index.add('other', 'Schlosser, Poet, neue Steuer');
  expect(index.search(query).map(({ id }) => id)).toEqual(['text']);
  expect(text).toMatch(wordPattern(query)!);
});

it('writes shards that are read back from any offset, and takes no damaged one', () => {
  const made = shard([[item('猫', 'x'), [0.6, -0.8, 0]]]);
  const bytes = encodeShard(made);
  const header = new DataView(bytes.buffer).getUint32(8, true);
  // 12 bytes, the header, one scale of 4 bytes and three values of 1 byte. The header's length is
  // a multiple of 4, so the scales start at one too.
  expect([header % 4, bytes.length]).toEqual([0, 12 + header + 4 + 3]);
  // The extra byte in front puts the view at offset 1, where no Float32Array can be laid over the
  // buffer.
  expect(decodeShard(new Uint8Array([0, ...bytes]).subarray(1))).toEqual(made);
  expect(decodeShard(encodeShard(shard([])))?.vectors).toHaveLength(0);
  expect(decodeShard(new Uint8Array(40))).toBeNull();
  expect(() => decodeShard(bytes.subarray(0, -1))).toThrow();
  // Each fault replaces one field of a good shard; `usableShard` answers with null where
  // `decodeShard` may throw.
  const faults = [{ modelKey: 'old' }, { scales: vector(Number.NaN) }, { items: [null as never] }];
  for (const fault of faults) expect(usableShard(encodeShard({ ...made, ...fault }))).toBeNull();
});

it('drops a key of the store with those below it', () => {
  const store = new VectorStore();
  // `AB` begins with the same letter as `A` but is not below it, so it must outlive the drop.
  for (const key of ['A', 'A/x', 'AB']) store.put(key, shard([[item('c', 'x', key), [1, 0]]]));
  expect(store.put('B', { ...shard([]), modelKey: 'old' })).toBe(false);
  expect(store.dot([1, 0], 'card:A/c')).toBeCloseTo(1);
  store.drop('A');
  expect([store.search([1, 0]).map((found) => found.item.set), store.dot([1, 0], 'card:A/c')]).toEqual([
    ['AB'],
    undefined,
  ]);
});

it('centres pictures and texts apart once there are enough of each', () => {
  const flags = Array.from({ length: 40 }, (_, at) => at < 20);
  const scores = flags.map((flag) => (flag ? 0.25 : 0.75));
  expect([...calibrate(scores, flags)]).toEqual(scores.map(() => 0));
  // 19 pictures are too few for a mean of their own. Against the common mean of about 0.506 the
  // first is 0.256 lower; a result below -1 shows that it is scaled as well.
  expect(calibrate(scores.slice(1), flags.slice(1))[0]).toBeLessThan(-1);
});

it('moves vectors between languages by way of English', () => {
  // The bytes are 2 and -2 as signed numbers; times 0.5 they lead from Chinese to English by (1,
  // -1), and back by the reverse.
  const table = [{ model: MODEL_KEY, from: 'zh', to: 'en', scale: 0.5, v: btoa('\x02\xfe') }];
  expect(offsetBetween('en', 'zh', table)).toEqual(vector(-1, 1));
  expect([offsetBetween('zh', 'zh', table), offsetBetween('fr', 'en', table)]).toEqual([undefined, undefined]);
});

it('joins words and meaning into one hit for each card, and shows nothing that is gone', async () => {
  const engine = new SemanticEngine();
  const [cat, again, both, car, gone] = [
    item('cat#0', '一只猫在窗台上'),
    item('cat#1', '猫睡着了'),
    item('both', `${'Words before it. '.repeat(30)}The kitten plays.`),
    item('car', 'The kitten brand of tyres'),
    item('gone', 'deleted'),
  ];
  const rows = shard([
    [gone, [1, 0]],
    [cat, [1, 0]],
    [again, [1, 0]],
    [both, [0.9, 0.1]],
    [car, [0, 1]],
  ]);
  await engine.setSet('S', rows, [cat, again, both, car]);
  await engine.setSet('T', null, [item('far', 'kitten', 'T')]);
  const search = (options: object) => engine.search('kitten', vector(1, 0), { set: 'S', ...options });
  // The word stands 514 characters into the text, so the preview must begin shortly before it.
  expect(search({})[0]).toMatchObject({
    sim: expect.closeTo(0.9),
    item: { preview: expect.stringMatching(/^….{20,30}kitten/) },
  });
  // Rank fusion gives `both` 1.1/31 + 1/31, about 0.068, `car` 1.1/30 from words alone, and `cat`
  // 1/30 from its vector alone.
  expect(cards(search({}))).toEqual(['S/both', 'S/car', 'S/cat']);
  expect(cards(search({ mode: 'semantic' }))).toEqual(['S/cat', 'S/both']);
  // `car` and `cat` each lead one list and tie at 1.1/30; the one met first stays ahead. `both` is
  // second in its list.
  expect(cards(search({ mode: 'keyword', alt: [{ q: '窗台', vec: null }] }))).toEqual(['S/car', 'S/cat', 'S/both']);
  // `gone` has the very vector of `cat`, but its item is not loaded, so its row is passed over.
  expect(cards(engine.related({ card: 'S/cat' }))).toEqual(['S/both']);
  expect(engine.crossLangs('kitten')).toEqual(['zh']);

  // The same rows again, three more of them now without an item; the former words of `car` have to
  // leave the index too.
  await engine.setSet('S', rows, [item('car', 'Only tyres')]);
  await engine.dropSet('T');
  expect([engine.search('kitten', vector(1, 0)), engine.size]).toEqual([[], 1]);
});

it('still finds everything after so many edits that its index was rebuilt', async () => {
  const engine = new SemanticEngine();
  await engine.setSet('T', null, [item('stays', 'constant', 'T')]);
  // Each round after the first removes the former text. That passes the limit of 5000 plus the
  // index's size before the end, so later edits go into the rebuilt index, which must still hold
  // set `T`.
  for (let n = 0; n < 5100; n++) await engine.setSet('S', null, [item('c', `v${n}x`)]);
  expect(['constant', 'v5099x', 'v5098x'].map((word) => engine.search(word, null).length)).toEqual([1, 1, 0]);
});

it('begins no passage within a formula, and adds nothing that is only searched with it', async () => {
  const engine = new SemanticEngine();
  const before = 'Words before it. '.repeat(5);
  const formula = '$\\rho_{fur} + \\rho_{milk} = \\frac{m}{V_{kitten}} + \\ldots$';
  await engine.setSet('S', null, [
    item('in', `${before}${formula} in it`),
    { ...item('after', `${before}${formula} and a puppy`), extra: 'tags: [pets]' },
  ]);
  // A preview that would begin inside the formula begins before it if the word is in it, and
  // otherwise after it. Tags show up just where they are what matched.
  const passages = ['kitten', 'puppy', 'pets'].map((word) => engine.search(word, null)[0]!.item.preview);
  expect(passages).toEqual([`…${formula} in it`, '… and a puppy', 'tags: [pets]']);
});

it('finds words that the end of a line in a PDF has torn', async () => {
  const engine = new SemanticEngine();
  // Without a card, `wordsOf` adds the joined halves to the words; the text itself stays, so
  // `value` is found as well.
  await engine.setSet('S', null, [{ ...item('p', 'an eigen-\nvalue 对称矩\n阵'), card: undefined, page: 1 }]);
  expect(['eigenvalue', 'value', '矩阵'].map((word) => engine.search(word, null).length)).toEqual([1, 1, 1]);
});
