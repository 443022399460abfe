/*
 * Tests `openLibrary` on real files in a sandbox, while the embedding model and the PDF reader are
 * fakes. `setUp` starts each library with a set A that holds one card. `find` touches paths, waits
 * until documents are read too, and searches by words alone; `pass` touches paths, starts an
 * embedding pass and waits for its result. The status object is shared with the opened library, so
 * tests read errors and unreadable files straight from it.
 */
import { existsSync, readFileSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { PdfJob, PdfJobResult, SemStatus } from '@lumivane/core/channels';
import { MODEL_KEY, usableShard } from '@lumivane/core/semantic';
import { expect, it, onTestFinished, vi } from 'vitest';
import { createSandbox } from '../../../tests/harness/index.ts';
import { createDocuments } from './documents.ts';
import { openLibrary } from './open-library.ts';

const card = (id: string, note: string) => `---\nid: ${id}\ntitle: Card\n---\n\n${note}\n`;
const patient = { timeout: 20_000 };
const HOUR = 3_600_000;

function setUp(files: Record<string, string>) {
  const sandbox = createSandbox();
  const write = (more: Record<string, string>) =>
    sandbox.write(Object.fromEntries(Object.entries(more).map(([path, text]) => [`data/Library/${path}`, text])));
  write({ 'A/.set.json': '{}', 'A/cards/a.md': card('a', 'apple'), ...files });
  const status = { enabled: true, installed: true, images: true, stats: {} } as SemStatus;
  // All vectors are alike: the tests count what is embedded, and don't rank by it.
  const vectors = (inputs: string[]) => inputs.map(() => Float32Array.of(1, 0));
  const helper = {
    ensure: async () => ({ ms: 0, gpu: false, media: true }),
    texts: vi.fn(async (inputs: string[]) => vectors(inputs)),
    images: vi.fn(async (inputs: string[]) => ({ vectors: vectors(inputs), errors: [] })),
  };
  // Whatever the file holds, the fake PDF has six pages with the text `scan`. Unless a test
  // replaces it, it never fails.
  const run = vi.fn(async (job: PdfJob): Promise<PdfJobResult> => {
    if (job.op === 'render') return { ok: true, images: job.pages.map((n) => ({ n, png: Uint8Array.of(n) })) };
    return { ok: true, pages: Array.from({ length: 6 }, (_, at) => ({ n: at + 1, text: 'scan', w: 1, h: 1 })) };
  });
  const [cache, wrote] = [sandbox.path('cache'), vi.fn()];
  const documents = createDocuments(join(cache, 'pdf'), run);
  const ports = { cache, status, changed() {}, documents, helper, device: () => 'here', wrote };
  const { index, passes, catchUp } = openLibrary(sandbox.library, ports);
  // Otherwise a pass could go on after its test has ended.
  onTestFinished(passes.abort);
  const place = (path: string) => join(sandbox.library, path);
  return {
    ...ports,
    ...{ index, passes, catchUp, run, write, place },
    // The number of items in the shard that lies in the library, which may differ from what the
    // index holds in memory.
    rows: (set: string) => usableShard(readFileSync(place(`${set}/.semantic/index.bin`)))?.items.length,
    async pass(...touched: string[]) {
      // Clears the last run; without this a second pass would return at once with the result of
      // the first.
      status.stats = {};
      index.touch(touched);
      passes.indexAll(0);
      return vi.waitUntil(() => status.stats.lastRun, patient);
    },
    async find(word: string, ...touched: string[]) {
      index.touch(touched);
      // `load` would not do: it resolves while PDFs are still unread.
      await index.settle();
      return index.engine.search(word, null).map(({ id }) => id);
    },
  };
}

// B has a card but no `.set.json`, so it is no set, and its `apple` must not be found.
it('follows moved folders and deleted sets, and reads a PDF once wherever it lies', async () => {
  const { find, place, run } = setUp({
    'A/sources/x/n.md': 'pear',
    'A/sources/x/b.pdf': 'pdf',
    'B/cards/a.md': card('a', 'apple'),
  });
  expect(await find('apple pear')).toEqual(['src:A/sources/x/n.md#0', 'card:A/a#0']);
  renameSync(place('A/sources/x'), place('A/sources/y'));
  // Both the old and the new folder are touched, as a move changes both.
  expect(await find('pear', 'A/sources/x', 'A/sources/y')).toEqual(['src:A/sources/y/n.md#0']);
  // The PDF has a new path after the move, yet the reader was called only once.
  expect([(await find('scan'))[0], run.mock.calls.length]).toEqual(['pimg:A/sources/y/b.pdf#1', 1]);
  rmSync(place('A/.set.json'));
  // Without its `.set.json`, A is dropped from the engine though its cards are still on the disk.
  expect(await find('apple pear scan', 'A/.set.json')).toEqual([]);
});

// No path is touched here, so `catchUp` must find the changes itself. The first search has to come
// before them: in a library not loaded yet everything would be read fresh, and the test would
// prove nothing.
it('catches up on cards and sets that another program has changed', async () => {
  const { find, write, place, catchUp } = setUp({ 'A/cards/b.md': card('b', 'plum') });
  expect(await find('apple plum')).toHaveLength(2);
  write({ 'A/cards/a.md': card('a', 'quince'), 'B/.set.json': '{}', 'B/cards/b.md': card('b', 'plum') });
  rmSync(place('A/cards/b.md'));
  await catchUp();
  expect([await find('apple'), await find('quince'), await find('plum')]).toEqual([[], ['card:A/a#0'], ['card:B/b#0']]);
});

// `back` leads to the folder above, so following it would find the same notes again without end. A
// linked file is still found under its own name. Windows may refuse to create links without
// special rights.
it.skipIf(process.platform === 'win32')('finds nothing anew by way of a folder that is linked', async () => {
  const { find, place, write } = setUp({ 'A/sources/x/n.md': 'pear' });
  symlinkSync('..', place('A/sources/x/back'));
  symlinkSync('n.md', place('A/sources/x/same.md'));
  write({ 'A/sources/x/m.md': 'plum' });
  expect(await find('pear', 'A/sources/x')).toEqual(['src:A/sources/x/n.md#0', 'src:A/sources/x/same.md#0']);
});

// The log has 5 × 5,000,000 = 25,000,000 bytes, which is over the limit that the reason names.
// Once it is short it is found, and its entry in the status goes away.
it('finds a word that a line break has torn, and says why it leaves out a huge text', async () => {
  const { find, status, write } = setUp({
    'A/sources/n.txt': '一个新的分\r\n  布式框架',
    'A/sources/log.txt': 'pear '.repeat(5e6),
  });
  expect(await find('分布 pear')).toEqual(['src:A/sources/n.txt#0']);
  expect(status.unreadable).toEqual([{ path: 'A/sources/log.txt', reason: expect.stringContaining('20 MB') }]);
  write({ 'A/sources/log.txt': 'pear' });
  expect([await find('pear', 'A/sources/log.txt'), status.unreadable]).toEqual([['src:A/sources/log.txt#0'], []]);
});

it('embeds only what changed, writes no unchanged shard, and keeps the vectors of a PDF that it can’t read now', async () => {
  const { pass, write, wrote, rows, run, status } = setUp({
    'A/cards/b.md': card('b', 'plum'),
    'A/sources/b.pdf': 'pdf',
  });
  // Two cards and six pages make eight.
  expect(await pass()).toMatchObject({ embedded: 8, reused: 0 });
  wrote.mockClear();
  // Touching the set itself makes the index read the stored shard again, and still nothing may be
  // written.
  await pass('A');
  expect(wrote).not.toHaveBeenCalled();
  write({ 'A/cards/b.md': card('b', 'prune'), 'A/sources/b.pdf': 'locked' });
  run.mockResolvedValue({ ok: false, error: 'why' });
  // Card b is embedded anew and card a is reused. The six pages of the PDF count as neither, yet
  // stay in the shard, which keeps its eight rows.
  expect(await pass('A/cards/b.md', 'A/sources/b.pdf')).toMatchObject({ embedded: 1, reused: 1 });
  expect([rows('A'), status.unreadable]).toEqual([8, [{ path: 'A/sources/b.pdf', reason: 'why' }]]);
});

// A shard from another computer is left alone while it is recent and made with the same model: 23
// hours is recent, 25 is not. With another model key even one hour doesn't protect it.
it.each([
  [23, MODEL_KEY, 'there'],
  [25, MODEL_KEY, 'here'],
  [1, 'older', 'here'],
])('leaves a shard written %i hours ago with %s to the computer %s', async (hours, modelKey, writer) => {
  const manifest = JSON.stringify({ writer: 'there', modelKey, updated: new Date(Date.now() - hours * HOUR) });
  const { pass, place, cache, index } = setUp({ 'A/.semantic/manifest.json': manifest });
  await pass();
  expect(JSON.parse(readFileSync(place('A/.semantic/manifest.json'), 'utf8')).writer).toBe(writer);
  // When the library's shard is left alone, the own one goes to the cache folder. The index has
  // the card's vector in both cases.
  expect([existsSync(join(cache, 'shards/A.bin')), index.engine.vectors]).toEqual([writer === 'there', 1]);
  expect(await pass()).toMatchObject({ embedded: 0 });
});

// Only the first call of the model fails, which is the one for A; B must still get its shard in
// the same pass.
it('goes on after a set that failed, and takes the error back when that set succeeds', async () => {
  const { pass, helper, status, rows } = setUp({ 'B/.set.json': '{}', 'B/cards/a.md': card('a', 'fig') });
  helper.texts.mockRejectedValueOnce(new Error('died'));
  await pass();
  expect([status.error, rows('B')]).toEqual(['「A」建索引失败：died', 1]);
  await pass();
  expect([status.error, rows('A')]).toEqual([undefined, 1]);
});

it('leaves out pictures that bring the model down, and goes on with the others', async () => {
  const { pass, helper, status, rows } = setUp({ 'A/sources/b.pdf': 'pdf' });
  // Any batch with page 2 fails as a whole, as if the model had died. The first pass therefore
  // keeps only the card; the second gets past it to three rows, and clears the error.
  helper.images.mockImplementation(async (inputs) => {
    if (inputs.some((file) => file.endsWith('p2.png'))) throw new Error('died');
    return { vectors: inputs.map(() => Float32Array.of(1, 0)), errors: [] };
  });
  await pass();
  expect([status.error, rows('A')]).toEqual(['「A」建索引失败：died', 1]);
  await pass();
  expect([status.error, rows('A')]).toEqual([undefined, 3]);
});

// The folder disappears while the vectors are being made, so writing the shard afterwards would
// create it again.
it('does not bring back a set that was deleted while it was embedded', async () => {
  const { pass, helper, place } = setUp({});
  helper.texts.mockImplementationOnce(async () => {
    rmSync(place('A'), { recursive: true });
    return [Float32Array.of(1)];
  });
  await pass();
  expect(existsSync(place('A'))).toBe(false);
});

// The edit arrives during the first batch of pictures. That pass ends early with five embedded;
// the rest follows without another call to `indexAll`, up to two cards and six pages.
it('lets pictures give way to an edit, and takes them up again', async () => {
  const { pass, helper, index, passes, place, rows } = setUp({ 'A/sources/b.pdf': 'pdf' });
  helper.images.mockImplementationOnce(async (inputs) => {
    writeFileSync(place('A/cards/b.md'), card('b', 'quince'));
    // Both are told, as `touch` of the opened library would do.
    for (const follower of [index, passes]) follower.touch(['A/cards/b.md']);
    return { vectors: inputs.map(() => Float32Array.of(1, 0)), errors: [] };
  });
  expect(await pass()).toMatchObject({ embedded: 5 });
  await expect.poll(() => rows('A'), patient).toBe(8);
});
