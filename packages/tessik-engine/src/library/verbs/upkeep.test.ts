/*
 * Drives the library verbs through a running engine over a small catalogue of three packs, and
 * checks both the answers and what then lies in the library folder. Each test gets a fresh
 * temporary folder, catalogue and engine. Packs get into place in two ways: put and install write
 * files directly, so that a damaged or half pack is made in one step, while the verbs that install
 * or repair queue jobs, whose end is awaited with reaches. ask puts one question to the engine and
 * flattens a refusal, so that tests compare plain objects.
 */
import { mkdir, mkdtemp, readdir, readFile, rename, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import type { LibraryReply } from '@lumivane/core/music';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { listed, startCatalogue, type TinyPack } from '../../../../../tests/harness/catalogue.ts';
import { startMusicEngine } from '../../../../../tests/harness/music-engine.ts';
import { soundFile } from '../../../../../tests/harness/sound-file.ts';
import { listingOf } from '../catalogue/installed.ts';
import { Shelf } from '../shelf.ts';

/**
 * The contents are short because tests count their bytes: keys has 7 + 4 + 4 = 15, and the tuba of
 * band needs 1 + 3 + 4 = 8 with the licence.
 */
const KEYS = { 'Piano.sfz': 'hammers', 'samples/a.wav': 'ring', LICENSE: 'free' };
const BAND = { 'horn/Horn.sfz': 'h', 'horn/h.wav': 'toot', 'tuba/Tuba.sfz': 't', 'tuba/t.wav': 'oom', LICENSE: 'free' };
const ODD = { 'Odd.sfz': 'odd' };
const by = { label: 'CC BY 4.0', url: 'https://sounds.example/by' };

/**
 * band needs keys, odd may not be used commercially and asks for consent, keys asks for none. band
 * leaves out its tier, which the engine reports as 1.
 */
const PACKS: TinyPack[] = [
  { id: 'keys', tier: 2, entries: ['Piano.sfz'], files: KEYS, about: { license: by } },
  { id: 'band', entries: ['horn/Horn.sfz', 'tuba/Tuba.sfz'], files: BAND, about: { requires: ['keys'] } },
  { id: 'odd', tier: 3, entries: ['Odd.sfz'], files: ODD, about: { restrictions: ['non-commercial'] } },
];

let home: string;
let music: Awaited<ReturnType<typeof startMusicEngine>>;
// The catalogue has to stand before the engine starts, as its libraryDev is what leads the engine
// there.
beforeEach(async () => {
  home = await mkdtemp(join(tmpdir(), 'catalogue-'));
  const { libraryDev } = await startCatalogue(join(home, 'list'), PACKS);
  music = await startMusicEngine({ libraryDev });
});
// The engine stops first, so that it no longer runs while the catalogue's folder is deleted.
afterEach(async () => {
  await music.stop();
  await rm(home, { recursive: true, force: true });
});

// biome-ignore lint/suspicious/noExplicitAny: answers of many verbs.
async function ask(verb: string, args: object = {}, actor = 'human'): Promise<any> {
  // The error is spread beside its code, so detail, message and terms lie at the top level: a
  // conflict reads as { refused: 'conflict', detail: { dependents: ['band'] } }. A refusal doesn't
  // throw, so a test that ignores the answer simply goes on.
  const reply = await music.call<LibraryReply>(`library.${verb}`, { args, actor });
  return reply.ok ? reply.result : { refused: reply.error.code, ...reply.error };
}
const inLibrary = (...path: string[]) => join(music.folder, 'sounds', ...path);
/**
 * Parents are made for each file, since the keys are paths such as 'samples/a.wav'. A file that is
 * there already is overwritten, and others in the folder stay.
 */
const put = async (folder: string, files: Record<string, string>) => {
  for (const [path, content] of Object.entries(files)) {
    await mkdir(dirname(join(folder, path)), { recursive: true });
    await writeFile(join(folder, path), content);
  }
};
/** As an installation leaves it. */
const install = async (id: string, files: Record<string, string>, folder = inLibrary(id)) => {
  // Only the .sfz files handed in count as installed instruments, so band with Horn.sfz alone is a
  // pack whose tuba was never chosen.
  const instruments = Object.keys(files).filter((path) => path.endsWith('.sfz'));
  // The listing comes from PACKS and not from the files handed in. Other content, such as 'even'
  // for 'odd', therefore makes a damaged pack. An id outside PACKS fails here.
  const { pack, table } = listed(PACKS.find((one) => one.id === id)!);
  const state = { '.pack.json': JSON.stringify({ id, version: 'main', instruments }) };
  await put(folder, { ...files, ...state, '.listing.json': String(listingOf(pack, table)) });
};

test('a damaged pack is found out', async () => {
  await install('keys', KEYS);
  expect(await ask('verify', { pack: 'keys' })).toMatchObject({ ok: true, checked: 3, extra: [] });
  // 'rung' is as long as 'ring', so only the content gives the damage away, not the size. checked
  // stays 3 although LICENSE is gone, for it counts the files that should be there.
  await put(inLibrary('keys'), { 'samples/a.wav': 'rung', 'notes.txt': 'mine' });
  await rm(inLibrary('keys/LICENSE'));
  expect(await ask('verify', { pack: 'keys' })).toEqual({
    ...{ pack: 'keys', ok: false, checked: 3 },
    ...{ missing: ['LICENSE'], corrupted: ['samples/a.wav'], extra: ['notes.txt'] },
  });
  // Without .pack.json a folder is the user's own, and both verbs refuse it before they touch a
  // file.
  await put(inLibrary('own'), { 'Mine.sfz': '' });
  expect(await ask('verify', { pack: 'own' })).toMatchObject({ refused: 'not_in_catalog' });
  expect(await ask('remove', { pack: 'own' })).toMatchObject({ refused: 'not_in_catalog' });
});

test('a pack goes as a whole or one instrument at a time, and never while others need it or its disk is away', async () => {
  await install('keys', KEYS);
  await install('band', BAND);
  expect(await ask('remove', { pack: 'keys' })).toMatchObject({
    refused: 'conflict',
    detail: { dependents: ['band'] },
  });
  // LICENSE belongs to both instruments and stays with the tuba, while the horn folder goes once
  // it is empty. Three of the five files are left to check.
  expect(await ask('remove', { pack: 'band', entry: 'horn/Horn.sfz' })).toEqual({ removed: true, pack: 'band' });
  expect((await readdir(inLibrary('band'))).sort()).toEqual(['.listing.json', '.pack.json', 'LICENSE', 'tuba']);
  expect(await ask('verify', { pack: 'band' })).toMatchObject({ ok: true, checked: 3 });
  // With its last instrument the pack goes altogether, and that also sets keys free.
  await ask('remove', { pack: 'band', entry: 'tuba/Tuba.sfz' });
  expect(await ask('remove', { pack: 'keys' })).toEqual({ removed: true, pack: 'keys' });
  expect(await readdir(inLibrary())).toEqual([]);

  const disk = join(home, 'disk');
  await install('keys', KEYS, join(disk, 'keys'));
  // A pack in another location looks like this: the files on the disk, a link in the library. Once
  // the disk is renamed the link leads nowhere, and the answer is io with the path on the disk, so
  // that a pack out of reach isn't taken for one that is gone.
  await symlink(join(disk, 'keys'), inLibrary('keys'));
  await rename(disk, `${disk} away`);
  expect(await ask('remove', { pack: 'keys' })).toMatchObject({ refused: 'io', detail: { path: join(disk, 'keys') } });
  expect(await ask('verify', { pack: 'keys' })).toMatchObject({ refused: 'io' });
  await rename(`${disk} away`, disk);
  // Both ends go, the folder on the disk and the link in the library.
  await ask('remove', { pack: 'keys' });
  expect([await readdir(disk), await readdir(inLibrary())]).toEqual([[], []]);
});

test('what the user has put into a pack or changed there outlives the pack, its repair and its removal', async () => {
  const changed = { ...KEYS, 'Piano.sfz': 'softer hammers' };
  await install('keys', changed);
  // .DS_Store counts for nothing: verify doesn't report it as extra, and the folder kept by the
  // removal doesn't hold it.
  await put(inLibrary('keys'), { 'samples/mine.wav': 'my cat', '.DS_Store': '?' });
  await ask('repair', { pack: 'keys' });
  await reaches('done');
  // The repair sets the changed Piano.sfz aside to put the proper one back. The added
  // samples/mine.wav is in nobody's way, so it stays in the pack until that is removed.
  const kept = inLibrary('keys (own files)');
  expect((await ask('jobs')).jobs.at(-1).summary).toMatchObject({ kept });
  expect(await ask('verify', { pack: 'keys' })).toMatchObject({ ok: true, extra: ['samples/mine.wav'] });
  // The first folder's name is taken, so the removal goes on to 2 and leaves what the repair has
  // kept untouched.
  expect(await ask('remove', { pack: 'keys' })).toEqual({ removed: true, pack: 'keys', kept: `${kept} 2` });
  expect(await readFile(join(kept, 'Piano.sfz'), 'utf8')).toBe('softer hammers');
  expect(await readdir(`${kept} 2`, { recursive: true })).toEqual(['samples', 'samples/mine.wav']);
  expect(await ask('install', { pack: 'keys' })).toMatchObject({ result: 'queued' });
});

/**
 * Watches the last job in the list; while there is none, the state is undefined and the poll goes
 * on. It has to be awaited. Tests further up may use it although it is declared here, since their
 * bodies run after the whole module has been evaluated.
 */
const reaches = (state: string) => expect.poll(async () => (await ask('jobs')).jobs.at(-1)?.state).toBe(state);

test('a damaged pack is repaired without asking for its terms again', async () => {
  // Repair takes an installed pack only, otherwise it would be a way to odd without consent.
  expect(await ask('repair', { pack: 'odd' })).toMatchObject({ refused: 'not_installed' });
  await install('odd', { 'Odd.sfz': 'even' });
  expect(await ask('repair', { pack: 'odd' })).toMatchObject({ result: 'queued', jobs: [{ repair: true }] });
  await reaches('done');
  expect(await ask('verify', { pack: 'odd' })).toMatchObject({ ok: true });
});

test('other content under a version that was verified before waits for the user’s word', async () => {
  await ask('install', { pack: 'keys' });
  await reaches('done');
  // Forgetting keeps the fingerprint as a backup, and a restore that is given none brings that
  // back.
  const { previous } = await ask('forgetFingerprint', { pack: 'keys' });
  expect(await ask('restoreFingerprint', { pack: 'keys' })).toEqual({ restored: true, fingerprint: previous });
  // Its form is right, 64 hex digits, so it is accepted. It isn't what the catalogue's files
  // yield, though, and the next install stops with source_changed.
  const fingerprint = { version: 'main', sha256: '0'.repeat(64) };
  await ask('restoreFingerprint', { pack: 'keys', fingerprint });
  const { message, ...refusal } = await ask('install', { pack: 'keys' });
  expect(refusal).toMatchObject({ refused: 'source_changed', homepage: 'https://sounds.example/makers/keys' });
  expect(message).toContain(`expected ${fingerprint.sha256}, received ${previous.sha256}`);
  // What is forgotten is the fingerprint put in last, not the one from the first install. With it
  // gone there is nothing to compare with, so the install is queued.
  expect(await ask('forgetFingerprint', { pack: 'keys' })).toEqual({ forgotten: true, previous: fingerprint });
  expect(await ask('install', { pack: 'keys' })).toMatchObject({ result: 'queued' });
  // For this id there is neither a given fingerprint nor a backup.
  expect(await ask('restoreFingerprint', { pack: 'nobody' })).toMatchObject({ refused: 'io' });
});

test('cleaning frees what nobody asks for again, and downloads only when it is told to', async () => {
  // 'gone' and 'orphan' are 4 + 6 = 10 reclaimable bytes. 'begun', 5 bytes, is a download that can
  // still go on, so it is counted apart and cleaned only with downloads: true.
  await put(inLibrary('.removed-old'), { 'a.wav': 'gone' });
  await put(inLibrary('.fetching-gone'), { 'a.wav': 'orphan' });
  await put(inLibrary('.fetching-keys'), { 'a.wav': 'begun' });
  // Written straight into library.json, this open job is what sets .fetching-keys apart from
  // .fetching-gone.
  const job = { id: 1, pack: 'keys', instruments: null, repair: false, location: 'main', createdAt: 0 };
  await put(inLibrary(), { 'library.json': JSON.stringify({ jobs: [job] }) });
  expect(await ask('usage')).toMatchObject({
    locations: [{ downloadsBytes: 5, stagingBytes: 0, reclaimableBytes: 10, packs: [] }],
  });
  expect(await ask('clean')).toEqual({ removed: 2, bytes: 10, locations: [['main', 10]] });
  expect(await readdir(inLibrary())).toEqual(['.fetching-keys', 'library.json']);
  expect(await ask('clean', { downloads: true })).toMatchObject({ removed: 1, bytes: 5 });
});

/**
 * Only names the instrument in the song. The pack needn't be installed or even exist, which the
 * tests on missing packs build on.
 */
const playing = async (id: string, packId: string, path: string) =>
  music.edit({
    cmd: 'addTrack',
    track: { id, name: id, kind: 'instrument', instrument: { engine: 'sfz', asset: { packId, path } } },
  });

test('what a song misses is planned, and only what it plays', async () => {
  // One pack for each reason: band is there without its tuba, keys isn't there at all, and nobody
  // is in no catalogue, so it can't be planned. The tuba takes 8 bytes with the licence and keys
  // 15, together 23. The horn isn't played and doesn't count.
  await install('band', { 'horn/Horn.sfz': 'h' });
  await playing('one', 'band', 'tuba/Tuba.sfz');
  await playing('two', 'keys', 'Piano.sfz');
  await playing('three', 'nobody', 'Odd.sfz');
  const missing = await ask('missing');
  expect(missing).toMatchObject({
    missing: [
      { pack: 'band', reason: 'instrument-missing', tier: 1, tracks: ['one'] },
      { pack: 'keys', reason: 'not-installed', tier: 2 },
    ],
    unresolvable: [{ pack: 'nobody', reason: 'unknown-pack', tracks: ['three'] }],
    requests: [{ pack: 'band', instruments: ['tuba/Tuba.sfz'] }, { pack: 'keys' }],
    plans: [{ downloadBytes: 8 }, { downloadBytes: 15 }],
    downloadBytes: 23,
  });
});

test('all that is missing comes back at once, each pack by its own terms', async () => {
  await playing('one', 'band', 'tuba/Tuba.sfz');
  await playing('two', 'odd', 'Odd.sfz');
  // Terms are given by pack, so what stands under band opens nothing for odd. One refusal doesn't
  // hold up the rest: band is queued while odd reports what it waits for.
  const { outcomes } = await ask('installMissing', { acceptedTerms: { band: 'odd-0' } });
  expect(outcomes).toMatchObject([
    { pack: 'band', jobs: [{ instruments: ['tuba/Tuba.sfz'] }], error: null },
    { pack: 'odd', jobs: [], error: { code: 'consent_required' } },
  ]);
  await reaches('done');
  // The refusal itself carries the id of the terms to accept. band has arrived by now, so the
  // second round has odd alone.
  const acceptedTerms = { odd: outcomes[1].error.terms.termsId };
  expect(await ask('installMissing', { acceptedTerms })).toMatchObject({ outcomes: [{ pack: 'odd', error: null }] });
  await reaches('done');
  expect(await ask('missing')).toMatchObject({ missing: [], unresolvable: [], plans: [] });
});

test('credits name author, licence and its address, and whether somebody has changed the instrument', async () => {
  await playing('one', 'keys', 'Piano.sfz');
  await install('keys', KEYS);
  const line = 'keys (Somebody), CC BY 4.0, https://sounds.example/by';
  expect((await ask('credits')).text).toContain(line);
  // 'HAMMERS' has 7 bytes like 'hammers', so the change shows in the content only.
  await writeFile(inLibrary('keys/Piano.sfz'), 'HAMMERS');
  const path = join(music.folder, 'credits.txt');
  await music.call('export.credits', { path });
  expect(await readFile(path, 'utf8')).toContain(`- ${line}, changed\n`);
  const delivery = { name: 'tessik_export_master', args: { preset: 'master', dryRun: true } };
  expect(await music.call('project.tool', delivery)).toMatchObject({
    credits: { refs: [{ pack: 'keys', trackIds: ['one'] }], samples: { samples: [] } },
  });
  // A folder of the user's own owes nothing to the pack that is called like it.
  await rm(inLibrary('keys/.pack.json'));
  // The track still points to keys and Piano.sfz still lies there; only the .pack.json that made
  // the folder the pack is gone.
  expect((await ask('credits')).text).not.toContain('Somebody');
});

test('a loop of a pack brings its licence along, also into the song’s own folder', async () => {
  await put(inLibrary('keys'), {
    '.pack.json': JSON.stringify({ id: 'keys', version: '1', instruments: ['riff.wav'] }),
  });
  // 2764 / 2π is a tone of about 440 Hz. It is struck anew every half second and has fallen to
  // e^-2, about 14 %, before the next stroke, which gives the loop a steady beat.
  const riff = soundFile(2, (second) => Math.sin(second * 2764) * Math.exp(-4 * (second % 0.5)));
  await writeFile(inLibrary('keys/riff.wav'), riff);
  const find = { name: 'tessik_find_loops', args: { dirs: [inLibrary('keys')] } };
  const { loops } = await music.call<{ loops: { id: string }[] }>('project.tool', find);
  const origin = { kind: 'pack', name: 'keys', license: 'CC BY 4.0' };
  expect(loops).toMatchObject([{ id: 'keys:riff.wav', origin }]);
  // The id that was found, 'keys:riff.wav', serves as the path. The credits then count the new
  // track towards keys, and samples stays empty, so the loop isn't listed a second time as a
  // recording of its own.
  const place = { name: 'tessik_set_loop_mode', args: { path: loops[0].id } };
  const { trackId } = await music.call<{ trackId: string }>('project.tool', place);
  const delivery = { name: 'tessik_export_master', args: { preset: 'master', dryRun: true } };
  expect(await music.call('project.tool', delivery)).toMatchObject({
    credits: { refs: [{ pack: 'keys', trackIds: [trackId] }], samples: { samples: [], needsReview: 0 } },
  });
  expect((await ask('credits')).text).toContain('keys (Somebody), CC BY 4.0');
});

test('a sampler owes nothing to the built-in sounds, and names its recording', async () => {
  // One recording on a single key, 36. The instrument names no asset, so there is no pack to
  // credit. The text names the file by its last part, Loop.wav, the dry run by its whole path.
  const zone = { path: 'audio/Loop.wav', startSeconds: 0, endSeconds: 1, rootKey: 36, lowKey: 36, highKey: 36 };
  const instrument = { engine: 'sampler' as const, sampler: { zones: [zone] } };
  await music.edit({ cmd: 'addTrack', track: { id: 'slices', name: 'Slices', kind: 'instrument', instrument } });
  const { packs } = await ask('audit');
  expect(packs.flatMap(({ tracks }: { tracks: { id: string }[] }) => tracks.map(({ id }) => id))).not.toContain(
    'slices',
  );
  const path = join(music.folder, 'credits.txt');
  await music.call('export.credits', { path });
  expect(await readFile(path, 'utf8')).toContain('- Loop.wav\n');
  const delivery = { name: 'tessik_export_master', args: { preset: 'master', dryRun: true } };
  expect(await music.call('project.tool', delivery)).toMatchObject({
    credits: { samples: { samples: [{ path: zone.path, trackId: 'slices' }] } },
  });
});

test('a limited instrument is named with others in its place', async () => {
  // The one restriction of odd turns commercialOk off for the whole song, although builtin is
  // listed beside it.
  await playing('one', 'odd', 'Odd.sfz');
  await install('odd', { 'Odd.sfz': 'odd' });
  expect(await ask('audit')).toMatchObject({
    commercialOk: false,
    exportNotice: 'Not for commercial use: odd',
    packs: [{ id: 'builtin' }, { id: 'odd', tier: 3, terms: { summary: 'Name the author' } }],
    restricted: [{ pack: 'odd', tracks: [{ id: 'one', family: 'piano' }] }],
  });
  const [{ tracks }] = (await ask('audit')).restricted;
  // keys isn't installed here, so the alternatives also come from the catalogue and not just from
  // the disk. The limited pack isn't offered in its own place.
  const packs = tracks[0].alternatives.map(({ pack }: { pack: string }) => pack);
  expect(packs).toContain('builtin');
  expect(packs).toContain('keys');
  expect(packs).not.toContain('odd');
});

test('an agent can only ask, whatever it sends, and the user decides, also after a restart', async () => {
  // Goes the agent's way through the tool, where the whole reply comes back; hence ok and
  // error.code here instead of the flattened refused of ask.
  const agent = (op: string, args: object) =>
    music.call<LibraryReply>('project.tool', { name: 'tessik_library', args: { op, ...args }, actor: 'agent:1' });
  // Consent, force and places to fetch from aren't the agent's to give. They are sent along to
  // show that the stored request has none of them.
  const consent = { acceptedTerms: 'odd-00000000', allowUnverified: true, force: true };
  const stray = { path: home, url: 'https://catalogue.test/', location: home, localArchive: home };
  const asked = await ask('install', { pack: 'odd', note: 'For the song', ...consent, ...stray }, 'agent:1');
  expect(asked).toMatchObject({ result: 'requested', request: { request: { pack: 'odd' }, note: 'For the song' } });
  // toHaveProperty compares the whole value, where toMatchObject would let additional fields pass.
  expect(asked.request).toHaveProperty('request', { pack: 'odd' });
  expect(music.events).toContainEqual({ ev: 'library', event: { event: 'requestCreated', request: asked.request } });
  // The same again is no second request, and no way to a pack without its terms leads over a repair.
  await agent('install', { pack: 'odd', ...consent });
  expect(await agent('repair', { pack: 'odd' })).toMatchObject({ ok: false, error: { code: 'not_installed' } });
  // The song now misses keys, and installMissing turns that into the second request.
  await playing('one', 'keys', 'Piano.sfz');
  expect(await agent('installMissing', {})).toMatchObject({ ok: true });
  // Each verb gets both an id and a pack, so one call fits them all. Its name is the message of
  // the assertion and tells which one failed.
  for (const verb of ['confirmRequest', 'ingest', 'updateCatalog', 'forgetFingerprint', 'restoreFingerprint', 'remove'])
    expect(await ask(verb, { id: asked.request.id, pack: 'keys' }, 'agent:1'), verb).toMatchObject({
      refused: 'needs_user',
    });
  expect(await ask('jobs')).toEqual({ jobs: [] });

  // A second shelf over the same folder knows just what has been written to the disk. Two requests
  // and not three show that the repeated one for odd wasn't added.
  const restarted = new Shelf({ options: { libraryRoot: inLibrary() }, ports: { save: writeFile } } as never);
  expect((await restarted.read()).requests).toHaveLength(2);
  const open = await ask('requests');
  expect(open).toMatchObject({
    requests: [
      { request: { request: { pack: 'odd' } }, plans: [{ terms: { summary: { en: 'Name the author' } } }] },
      { request: { request: { pack: 'keys', instruments: ['Piano.sfz'] } } },
    ],
  });
  const [{ request, plans }, { request: second }] = open.requests;
  // A refused confirmation leaves the request open, which is why it can still be rejected
  // afterwards. Once rejected it is gone, and a late confirmation finds nothing.
  expect(await ask('confirmRequest', { id: request.id })).toMatchObject({ refused: 'consent_required' });
  expect(await ask('rejectRequest', { id: request.id })).toEqual({ rejected: true });
  expect(await ask('confirmRequest', { id: request.id })).toMatchObject({ refused: 'not_found' });
  // These are the terms of odd, taken from the first request. keys asks for no consent, so they
  // don't hold it up.
  const { jobs } = await ask('confirmRequest', { id: second.id, acceptedTerms: plans[0].terms.termsId });
  expect(jobs).toMatchObject([{ pack: 'keys' }]);
  const event = { event: 'requestResolved', id: second.id, approved: true, jobs: [jobs[0].id] };
  expect(music.events).toContainEqual({ ev: 'library', event });
  await reaches('done');
  expect(await ask('requests')).toEqual({ requests: [] });
  // What is installed already needs no request, so the agent has its answer at once.
  expect(await ask('install', { pack: 'keys' }, 'agent:1')).toMatchObject({ result: 'installed' });
});

test('a folder of the user’s own that is called like a pack stays as it is', async () => {
  await put(inLibrary('keys'), { 'Mine.sfz': '<region> sample=*sine' });
  // The install refuses at once and names the folder, rather than queuing a job that would write
  // into it. At the end not even a .pack.json has been added.
  const refusal = { refused: 'io', detail: { path: inLibrary('keys') } };
  expect(await ask('install', { pack: 'keys' })).toMatchObject(refusal);
  expect(await ask('list', { query: 'mine', level: 'instrument' })).toMatchObject({ total: 1 });
  expect(await readdir(inLibrary('keys'))).toEqual(['Mine.sfz']);
});
