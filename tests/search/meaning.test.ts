/*
 * Takes search by meaning from the download to a second computer, with the toy model in place of a
 * real one. One application and one library pass through all steps in order: a damaged download, a
 * good one, the death of the helper process, and a copy of the library elsewhere. Each step needs
 * what the one before left behind, so none can be moved or run alone.
 */
import { execFileSync } from 'node:child_process';
import { cpSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import sharp from 'sharp';
import { expect, it } from 'vitest';
import { book, cardFile, openBook } from '../assistant/book.ts';
import { createSandbox, plainBrowser, startApplication, step } from '../harness/index.ts';
import { hit, patient, search, searchBox } from './steps.ts';
import { serveToyModel } from './toy-model.ts';

const status = (page: Page) => page.evaluate(() => window.kq.semantic.status());
/**
 * Hands back the open poll; the caller adds the matcher and awaits that.
 */
const lastRun = (page: Page) => expect.poll(async () => (await status(page)).stats.lastRun, { timeout: 200_000 });

async function redPage(): Promise<Buffer> {
  const page = await (await plainBrowser()).newPage();
  // The page has colour but no text, so it can be found only as an image. Printing leaves
  // backgrounds out unless `printBackground` is set.
  await page.setContent('<html style="background: red">');
  return page.pdf({ printBackground: true });
}

it('downloads the model, finds by meaning, outlives its helper, and serves a second computer from the shard', async () => {
  const hub = await serveToyModel();
  const blue = await sharp({ create: { width: 40, height: 30, channels: 3, background: 'blue' } })
    .png()
    .toBuffer();
  const files = book(
    {
      a: cardFile('a', '窗台', '一只猫在窗台上晒太阳。'),
      b: cardFile('b', 'Naps', 'A cat sleeps for most of the day.'),
      c: cardFile('c', 'Garage', 'The car needs new tyres.'),
      d: cardFile('d', 'Photo', '![](../assets/blue.png)', 'image: assets/blue.png\n'),
    },
    { 'assets/blue.png': blue, 'sources/scan.pdf': await redPage(), '.semantic/index.bin': 'LVSHARD1 damaged' },
  );
  const first = await startApplication({ files, env: hub.env, language: 'en' });
  const { page } = first;
  await openBook(page);
  page.setDefaultTimeout(patient.timeout);

  const good = hub.files['toy.gguf']!;
  await step('gets a damaged model', async () => {
    // Zeros of the same length pass a check of the size, so only the checksum can tell. The
    // expected sums were computed before this swap.
    hub.files['toy.gguf'] = Buffer.alloc(good.length);
    await search(page, 'kitten');
    await searchBox(page).getByText('Nothing found for “kitten”').waitFor();
    await searchBox(page).getByRole('button', { name: 'Search by meaning too…' }).click();
    await page.getByRole('switch', { name: /Search by meaning/ }).click();
    await page.getByRole('alert').getByText('model/toy.gguf failed its checksum').waitFor();
    // A failed download must leave nothing behind, not even a partial file.
    expect(readdirSync(first.sandbox.path('data/semantic/model'))).toEqual([]);
    expect(await page.evaluate(() => window.kq.semantic.search('cat', { mode: 'hybrid' }))).toMatchObject({
      note: 'The model isn’t downloaded yet; used keywords only',
      hits: [{ item: { title: 'Naps' } }],
    });
  });

  await step('searches by meaning', async () => {
    hub.files['toy.gguf'] = good;
    await page.getByRole('button', { name: 'Download', exact: true }).click();
    // Seven new vectors and none reused: the damaged shard that the library came with contributed
    // nothing.
    await lastRun(page).toMatchObject({ embedded: 7, reused: 0 });
    await page.keyboard.press('Control+,');
    await search(page, 'automobile');
    await hit(page, 'Photo').waitFor();
    await search(page, 'kitten');
    await hit(page, 'this page matched by image').waitFor();
    // “kitten” belongs to the first topic, while the car and the blue picture belong to the
    // second.
    expect(await hit(page, /Garage|Photo/).count()).toBe(0);
    // This card and “Naps” each contain one word of the first topic, and words unknown to the
    // model add nothing. Their vectors are equal, hence 100%.
    await hit(page, '一只猫').click();
    await page
      .getByRole('region', { name: 'Similar meaning' })
      .getByRole('button', { name: /Naps.*100%/ })
      .waitFor();
  });

  await step('loses the helper', async () => {
    const helpers = execFileSync('pgrep', ['-P', String(first.process.pid), '-f', 'lumivane-embed'], {
      encoding: 'utf8',
    });
    const signal = (name: string) => helpers.match(/\d+/g)!.map((pid) => process.kill(Number(pid), name));
    // A stopped helper can't answer, so the search is sure to be under way when the kill comes.
    signal('SIGSTOP');
    await page.evaluate(() => {
      // Keeps the promise on `window`, as returning it would make `evaluate` wait for it. The call
      // of `status` lets a round trip pass before the kill.
      Object.assign(window, { asked: window.kq.semantic.search('tyres') });
      return window.kq.semantic.status();
    });
    signal('SIGKILL');
    expect(await page.evaluate('asked')).toMatchObject({
      note: 'Semantic search failed; used keywords only: The model process exited (SIGKILL)',
      hits: [{ item: { title: 'Garage' } }],
    });
    // Hybrid again: the next search has a working helper.
    expect(await page.evaluate(() => window.kq.semantic.search('tyres'))).toMatchObject({ mode: 'hybrid' });
    await first.quit();
  });

  await step('opens the library on a second computer', async () => {
    const sandbox = createSandbox();
    // Copies the library but not the data folder, so vectors can come only from the shard.
    cpSync(first.sandbox.library, sandbox.library, { recursive: true });
    sandbox.write({ 'data/config.json': JSON.stringify({ sync: { device: 'laptop' } }) });
    const manifest = () => readFileSync(join(sandbox.library, 'Book/.semantic/manifest.json'), 'utf8');
    const before = manifest();
    const second = (await startApplication({ sandbox, env: hub.env })).page;
    await second.evaluate(() => window.kq.semantic.enable(true));
    await lastRun(second).toMatchObject({ embedded: 0, reused: 7 });
    const { hits } = await second.evaluate(() =>
      window.kq.semantic.search('kitten', { mode: 'semantic', cards: true }),
    );
    expect(hits.map(({ item }) => item.card).sort()).toEqual(['Book/a', 'Book/b']);
    // A computer that embedded nothing has no reason to write to the shared shard.
    expect(manifest()).toBe(before);
  });
}, 600_000);
