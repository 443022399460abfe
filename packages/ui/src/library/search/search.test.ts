// @vitest-environment jsdom
import { MemoryFS, Vault } from '@lumivane/core/library';
import { encodeShard, MODEL_KEY, type SemHit } from '@lumivane/core/semantic';
import { expect, it, vi } from 'vitest';
import { useAppStore } from '../../frame/app/index.ts';
import type { Platform } from '../../kit/platform/index.ts';
import { exactFirst, hitRows, namedRows, type ResultRow } from './box/rows.tsx';
import { passageText } from './hits.ts';
import { connectQueryVectors } from './page-index.ts';
import { previewText, quoteOfPreview } from './preview.ts';
import { relatedTo, searchLibrary } from './search-library.ts';
import { searchNotesText } from './tool-answer.ts';
import { crossLanguage, translateQuery } from './translate-query.ts';

// The limit is 12 characters. In the second case position 12 falls inside the formula that starts
// at 7, so the whole formula gives way to the ellipsis; the escaped dollar before it opens no
// formula.
it.each([
  ['a ![x](y.png)\n b', 'a [图片] b'],
  ['one \\$ $x + y + z$', 'one \\$…'],
  ['$a$ $$x + y + z$$', '$a$…'],
])('shortens %j outside of its formulas', (text, shown) => expect(previewText(text, 12)).toBe(shown));

// Covers tables, callouts, links, footnotes, front matter, and passages cut off in the middle of
// bold text, a code fence or a formula. Stars and equals signs that mark nothing, as in x**2 or a
// == b, have to survive.
it.each([
  ['| Cup | $k$ |\n| --- | ---: |\n| **Small** | `a * b` |', 'Cup · $k$ Small · a * b'],
  ['> [!NOTE] See [the shop](https://shop.example)[^1]\n- [x] _buy_ <b>tea</b>\n***', 'See the shop buy tea'],
  [
    '…| , end of bold** | x**2, C*-algebra, a == b\n```python\nand **a beginning',
    '…end of bold · x**2, C*-algebra, a == b and a beginning',
  ],
  ['---\ntitle: Tea\n---\n# Cups', 'Cups'],
  ['It costs \\$5, where $$\\frac{1', 'It costs $5, where…'],
])('shows %j in plain words', (markdown, words) => expect(passageText(markdown)).toBe(words));

// A quote must run unbroken in the shown text, so it stops at a formula or at code. With a
// pattern, the line holding the match is quoted although the other line is longer.
it('quotes a stretch of a preview that the source shows as it is', () => {
  expect(quoteOfPreview('## Short\n1. Let $x^2$ be **the square** of it `code`')).toBe('be the square of it');
  expect(quoteOfPreview('上游融雪\nRain in the hills', /融雪/g)).toBe('上游融雪');
  expect(quoteOfPreview('- [The tides][tides] and [the moon](#cut-off')).toBe('The tides and the moon');
});

// Each query fits one name: the first two the file stored in decomposed form, the third, itself
// decomposed, the composed name of the set. So both the names and the query need normalizing, and
// case must not count.
it('finds names as they are usually spelled that a disk stores in parts', async () => {
  const fs = new MemoryFS();
  await fs.writeText('S/.set.json', JSON.stringify({ name: 'Été' }));
  await fs.writeText(`S/sources/${'Étude 한글.md'.normalize('NFD')}`, '');
  const vault = new Vault(fs);
  await vault.load();
  const found = ['étu', '한글', 'ÉTÉ'.normalize('NFD')].map((query) => namedRows(vault, query, undefined).length);
  expect(found).toEqual([1, 1, 1]);
});

it('offers a card that a phone has yet to read, and shows it once that has come', async () => {
  const fs = new MemoryFS();
  await fs.writeText('S/.set.json', '{"name":"S"}');
  await fs.writeText('S/cards/a.md', '---\nid: a\ntitle: Tides\n---\n');
  // Holds back the reading of card files until the test resolves it, as if they were still on
  // their way.
  const line = Promise.withResolvers<void>();
  // Bound before the spy is set, so that the mock can reach the real method without calling
  // itself.
  const readText = fs.readText.bind(fs);
  vi.spyOn(fs, 'readText').mockImplementation(async (path) => {
    if (path.includes('/cards/')) await line.promise;
    return readText(path);
  });
  const vault = new Vault(fs);
  useAppStore.setState({ platform: null, vault, mode: 'reading', set: null });
  // Has to settle while the card files are still held, since line is resolved only further down.
  await vault.readOutline();
  const hitOf = (card: string) => ({ id: card, item: { set: 'S', card, title: 'Tides', preview: '' } }) as SemHit;
  const [row] = hitRows([hitOf('S/a')], null);
  row!.open();
  // The set opens at once with no card chosen; the card follows after its file has been read.
  expect(useAppStore.getState()).toMatchObject({ screen: 'set', set: 'S', card: null });
  line.resolve();
  await vi.waitFor(() => expect(useAppStore.getState()).toMatchObject({ card: 'S/a', inspectorOpen: true }));
  // Once the cards are read, a hit for a card or a set that the vault lacks gets no row.
  expect(hitRows([hitOf('S/gone'), hitOf('Gone/a')], null)).toEqual([]);
});

