/*
 * Runs the sample download against a vault in memory and a stubbed `fetch`, so no network or disk
 * takes part. Before each test a new vault goes into the app store, which is where
 * `downloadSampleSets` looks for it. A test then fills `site` with the index and the zipped
 * archives, starts the download, and looks at what `fs` and the vault hold afterwards.
 */
import { setLang } from '@lumivane/core/i18n';
import { MemoryFS, Vault } from '@lumivane/core/library';
import { strToU8, zipSync } from 'fflate';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { useAppStore } from '../../../frame/app/index.ts';
import { downloadSite } from '../../../kit/download-site/index.ts';
import { downloadSampleSets } from './download.ts';

const zip = (files: Record<string, string>) =>
  zipSync(Object.fromEntries(Object.entries(files).map(([name, text]) => [name, strToU8(text)])));
const setFile = (name: string) => JSON.stringify({ name, created: '2024-01-01' });

/**
 * What the download site holds, by path below `samples/`. The stub reads it at each fetch, so a
 * test can assign it after `beforeEach` has run.
 */
let site: Record<string, Uint8Array | string>;
let fs: MemoryFS;
let vault: Vault;

beforeEach(() => {
  fs = new MemoryFS();
  vault = new Vault(fs, false);
  useAppStore.setState({ vault });
  downloadSite.set('https://example.org');
  vi.stubGlobal('fetch', async (url: string) => {
    // A path that `site` doesn't hold gives `undefined` here, which the next line answers with
    // 404.
    const body = site[url.replace('https://example.org/download/samples/', '')];
    return new Response(body as BodyInit, { status: body === undefined ? 404 : 200 });
  });
});
afterEach(() => {
  vi.unstubAllGlobals();
  // The language outlives a single test, and the last test expects its messages in Chinese.
  setLang('zh');
});

it('adds each set under a free name, which its own files then carry', async () => {
  await vault.createSet('Optics');
  await vault.createSet('Optics 2');
  // The index offers no Japanese, so `fetchSet` falls back to `en`. A request for any other
  // language's archive would end in 404.
  setLang('ja');
  site = {
    'index.json': JSON.stringify({ sets: [{ key: 'optics', langs: ['zh', 'en'] }] }),
    'optics/en.zip': zip({
      'sources/': '',
      '.set.json': setFile('Optics'),
      'cards/a.md': 'Optics, 2024-01-01',
      'practice/items/1.json': '{"set":"Optics"}',
      '.common.json': '{"light.pdf":"sources/Light.pdf"}',
    }),
    'optics/common.zip': zip({ 'light.pdf': '%PDF', 'other.pdf': '' }),
  };
  const steps: string[] = [];
  // `Optics` and `Optics 2` are taken, so the count that starts at 2 goes on to 3.
  expect(await downloadSampleSets((done, total) => steps.push(`${done}/${total}`))).toEqual(['Optics 3']);
  // Progress is told once before the first set and once after each: 0/1, then 1/1.
  expect(steps).toEqual(['0/1', '1/1']);
  expect(vault.sets.get('Optics 3')).toMatchObject({ meta: { name: 'Optics 3' }, sources: [{ name: 'Light.pdf' }] });
  const files = [...fs.files.keys()].filter((path) => path.startsWith('Optics 3/')).sort();
  // Cuts off `Optics 3/`, which is 9 characters long. The folder entry `sources/`, the list
  // `.common.json` and `other.pdf`, which that list doesn't name, must not turn up.
  expect(files.map((path) => path.slice(9))).toEqual([
    '.set.json',
    'cards/a.md',
    'practice/items/1.json',
    'sources/Light.pdf',
  ]);
  // The archive's date must have given way to the time of the import, in the set file and in the
  // card's text alike.
  const { created } = vault.sets.get('Optics 3')!.meta;
  expect(Date.now() - Date.parse(created)).toBeLessThan(60_000);
  expect(await fs.readText('Optics 3/cards/a.md')).toBe(`Optics, ${created}`);
  expect(await fs.readText('Optics 3/practice/items/1.json')).toBe('{"set":"Optics 3"}');
});

it('writes nothing outside of the new set', async () => {
  await vault.createSet('mine');
  // A copy, so that later writes to `fs.files` can't change what it is compared with.
  const before = new Map(fs.files);
  // Each path tries another way out: a `..` part, a leading slash, backslashes, and a target from
  // `.common.json`. That last one joins the other files before paths are checked, so the same
  // check has to catch it.
  site = {
    'index.json': JSON.stringify({ sets: [{ key: 'bad', langs: ['zh'] }] }),
    'bad/zh.zip': zip({
      '.set.json': setFile('../mine/x'),
      '../mine/.set.json': 'gone',
      '/mine/a.md': 'gone',
      'sources\\..\\..\\mine\\b.md': 'gone',
      '.common.json': '{"c":"sources/../../mine/c.md"}',
    }),
    'bad/common.zip': zip({ c: 'gone' }),
  };
  // Slashes become dashes first, giving `..-mine-x`; then each leading dot does, giving
  // `---mine-x`.
  expect(await downloadSampleSets(() => {})).toEqual(['---mine-x']);
  for (const path of [...fs.files.keys()]) if (path.startsWith('---mine-x/')) fs.files.delete(path);
  expect(fs.files).toEqual(before);
});

it('leaves nothing of a set for which the disk has no room', async () => {
  site = {
    'index.json': JSON.stringify({ sets: [{ key: 'large', langs: ['zh'] }] }),
    'large/zh.zip': zip({ '.set.json': setFile('Large'), 'cards/a.md': 'A', 'sources/b.pdf': '%PDF' }),
  };
  // The card is text and comes before the PDF, so one file is already written when this failure
  // strikes.
  vi.spyOn(fs, 'writeBinary').mockRejectedValue(new Error('Full'));
  // As a disk does it, with all that lies below.
  vi.spyOn(fs, 'remove').mockImplementation(async (path) => fs.rename(path, '.gone'));
  await expect(downloadSampleSets(() => {})).rejects.toThrow('Full');
  // The stubbed `remove` moves the folder to `.gone`, so this single name shows that the begun
  // folder was removed as a whole and that no set stands beside it.
  expect((await fs.list('')).map(({ name }) => name)).toEqual(['.gone']);
});

it('clears away what an interrupted creation has left, but not what another window is writing', async () => {
  // Builds a folder name whose number is the time at which writing began, the form that the
  // clean-up reads.
  const begunAgo = (time: number) => `.adding-${Date.now() - time}.partial`;
  // An hour is past the limit of ten minutes, one second is well within it.
  const left = begunAgo(3_600_000);
  const begun = begunAgo(1000);
  for (const folder of [left, begun]) await fs.mkdir(folder);
  // Even an empty index leads to the clean-up, which runs before the first set is fetched.
  site = { 'index.json': '{"sets":[]}' };
  await downloadSampleSets(() => {});
  expect((await fs.list('')).map(({ name }) => name)).toEqual([begun]);
});

it('says why nothing came', async () => {
  site = {};
  await expect(downloadSampleSets(() => {})).rejects.toThrow('下载示例集合失败（404）');
  // A rejected request has no status to report, so it must end in the message about being offline
  // instead of the one with a code.
  vi.stubGlobal('fetch', () => Promise.reject(new TypeError()));
  await expect(downloadSampleSets(() => {})).rejects.toThrow('下载示例集合需要联网');
});
