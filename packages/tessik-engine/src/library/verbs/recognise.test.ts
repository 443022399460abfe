/*
 * Drives a running engine through its library verbs to check what happens to a sound pack that the
 * user already has on disk, as a zip archive or as a folder. A throwaway catalogue lists one pack,
 * `keys`, and each test lays out a copy of its files, whole, partial, altered or merely similar,
 * and then asks the engine to identify or ingest it. Catalogue and engine are started afresh
 * before each test under a new temporary folder, so tests share no state.
 */
import { existsSync } from 'node:fs';
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { strToU8, zipSync } from 'fflate';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { askLibrary, startCatalogue, writeCatalogue } from '../../../../../tests/harness/catalogue.ts';
import { startMusicEngine } from '../../../../../tests/harness/music-engine.ts';

/**
 * Nine samples, `samples/0.wav` to `samples/8.wav`, plus `Piano.sfz` and `LICENSE` make 11 files,
 * the number that `matchedFiles` is compared with below.
 */
const SAMPLES = Object.fromEntries(Array.from({ length: 9 }, (_, n) => [`samples/${n}.wav`, `ring ${n}`]));
const KEYS = { 'Piano.sfz': '<region> sample=*sine', ...SAMPLES, LICENSE: 'free' };

let home: string;
let hub: Awaited<ReturnType<typeof startCatalogue>>;
let music: Awaited<ReturnType<typeof startMusicEngine>>;
beforeEach(async () => {
  home = await mkdtemp(join(tmpdir(), 'dropped-'));
  hub = await startCatalogue(join(home, 'list'), [{ id: 'keys', tier: 3, entries: ['Piano.sfz'], files: KEYS }]);
  music = await startMusicEngine({ libraryDev: hub.libraryDev });
});
// The engine is stopped before the temporary folder goes, so that it isn't still using the files
// being deleted.
afterEach(async () => {
  await music.stop();
  await rm(home, { recursive: true, force: true });
});

const ask = (verb: string, args?: object) => askLibrary(music, verb, args);
const inLibrary = (...path: string[]) => join(music.folder, 'sounds', ...path);
/**
 * The members lie under `keys-main/`, so their names in the archive differ from the catalogue's
 * paths by a leading folder. Calling this twice in one test overwrites the same path, which means
 * a result remembered by path alone would be stale.
 */
async function zipped(files: Record<string, string>): Promise<string> {
  const path = join(home, 'keys-main.zip');
  const members = Object.entries(files).map(([name, content]) => [`keys-main/${name}`, strToU8(content)]);
  await writeFile(path, zipSync(Object.fromEntries(members)));
  return path;
}
async function unpacked(files: Record<string, string>): Promise<string> {
  for (const [path, content] of Object.entries(files)) {
    await mkdir(dirname(join(home, 'own', path)), { recursive: true });
    await writeFile(join(home, 'own', path), content);
  }
  return join(home, 'own');
}

test.each([
  ['the archive of a pack', zipped],
  ['its folder', unpacked],
])('%s is installed without a download, once its terms are agreed to', async (_, give) => {
  // The extra file belongs to no pack. It must neither spoil the match nor be counted: 12 files
  // are given and 11 match.
  const path = await give({ ...KEYS, 'notes/later.wav': 'not needed' });
  const { matches } = await ask('identify', { path });
  expect(matches).toMatchObject([{ pack: 'keys', confidence: 'hash', complete: true, matchedFiles: 11 }]);
  expect((await ask('scanFolder', { dir: home })).found).toMatchObject([{ path, matches: [{ pack: 'keys' }] }]);
  // Without `acceptedTerms` nothing is queued. The refusal carries the same terms that `identify`
  // showed, and agreeing means sending their `termsId` back.
  expect(await ask('ingest', { path })).toMatchObject({ refused: 'consent_required', terms: matches[0].terms });
  const { termsId } = matches[0].terms;
  expect(await ask('ingest', { path, acceptedTerms: termsId })).toMatchObject({
    result: 'recognized',
    packs: ['keys'],
  });
  // `ingest` answers as soon as the job is queued, so the files can only be checked once the job
  // reports that it is done.
  await expect.poll(async () => (await ask('jobs')).jobs[0].state).toBe('done');
  expect(await readFile(inLibrary('keys/samples/8.wav'), 'utf8')).toBe('ring 8');
  // There is no `notes` folder in this list: of the given files only those of the pack are taken
  // over.
  expect((await readdir(inLibrary('keys'))).sort()).toEqual([
    '.listing.json',
    '.pack.json',
    'LICENSE',
    'Piano.sfz',
    'samples',
  ]);
  // An empty list here is what backs the title's "without a download".
  expect(hub.ranges).toEqual([]);
});