it('puts first what is called just as it was typed, in the open set before others', () => {
  const rows = [
    ['Refraction and fog.pdf', 'b'],
    ['Refraction', 'b'],
    ['Refraction in practice', 'a'],
    ['refraction', 'a'],
  ].map(([title, set], id) => ({ id: `${id}`, title, set }) as ResultRow);
  // Rows 3 and 1 bear the typed name, case aside, and 3 leads because it is in the open set 'a'.
  // Rows 0 and 2 keep their order: being in the open set moves only exact names.
  expect(exactFirst(rows, 'Refraction', 'a').map(({ id }) => id)).toEqual(['3', '1', '0', '2']);
});

it('asks a model once for each query, and again after a failure', async () => {
  // Answers 'cat' for a prompt with 猫 and otherwise echoes the prompt, which stands for a term
  // left untranslated.
  const complete = vi.fn(async ({ prompt }: { prompt: string }) =>
    prompt.includes('猫') ? '<query>cat</query>' : prompt,
  );
  useAppStore.setState({ platform: { ai: { complete } } as unknown as Platform });
  crossLanguage.set(true);
  complete.mockRejectedValueOnce(new Error('no model'));
  expect(await translateQuery('猫', 'en')).toBeNull();
  // Trimming gives both calls the same key, so they share one request. The failure before it was
  // not remembered, or these would be null.
  expect(await Promise.all([translateQuery(' 猫 ', 'en'), translateQuery('猫', 'en')])).toEqual(['cat', 'cat']);
  const refused = [
    ['BM25', 'zh'],
    ['BM25', 'zh'],
    ['猫'.repeat(201), 'en'],
    ['猫', 'xx'],
  ] as const;
  // Asked one after another, so that the second BM25 finds the stored empty text instead of
  // joining the first request. The last two are turned down for 201 characters and for an unknown
  // language.
  for (const [query, lang] of refused) expect(await translateQuery(query, lang)).toBeNull();
  crossLanguage.set(false);
  // Switched off, a stored translation is still given, but a new query is not sent.
  expect([await translateQuery('猫', 'en'), await translateQuery('猫咪', 'en')]).toEqual(['cat', null]);
  // The three are the failed 猫, its shared retry and the first BM25.
  expect(complete).toHaveBeenCalledTimes(3);
});

it('searches in the page where there is no main process, with the shard that a computer wrote', async () => {
  const fs = new MemoryFS();
  await fs.writeText('S/.set.json', '{"name":"海"}');
  await fs.writeText('S/cards/a.md', '---\nid: a\ntitle: 潮汐\n---\n\n月亮引起潮汐。\n');
  await fs.writeText('S/cards/c.md', '---\nid: c\n---\n\n![](../assets/c.png)\n');
  await fs.writeText('S/sources/b.pdf', '');
  // Opens a fresh vault each time, so that files written since the last one are read.
  const open = async () => {
    const vault = new Vault(fs);
    await vault.load();
    useAppStore.setState({ platform: null, vault });
  };
  await open();
  // A k of 0 is raised to 1. There is no shard yet, so the answer falls back to keywords and says
  // why.
  expect(await searchNotesText('月亮', { k: 0 })).toBe(
    '搜索方式：关键词（还没有电脑建的索引（电脑上打开「按意思搜」并同步后就有），只按关键词），1 条\n' +
      '1. [海] card:a 「潮汐」\n   月亮引起潮汐。\n   出处：海\n\n要看卡片全文，用读取卡片的工具（按卡片 id）。',
  );

  const page = {
    id: 'p',
    hash: 'h',
    set: 'S',
    kind: 'page',
    source: 'sources/b.pdf',
    page: 3,
    title: 'b',
    preview: 'tide',
  } as const;
  const picture = {
    id: 'cimg:S/c#0',
    hash: 'i',
    set: 'S',
    kind: 'image',
    card: 'S/c',
    title: '',
    preview: '',
  } as const;
  // With one dimension the page comes to 100 × 0.01 = 1 and the picture to 90 × 0.01 = 0.9, so a
  // query vector of 1 ranks the page first.
  const shard = {
    modelKey: MODEL_KEY,
    dim: 1,
    items: [page, picture],
    scales: Float32Array.of(0.01, 0.01),
    vectors: Int8Array.of(100, 90),
  };
  await fs.writeBinary('S/.semantic/index.bin', encodeShard(shard));
  await open();
  expect((await searchLibrary('wave')).note).toMatch(/^没连上电脑/);
  // A vector from another model can't be compared with the shard's, so it has to end in a note.
  connectQueryVectors(async () => ({ modelKey: 'other', vector: Float32Array.of(-1) }));
  expect((await searchLibrary('wave')).note).toMatch(/^电脑上的模型版本/);
  connectQueryVectors(async () => ({ modelKey: MODEL_KEY, vector: Float32Array.of(1) }));
  const hits = [{ item: { page: 3 } }, { item: { card: 'S/c' } }];
  expect(await searchLibrary('wave')).toMatchObject({ mode: 'hybrid', pending: 1, hits });
  // Card a has no item in the shard, which makes it the pending one and keeps it waiting.
  expect(await relatedTo('S/a', 8)).toEqual({ hits: [], waiting: true });
});
