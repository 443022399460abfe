/*
 * Drives a whole engine against a catalogue server of its own, mostly through the library's verbs,
 * and compares the replies, the events and the files on disk. Each test has a fresh temporary
 * home, so job ids begin at 1 there and nothing carries over. `hub` plays the server: `mishaps`
 * makes its answers go wrong, `contents` with `write` changes what it offers. Jobs run in the
 * background, hence the tests ask with `reaches` until the newest one has come to a state before
 * they look at the folders.
 */
import { existsSync } from 'node:fs';
import { lstat, mkdir, mkdtemp, readdir, readFile, rename, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import type { Asset, EngineEvent, LibraryJob } from '@lumivane/core/music';
import { sizeOf } from '@lumivane/downloads';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { askLibrary, startCatalogue, type TinyPack } from '../../../../../tests/harness/catalogue.ts';
import type { Mishap } from '../../../../../tests/harness/fake-hub.ts';
import { startMusicEngine } from '../../../../../tests/harness/music-engine.ts';

const soon = { timeout: 15_000 };
/**
 * Longer than the three stalls of 50,000 bytes in the pause test together, so that after 150,000
 * bytes there is still something left to cancel.
 */
const SAMPLE = Buffer.alloc(200_000, 'ring');
/**
 * Both entries of `clavier` play the same sample: one instrument needs two files, the whole pack
 * three. The `#` would begin the fragment of an address if it weren't escaped.
 */
const PACKS: TinyPack[] = [
  {
    id: 'clavier',
    entries: ['Grand.sfz', 'Soft.sfz'],
    files: {
      'Grand.sfz': '<region> sample=samples/a#4.wav',
      'Soft.sfz': '<region> sample=samples/a#4.wav volume=-9',
      'samples/a#4.wav': SAMPLE,
    },
  },
  { id: 'terms', tier: 3, entries: ['Bell.sfz'], files: { 'Bell.sfz': '<region> sample=*sine' } },
];

let home: string;
let hub: Awaited<ReturnType<typeof startCatalogue>>;
let music: Awaited<ReturnType<typeof startMusicEngine>>;
/**
 * Reads `hub` and `home` when it is called, so a second call within a test opens the same library
 * again, as after a restart.
 */
const startEngine = () => startMusicEngine({ libraryDev: hub.libraryDev, libraryRoot: inLibrary() });
beforeEach(async () => {
  home = await mkdtemp(join(tmpdir(), 'catalogue-'));
  hub = await startCatalogue(join(home, 'list'), PACKS);
  music = await startEngine();
});
// Stops only the engine that `music` holds by now. A test that puts another one there has to stop
// the first itself.
afterEach(async () => {
  await music.stop();
  await rm(home, { recursive: true, force: true });
});

const ask = (verb: string, args?: object) => askLibrary(music, verb, args);
const inLibrary = (...path: string[]) => join(home, 'sounds', ...path);
/**
 * Gives undefined for library events without a job, such as `libraryChanged`.
 */
const jobIn = ({ ev, event }: EngineEvent & { event?: unknown }) =>
  ev === 'library' ? (event as { job?: LibraryJob }).job : undefined;

/** Waits until the newest job is as wished. */
async function reaches(state: LibraryJob['state']): Promise<LibraryJob> {
  // The newest job is the last of the list. An `install` that was awaited has put its job there
  // already, so an older one that is done can't be mistaken for it.
  let job: LibraryJob | undefined;
  await expect
    .poll(async () => {
      job = (await ask('jobs')).jobs.at(-1);
      return job?.state;
    }, soon)
    .toBe(state);
  // The poll has only passed if a job was found in that state.
  return job!;
}

test('one instrument arrives, then the rest, each file once, and songs play them', async () => {
  const { plans } = await ask('plan', { pack: 'clavier', instruments: ['Soft.sfz'] });
  expect(plans).toMatchObject([{ downloads: [{ files: 2 }], terms: null, blocked: null, alreadyInstalled: false }]);
  await ask('install', { pack: 'clavier', instruments: ['Soft.sfz'] });
  expect(await reaches('done')).toMatchObject({ summary: { files: 2, reusedFiles: 0, path: inLibrary('clavier') } });
  expect(await readdir(inLibrary('clavier'))).toEqual(['.listing.json', '.pack.json', 'Soft.sfz', 'samples']);
  // Asks only that each state was seen, not in which order or how often: progress events carry a
  // state too.
  expect(music.events.flatMap((event) => jobIn(event)?.state ?? [])).toEqual(
    expect.arrayContaining(['queued', 'downloading', 'installing', 'done']),
  );
  expect(music.events).toContainEqual({
    ev: 'library',
    event: { event: 'libraryChanged', pack: 'clavier', change: 'installed' },
  });
  expect(music.events).toContainEqual({ ev: 'assets', project: expect.any(String) });
  const soft = { entry: 'Soft.sfz', installed: true };
  const shown = {
    items: [{ id: 'clavier', status: { state: 'partial', installedInstruments: ['Soft.sfz'] } }],
    total: 1,
  };
  expect(await ask('list', { query: 'clavier', installed: true })).toMatchObject(shown);
  expect(await ask('list', { query: 'clavier soft', level: 'instrument' })).toMatchObject({ items: [soft] });
  const { assets } = await music.call<{ assets: Asset[] }>('assets.list', { args: { builtin: false } });
  expect(assets).toMatchObject([{ type: 'sfz', asset: { packId: 'clavier', path: 'Soft.sfz' } }]);

  // The sample and Soft.sfz are there, so of three files only Grand.sfz is fetched. Together with
  // the two of the first job that makes three requests.
  await ask('install', { pack: 'clavier' });
  expect((await reaches('done')).summary).toMatchObject({ files: 3, reusedFiles: 2 });
  expect(hub.ranges).toHaveLength(3);
  expect(await ask('plan', { pack: 'clavier' })).toMatchObject({
    plans: [{ alreadyInstalled: true, downloadBytes: 0 }],
  });
  expect(await ask('clearFinished')).toEqual({ cleared: 2 });
});

test('packs are found by what they are, whether installed or not', async () => {
  const idsFor = async (query: object) => (await ask('list', query)).items.map(({ id }: { id: string }) => id);
  expect(await idsFor({ installed: false })).toEqual(['clavier', 'terms']);
  expect(await idsFor({ tiers: [3] })).toEqual(['terms']);
  expect(await idsFor({ updatesOnly: true })).toEqual([]);
  // The engine's own packs are in the list beside those of the server.
  expect(await idsFor({ languages: ['ja'], kinds: ['voicebank'] })).toEqual(['builtin-voice']);
  const { facets, catalog } = await ask('list');
  // Four packs are counted: the two of PACKS, still available, and two that count as installed
  // without any job.
  expect(facets).toMatchObject({ tiers: { 1: 3, 3: 1 }, states: { available: 2, installed: 2 } });
  expect(catalog).toMatchObject({ source: 'builtin', packs: 2 });
  expect(await ask('details', { pack: 'terms' })).toMatchObject({ terms: { mustConfirm: true }, path: null });
  expect(await ask('preview', { pack: 'terms' })).toMatchObject({ refused: 'not_installed' });
});

test('terms are agreed to once', async () => {
  const refusal = await ask('install', { pack: 'terms' });
  expect(refusal).toMatchObject({ refused: 'consent_required', terms: { summary: { en: 'Name the author' } } });
  // Agreeing to other terms than the present ones counts as not agreeing.
  expect(await ask('install', { pack: 'terms', acceptedTerms: 'terms-0' })).toMatchObject({
    refused: 'consent_required',
  });
  // The refusal itself carries the id that has to be sent back.
  await ask('install', { pack: 'terms', acceptedTerms: refusal.terms.termsId });
  await reaches('done');
  expect(await ask('plan', { pack: 'terms' })).toMatchObject({ plans: [{ terms: null }] });
});

// A single 404, or being told to wait a day (86,400 seconds), is enough to fail the job. The other
// mishaps are queued many times over, so that trying again doesn't get past them.
test.each<[string, Mishap[], string]>([
  ['a server out of order', Array(15).fill({ status: 503, retryAfter: 0 }), 'network'],
  ['a lost file', [{ status: 404 }], 'source_gone'],
  ['a changed byte', Array(6).fill({ flips: true }), 'integrity'],
  ['too long a wait', [{ status: 429, retryAfter: 86_400 }], 'network'],
])('a failure leaves nothing half installed and can be tried again: %s', async (_, mishaps, code) => {
  hub.mishaps.push(...mishaps);
  await ask('install', { pack: 'clavier' });
  expect((await reaches('failed')).error).toMatchObject({ code });
  // The pack is put together in the `.fetching-` folder and renamed at the very end, so its own
  // folder can't exist yet.
  expect(existsSync(inLibrary('clavier'))).toBe(false);
  // Mishaps that weren't used up would also meet the second try.
  hub.mishaps.length = 0;
  await ask('resume', { job: 1 });
  await reaches('done');
  expect(await readFile(inLibrary('clavier/samples/a#4.wav'))).toEqual(SAMPLE);
});

// Writing to `/dev/full` fails as on a full disk. The link puts it where the download keeps the
// part of the sample; systems without that device skip the test.
test.runIf(existsSync('/dev/full'))('a full disk is told, and the rest arrives once there is room', async () => {
  const part = inLibrary('.fetching-clavier/samples/a#4.wav.part');
  await mkdir(dirname(part), { recursive: true });
  await symlink('/dev/full', part);
  await ask('install', { pack: 'clavier' });
  expect((await reaches('failed')).error).toMatchObject({ code: 'disk', detail: { missingBytes: expect.any(Number) } });
  // Removes the link, not the device.
  await rm(part);
  await ask('resume', { job: 1 });
  await reaches('done');
});

test('what has arrived outlives a pause and the engine, but not a cancellation', async () => {
  // One stall for each of the three starts. The part grows to 50,000, 100,000 and 150,000 bytes
  // only if each start goes on where the last one ended.
  const stall = { path: 'samples/a#4.wav', stallAfter: 50_000 };
  hub.mishaps.push(stall, stall, stall);
  const part = inLibrary('.fetching-clavier/samples/a#4.wav.part');
  const arrived = (bytes: number) => expect.poll(() => sizeOf(part), soon).toBe(bytes);
  await ask('install', { pack: 'clavier' });
  await arrived(50_000);
  expect(await ask('pause', { job: 1 })).toMatchObject({ job: { state: 'paused' } });
  await ask('resume', { job: 1 });
  await arrived(100_000);
  // As after a crash: the first engine has had no time to end anything.
  const crashed = music;
  // The first engine still runs, but `music` means the second from here on, so `crashed` is
  // stopped by hand at the end.
  music = await startEngine();
  const { jobs } = await ask('jobs');
  expect(jobs).toMatchObject([{ id: 1, state: 'paused', progress: { bytesDone: expect.any(Number) } }]);
  // At least, not exactly: the small files that have arrived count as well.
  expect(jobs[0].progress.bytesDone).toBeGreaterThanOrEqual(100_000);
  await ask('resume', { job: 1 });
  await arrived(150_000);
  expect(await ask('cancel', { job: 1 })).toMatchObject({ job: { state: 'canceled' } });
  // The folder of what had arrived is gone, and no folder of the pack was ever made.
  expect(await readdir(inLibrary())).toEqual(['library.json']);
  // The id of the canceled job isn't given out again.
  expect(await ask('install', { pack: 'clavier' })).toMatchObject({ jobs: [{ id: 2 }] });
  await reaches('done');
  await crashed.stop();
});

test('a pack lies on another disk, which may be away', async () => {
  const disk = join(home, 'disk');
  await mkdir(disk);
  const { id: location } = await ask('addLocation', { path: disk });
  await ask('install', { pack: 'clavier', instruments: ['Soft.sfz'], location });
  await reaches('done');
  // The library's folder holds only a link to the pack on the other disk.
  expect((await lstat(inLibrary('clavier'))).isSymbolicLink()).toBe(true);
  // A crash may have come before the library knew of it.
  await rm(inLibrary('clavier'));
  // The files are found on the disk by their `.pack.json`, so both are reused and the pack is only
  // made known again.
  await ask('install', { pack: 'clavier', instruments: ['Soft.sfz'], location });
  expect((await reaches('done')).summary).toMatchObject({ reusedFiles: 2, fetchedBytes: 0 });
  const status = async () => (await ask('details', { pack: 'clavier' })).status;
  expect(await status()).toMatchObject({ state: 'partial', location, installedInstruments: ['Soft.sfz'] });

  // The link stays, but what it points to is missing.
  await rename(disk, `${disk} (away)`);
  await music.stop();
  music = await startEngine();
  expect(await status()).toMatchObject({ state: 'installed', location, installedInstruments: [] });
  expect(await ask('install', { pack: 'clavier' })).toMatchObject({
    refused: 'io',
    detail: { path: join(disk, 'clavier') },
  });
  // The answer is `io` and not `consent_required`, as what blocks a plan is looked at before its
  // terms.
  expect(await ask('install', { pack: 'terms', location })).toMatchObject({ refused: 'io' });
});

test('a folder of the user’s own is never taken for a pack', async () => {
  await mkdir(inLibrary('clavier'), { recursive: true });
  // Without a `.pack.json` the folder isn't known as a pack, whatever its name.
  await writeFile(inLibrary('clavier/Mine.sfz'), '<region> sample=*sine');
  await music.call('engine.setLang', { lang: 'zh' });
  expect(await ask('install', { pack: 'clavier' })).toMatchObject({
    refused: 'io',
    message: `那里已经有别的文件夹：${inLibrary('clavier')}`,
    detail: { path: inLibrary('clavier') },
  });
  expect(await ask('details', { pack: 'clavier' })).toMatchObject({ instruments: [{ name: 'Mine' }] });
});

test('a newer version brings what has changed, also for instruments that nobody names', async () => {
  hub.contents['makers/clavier']['old.txt'] = Buffer.from('old');
  hub.write();
  await ask('install', { pack: 'clavier', instruments: ['Soft.sfz'] });
  await reaches('done');
  hub.contents['makers/clavier']['Soft.sfz'] = Buffer.from('<region> sample=samples/a#4.wav volume=-6');
  delete hub.contents['makers/clavier']['old.txt'];
  hub.write('second');
  await writeFile(inLibrary('clavier/mine.txt'), 'mine');
  await music.stop();
  music = await startEngine();
  expect(await ask('list', { updatesOnly: true })).toMatchObject({
    items: [{ id: 'clavier', status: { update: 'version' } }],
  });
  // Names only Grand.sfz, yet Soft.sfz is replaced too, as it has changed. Of the three files only
  // the sample is reused.
  await ask('install', { pack: 'clavier', instruments: ['Grand.sfz'] });
  expect((await reaches('done')).summary).toMatchObject({ files: 3, reusedFiles: 1 });
  expect(await readFile(inLibrary('clavier/Soft.sfz'), 'utf8')).toContain('-6');
  // `old.txt` goes because the earlier listing had it and the new one doesn't. `mine.txt` was in
  // neither and stays.
  expect((await readdir(inLibrary('clavier'))).filter((name) => name.endsWith('.txt'))).toEqual(['mine.txt']);
  expect(await ask('details', { pack: 'clavier' })).toMatchObject({
    status: { state: 'installed', installedVersion: 'second' },
  });
});