test('a pack that only its author gives out waits for the user’s own download', async () => {
  const page = 'https://sounds.example/shop/keys';
  const { id, entries, files } = { id: 'keys', entries: ['Piano.sfz'], files: KEYS };
  // The engine is stopped while the catalogue is rewritten and then started on the new one.
  // `about` is spread last, so a test can add a `page` to an entry that has no `base` to download
  // from.
  const give = async (about: object) => {
    await music.stop();
    writeCatalogue(join(home, 'list'), [{ id, entries, files, about: { base: undefined, version: '2', ...about } }]);
    music = await startMusicEngine({ libraryDev: hub.libraryDev });
  };
  await give({});
  expect((await ask('list')).items).toContainEqual(
    expect.objectContaining({ id, status: expect.objectContaining({ state: 'unavailable' }) }),
  );
  expect(await ask('install', { pack: id })).toMatchObject({ refused: 'no_source' });

  await give({ page });
  expect(await ask('details', { pack: id })).toMatchObject({
    status: { state: 'manual', installed: false },
    manual: { pageUrl: page },
  });
  const [{ blocked }] = (await ask('plan', { pack: id })).plans;
  expect(blocked).toMatchObject({
    code: 'manual_download',
    pageUrl: page,
    homepage: 'https://sounds.example/makers/keys',
  });
  expect(await ask('install', { pack: id })).toMatchObject({ refused: 'manual_download', pageUrl: page });

  // This entry names no tier and the call passes no terms, yet the job runs to its end.
  await ask('ingest', { path: await zipped(KEYS) });
  await expect.poll(async () => (await ask('jobs')).jobs[0].state).toBe('done');
  expect(await ask('details', { pack: id })).toMatchObject({ version: '2', status: { state: 'installed' } });
  // Mending a lost file would need a source again, and the only one is the author's page, so
  // `repair` is refused just as `install` was.
  await rm(inLibrary('keys/samples/8.wav'));
  expect(await ask('repair', { pack: id })).toMatchObject({ refused: 'manual_download' });
  expect(hub.ranges).toEqual([]);
});

test('what is not whole, or has changed, is not installed', async () => {
  const { LICENSE: _, ...part } = KEYS;
  expect(await ask('ingest', { path: await zipped(part) })).toMatchObject({
    refused: 'incomplete',
    detail: { pack: 'keys', missing: ['LICENSE'], missingCount: 1 },
  });
  // `rung 0` is as long as `ring 0`, so a comparison of names and sizes would not notice the
  // change; only the content tells.
  const path = await zipped({ ...KEYS, 'samples/0.wav': 'rung 0' });
  expect(await ask('identify', { path })).toMatchObject({ matches: [{ confidence: 'name-only' }] });
  // `allowUnverified` makes no difference: changed files are refused with or without it.
  const changed = await ask('ingest', { path, allowUnverified: true });
  expect(changed).toMatchObject({ refused: 'source_changed', homepage: 'https://sounds.example/makers/keys' });
  expect(changed.message).toMatch(/expected [0-9a-f]{64}, received [0-9a-f]{64}$/);
  expect(existsSync(inLibrary('keys'))).toBe(false);
});

test('a folder of the user’s own that resembles a pack with terms is used where it lies', async () => {
  // The paths are the pack's but the contents all differ, so nothing matches by hash and the
  // folder is mounted instead. `Piano.sfz` keeps a playable region, because a place without sounds
  // can't be mounted.
  const names = Object.keys(KEYS).map((path) => [path, `my own ${path}`]);
  const path = await unpacked({ ...Object.fromEntries(names), 'Piano.sfz': '<region> sample=*saw' });
  const mounted = await ask('ingest', { path });
  expect(mounted).toMatchObject({ result: 'user-library', path, resembles: [{ pack: 'keys', tier: 3 }] });
  expect(await readFile(join(path, 'samples/0.wav'), 'utf8')).toBe('my own samples/0.wav');
});
