/*
 * Runs whole imports against a fake workspace and a library in a sandbox, and tests rate limits
 * and downloads on their own. `setUp` gives each test its own library, which already holds a set
 * `travel`, and an `io` whose calls and sleeps are mocks. A test that needs a failure throws from
 * the `onFetch` hook or replaces `io.call` or `io.write` before it runs the import, then compares
 * the result with the files on disk.
 */
import { once } from 'node:events';
import { globSync, readFileSync, statSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { fakeNotion, notionUrl } from '../../../tests/harness/fake-notion.ts';
import { createSandbox } from '../../../tests/harness/index.ts';
import { createCalls } from './calls.ts';
import { download } from './download.ts';
import { runNotionImport } from './importer.ts';
import type { NotionIO } from './io.ts';
import { libraryIO } from './library-io.ts';
import { listNotionTop } from './listing.ts';

/**
 * The hook gets the digit that stands for the page asked for; an error thrown from it reaches the
 * import as a failed call.
 */
function setUp(onFetch?: (digit: string) => unknown) {
  const sandbox = createSandbox();
  sandbox.write({ 'data/Library/travel/sources/Travel.md': 'Mine' });
  const tools = fakeNotion('https://files.example', onFetch);
  const io = {
    ...libraryIO(sandbox.library, () => {}),
    tools: Object.entries(tools).map(([name, { fields = [] }]) => ({
      name,
      readOnly: true,
      inputSchema: { properties: Object.fromEntries(fields.map((field) => [field, {}])) },
    })),
    call: vi.fn<NotionIO['call']>(async (name, args) => ({
      text: JSON.stringify(await tools[name]?.run(args as never)),
      isError: false,
    })),
    // The data of a file is the address it was asked from, so reading a saved file tells which
    // download it came from.
    download: async (url: string) => ({ data: Buffer.from(url), type: 'image/jpeg' }),
    sleep: vi.fn(async (_ms: number) => {}),
  };
  const stop = new AbortController();
  // Takes the first two top pages unless told otherwise, and lists them anew for each run, so a
  // second run picks the same pages again.
  const run = async (signal = stop.signal, most = 2) =>
    runNotionImport(io, { picks: (await listNotionTop(io)).slice(0, most), signal, onProgress() {} });
  const read = (path: string) => readFileSync(join(sandbox.library, path), 'utf8');
  const files = (pattern: string) =>
    globSync(pattern, { cwd: sandbox.library })
      .filter((path) => statSync(join(sandbox.library, path)).isFile())
      .sort();
  return { io, run, read, files, stop };
}

it('lists each top page once, and does not take a failure for an empty workspace', async () => {
  const { io } = setUp();
  expect((await listNotionTop(io)).map(({ title }) => title)).toEqual(['Travel', 'Recipes', '无标题']);
  io.call.mockResolvedValue({ text: 'unauthorized', isError: true });
  await expect(listNotionTop(io)).rejects.toThrow('unauthorized');
});

it('makes a new set of each pick, once', async () => {
  const { run, read, files } = setUp();
  // The set is `Travel 2` because `travel` exists and names are compared without regard to case.
  // The same rule makes `Ticket 2.pdf` out of the second of two attachments below.
  const sets = [{ id: 'Travel 2', name: 'Travel 2' }, { id: 'Recipes' }];
  expect(await run()).toMatchObject({ sets, pages: 5, databases: 1, files: 4, failed: [], warnings: [] });
  expect(files('Travel 2/sources/**').map((path) => path.slice('Travel 2/sources/'.length))).toEqual([
    'Travel.md',
    'Travel/---Japan.md',
    'Travel/Books.md',
    'Travel/Books/Rain.md',
    'Travel/Books/Snow.md',
    'Travel/Ticket 2.pdf',
    'Travel/ticket.pdf',
  ]);
  expect(read('Travel 2/sources/Travel.md')).toMatch(/> Read \[\[Snow\]\] first\.[\s\S]*\[\[Books\]\]\n\nThe end\.\n$/);
  expect(read('Travel 2/sources/Travel/Books.md')).toMatch(/---\n\n- \[\[Snow\]\]\n- \[\[Rain\]\]\n$/);
  expect(read('Travel 2/sources/Travel/Books/Snow.md')).toMatch(
    /tags:\W+a\W+b\W+properties:\n {2}Tags: a, b, a\n {2}Year: 1948\n---/,
  );
  // Follows the link as a reader would, relative to the page's folder, so a wrong number of `../`
  // fails here.
  const [, picture] = /!\[\]\((.*)\)/.exec(read('Travel 2/sources/Travel/---Japan.md')) ?? [];
  expect([picture?.slice(-4), read(`Travel 2/sources/Travel/${picture}`)]).toEqual([
    '.jpg',
    'https://files.example/fuji',
  ]);
  // Both picks are known from the first run, so nothing at all is written, and the set that was
  // there before keeps its one file.
  expect(await run()).toMatchObject({ sets: [], skipped: 2, changed: [] });
  expect([files('travel/**'), read('travel/sources/Travel.md')]).toEqual([['travel/sources/Travel.md'], 'Mine']);
});

it.each(['the same', 'an earlier'])('links a page that %s import has put into another set', async (which) => {
  const { run, read } = setUp();
  // With an earlier import, Travel is skipped in the second run, so the link can only come from
  // what is read back from the library, not from the pages written in this run.
  if (which === 'an earlier') await run(undefined, 1);
  await run();
  expect(read('Recipes/sources/Recipes.md')).toContain('as in [[Travel 2/Snow|Snow]].');
});

it('tells of a page that was cut without naming the rest', async () => {
  const { io, run } = setUp();
  const answer = io.call.getMockImplementation()!;
  io.call.mockImplementation(async (...asked) => {
    const { text } = await answer(...asked);
    // Without that field the answer no longer says which blocks are left out, so the rest can't be
    // asked for and the page can only be told of as incomplete.
    return { text: text.replace('unknown_block_ids', 'more'), isError: false };
  });
  expect((await run()).warnings).toEqual(['「Travel」有一部分内容没取到']);
});

it.each(['cancelled', 'cut off'])('says what is missing when it is %s, and can be made again', async (how) => {
  let broken: boolean | undefined;
  const { run, read, stop } = setUp((digit) => {
    // Stays undefined up to page 4, then turns true and fails the pages after it too. The `false`
    // set further down is not nullish, so `??=` leaves it alone.
    broken ??= digit === '4' || undefined;
    if (broken && how === 'cancelled') stop.abort();
    if (broken) throw new Error('fetch failed');
  });
  // The second row is still called 无标题 because its name comes from its own page, which was not
  // read. Recipes fails before its set is opened, hence one set.
  const { failed, cancelled, sets } = await run();
  expect([failed.map(({ title }) => title), cancelled, sets.length]).toEqual([
    ['Snow', '无标题', 'Recipes'],
    how === 'cancelled',
    1,
  ]);
  const note = read('Travel 2/sources/导入没有做完.md');
  expect(note).toContain(`- [无标题](${notionUrl('5')})`);
  // A row that was not written is linked by its address in Notion.
  expect(read('Travel 2/sources/Travel/Books.md')).toContain(`- [Snow](${notionUrl('4')})`);

  broken = false;
  // Needs a new signal, as the first one stays aborted in the cancelled case. The unfinished
  // `Travel 2` does not count as imported and is left untouched, so the pick becomes `Travel 3`.
  const again = await run(new AbortController().signal);
  expect([again.sets[0]?.id, again.changed.filter((path) => path.startsWith('Travel 2/'))]).toEqual(['Travel 3', []]);
});

it('keeps a page whose file the disk does not take, and stops asking when it takes no pages', async () => {
  const asked: string[] = [];
  const { io, run, read } = setUp((digit) => asked.push(digit));
  const { write } = io;
  io.write = async (path, data) => {
    if (/pdf$|Books|Snow|Rain/.test(path)) throw Object.assign(new Error('Full'), { code: 'ENOSPC' });
    await write(path, data);
  };
  const { failed, warnings } = await run();
  // Books, Snow and Rain are three hopeless failures in a row, so Recipes fails without being
  // asked for. The two attachments before them cost only warnings, two each, and their page is
  // still written.
  expect(failed.map(({ title }) => title)).toEqual(['Books', 'Snow', 'Rain', 'Recipes']);
  const [missing, reason] = ['「../Japan」里有一个附件没下载下来', 'Full'];
  expect([warnings, asked]).toEqual([[missing, reason, missing, reason], [...'192345']]);
  expect(read('Travel 2/sources/Travel/---Japan.md')).toContain('](https://files.example/a/ticket.pdf)');
});

it('leaves nothing of a set that the disk does not let begin', async () => {
  const { io, run } = setUp();
  const { write } = io;
  io.write = async (path, data) => {
    // This error has no `code`, so it counts against this one pick and not as a full disk.
    if (path === 'Recipes/.set.json') throw new Error('Full');
    await write(path, data);
  };
  expect((await run()).failed).toMatchObject([{ title: 'Recipes', reason: 'Full' }]);
  expect(await io.topNames()).toEqual(expect.not.arrayContaining(['Recipes']));
});

it('waits as long as a rate limit asks, eight times', async () => {
  const { io } = setUp();
  const structured = { error: { code: 'rate_limited', retry_after_seconds: 2 } };
  io.call.mockResolvedValue({ text: 'slow down', structured, isError: true });
  await expect(createCalls(io).call('fetch', {})).rejects.toThrow('slow down');
  // Each wait is 2 s as named plus half a second. Waits of up to 340 ms only space the calls and
  // are filtered out. The ninth limited answer is thrown.
  expect(io.sleep.mock.calls.flat().filter((ms) => ms > 340)).toEqual(Array(8).fill(2500));
});

it('downloads nothing from this computer, by no detour, and nothing too large', async () => {
  const asked: unknown[] = [];
  const server = createServer(({ url = '' }, reply) => {
    asked.push(url);
    if (url.startsWith('/to/')) reply.writeHead(302, { location: url.slice(4) });
    // Writing before the end sends the body without a length, so the limit of 7 below is met only
    // by counting the 8 bytes as they come.
    reply.write('1234');
    reply.end('5678');
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  onTestFinished(() => server.close().closeAllConnections());
  const at = (host: string, path = '/secret') => `http://${host}:${(server.address() as AddressInfo).port}${path}`;
  for (const host of ['127.0.0.1', 'localhost', '0x7f.1', '[::ffff:127.0.0.1]'])
    expect(await download(at(host))).toBeNull();
  const refusing = (refused: string) => ({ isRefused: (host: string) => host === refused });
  // Here the name passes and is refused by the address it resolves to; in the next case the first
  // host passes and the redirect's target is refused.
  expect(await download(at('localhost'), undefined, refusing('127.0.0.1'))).toBeNull();
  expect(await download(at('127.0.0.1', `/to/${at('localhost')}`), undefined, refusing('localhost'))).toBeNull();
  expect(asked).not.toContain('/secret');
  expect(String((await download(at('localhost', '/to//file'), undefined, refusing('')))?.data)).toBe('12345678');
  expect(await download(at('localhost'), undefined, { ...refusing(''), maxBytes: 7 })).toBeNull();
});
