/*
 * Tests the instrument library through its store against a fixture host: consent, jobs, missing
 * packs, dropped files, removal, migration, and the pure helpers for rows, errors and queries.
 * `ctl` plays the host's side, such as letting time pass, failing a job or limiting the free
 * space, and the tests then read what reached the store. One fixture and one store serve the whole
 * run, and the setup before each test doesn't reset them, so a test that depends on a clean field
 * has to clear it itself.
 */
import type { LibraryError, LibraryInstrument } from '@lumivane/core/music';
import { beforeEach, expect, it, vi } from 'vitest';
import { useAppStore } from '../../frame/app/index.ts';
import { landingOf, trackSourceOf } from './assign.ts';
import { FAVORITES, libraryListQuery, readBrowserPrefs, useInstrumentBrowser } from './browser.ts';
import { addressFault } from './catalog.ts';
import { findInDownloads, identifyDrops, resolveDrop } from './drops.ts';
import { libraryErrorText, libraryErrorView } from './errors.ts';
import { confirmAgentRequest, installMissing, installPack, removeConfirmed, steerJob } from './install.ts';
import { moveLibraryCursor } from './keys.ts';
import { refreshProjectLibrary, startInstrumentLibrary } from './library.ts';
import { groupMissing } from './MissingInstruments.tsx';
import { createLibraryFixture } from './preview/host.ts';
import { recheckChangedSource } from './recheck.ts';
import { flattenLibraryRows, visibleRange } from './rows.ts';

const { getState: get, setState: set } = useInstrumentBrowser;
const { port, host, ctl } = createLibraryFixture(true);

beforeEach(async () => {
  const music = { library: { port: () => port, ...host, downloadsDir: async () => '/downloads' } };
  useAppStore.setState({ platform: { music } as never });
  startInstrumentLibrary();
  // Packs and sounds come from separate requests, so both are awaited before a test reads them.
  await vi.waitFor(() => expect(get().ready && get().sounds.size > 0).toBe(true));
});

/** Answers the terms that show next. */
async function agree(isAgreed = true): Promise<void> {
  // An install asks for its plan before it shows terms, so the dialog comes some time after the
  // call. Without this wait the optional call below would silently answer nothing.
  await vi.waitFor(() => expect(get().consent).not.toBeNull());
  get().consent?.answer(isAgreed);
}

const stateOf = (pack: string) => get().packs[pack].status.state;
/**
 * Undefined while the pack has no job, which tells "not started" from every job state.
 */
const jobOf = (pack: string) => get().jobs[get().jobByPack[pack]]?.state;

it('installs only after the user agreed to the very terms that were shown', async () => {
  // Not awaited yet: the promise settles only after the dialog is answered, so awaiting it here
  // would hang.
  const refused = installPack({ pack: 'fixture.drums3' });
  await vi.waitFor(() => expect(get().consent?.terms.summary.zh).toContain('只能用于非商业作品'));
  await agree(false);
  expect(await refused).toBe(false);
  expect(ctl.jobs()).toEqual([]);
  const agreed = installPack({ pack: 'fixture.drums3' });
  await agree();
  expect(await agreed).toBe(true);
  await vi.waitFor(() => expect(jobOf('fixture.drums3')).toBe('downloading'));
  // One entry only: the refused attempt left no agreement with the host.
  expect(ctl.accepted()).toEqual(['terms-fixture.drums3-1']);
  ctl.advance(14_250 + 300);
  // A job's event doesn't carry the pack's new status. That comes with later requests, hence the
  // wait.
  await vi.waitFor(() => expect(stateOf('fixture.drums3')).toBe('installed'));

  const id = ctl.request('fixture.singer3', '副歌要和声');
  await vi.waitFor(() => expect(get().requests[0]?.plans).toHaveLength(1));
  const confirmed = confirmAgentRequest(id);
  await vi.waitFor(() => expect(get().consent?.pack).toBe('fixture.singer3'));
  // While the dialog is open nothing may have started.
  expect(jobOf('fixture.singer3')).toBeUndefined();
  await agree(false);
  await confirmed;
  // A refusal of the terms is not a rejection of the request, which stays for the user to decide
  // on later.
  expect(get().requests).toHaveLength(1);
});

it('downloads two at a time, pauses, goes on, and says why one can’t start', async () => {
  // Installed one after the other, so that the first two take both places and the third has to
  // wait.
  for (const pack of ['fixture.grand', 'fixture.big002', 'fixture.big004']) await installPack({ pack });
  expect(jobOf('fixture.big004')).toBe('queued');
  await steerJob('pause', get().jobByPack['fixture.grand']);
  // A paused job gives up its place, and the queued one moves up.
  expect([jobOf('fixture.grand'), jobOf('fixture.big004')]).toEqual(['paused', 'downloading']);
  ctl.fail('fixture.big002', 'network');
  expect(jobOf('fixture.big002')).toBe('failed');
  await steerJob('cancel', get().jobByPack['fixture.grand']);

  // Too little room for this pack, so the install ends in a note whose text says how much is
  // lacking.
  ctl.setFree(500e6);
  await installPack({ pack: 'fixture.grand' });
  expect(libraryErrorText(get().failNote!.error)).toContain('还差');
  ctl.setFree(null);
  // This pack can't be fetched by the library: its page is opened instead, and the pack is marked
  // as waiting for the file.
  await installPack({ pack: 'fixture.guitar' });
  expect(ctl.opened()).toEqual(['https://fixture-guitar.example.invalid/download']);

  expect(get().waiting.has('fixture.guitar')).toBe(true);
  // Finding the file leads to the terms as well, so this too must stay pending until they are
  // answered.
  const found = findInDownloads('fixture.guitar');
  await agree();
  await found;
  expect(get().waiting.has('fixture.guitar')).toBe(false);
  expect(jobOf('fixture.guitar')).toBe('downloading');
});

it('counts what was verified before again when a changed download is not taken after all', async () => {
  const asked = vi.spyOn(port, 'call');
  // Other commands pass through the same port; only those about fingerprints matter here.
  const commands = () => asked.mock.calls.map(([command]) => command).filter((command) => /Fingerprint/.test(command));
  const failing = recheckChangedSource({ pack: 'fixture.big007' });
  // The job must exist before it can be made to fail.
  await vi.waitFor(() => expect(jobOf('fixture.big007')).toBeDefined());
  ctl.fail('fixture.big007', 'source_changed');
  await failing;
  expect(commands()).toEqual(['forgetFingerprint', 'restoreFingerprint']);
  // Otherwise the calls of the first half would be counted again below.
  asked.mockClear();
  const refused = recheckChangedSource({ pack: 'fixture.singer3' });
  await agree(false);
  // Here no download begins at all, and the forgotten fingerprint must still come back.
  await refused;
  expect(commands()).toEqual(['forgetFingerprint', 'restoreFingerprint']);
  asked.mockRestore();
});

it('brings back all that a song lacks, and asks only for what has terms', async () => {
  const use = (track: string, pack: string, entry: string) => ({ track, trackName: track, pack, entry });
  // One pack that can simply be installed, one that nobody knows, and one with terms.
  ctl.project([use('1', 'fixture.big009', 'e0'), use('2', 'gone', 'x'), use('3', 'fixture.singer3', 'singer3')]);
  await refreshProjectLibrary();
  const groups = groupMissing(get().missing!);
  // The unknown pack comes last, though the song uses it on its second track.
  expect(groups.map(({ pack, unknown, plan }) => [pack, unknown, plan !== null])).toEqual([
    ['fixture.big009', false, true],
    ['fixture.singer3', false, true],
    ['gone', true, false],
  ]);
  expect(get().missingByTrack).toMatchObject({ 2: 'gone' });
  const installing = installMissing();
  // One answer is enough, as only the pack that was refused for want of consent is sent again.
  // `installMissing` waits for that answer, so it is awaited afterwards.
  await agree();
  await installing;
  expect([jobOf('fixture.big009'), jobOf('fixture.singer3')]).not.toContain(undefined);
});

/**
 * The sentences depend on the code and the details, so the message can stay empty.
 */
const refusal = (code: string, more: Partial<LibraryError> = {}): LibraryError => ({ code, message: '', ...more });
it.each([
  [refusal('network'), '网络中断', ['retry']],
  [refusal('disk', { detail: { shortBytes: 5e6 } }), '空间不够，还差 5 MB', ['location', 'clean']],
  [refusal('disk'), '空间不够', ['location', 'clean']],
  [refusal('io', { detail: { path: '/x' } }), '写不进去', ['reveal', 'location']],
  [refusal('source_gone', { homepage: 'https://a.b' }), '原地址已失效', ['homepage']],
  [refusal('source_changed'), '文件和上次核对的不一致', ['forget']],
  [refusal('integrity'), '文件损坏', ['retry']],
  [refusal('no_instrument_list'), '这个包没有逐件名单，只能整包装', ['wholePack']],
  [refusal('no_source', { pageUrl: 'https://a.b' }), '还没有可以下载它的地方', ['openPage']],
  [refusal('toString'), '没有做成：toString', ['retry']],
])('says what happened and offers what helps: %#', (error, text, actions) => {
  // One reclaimable byte is enough to offer cleaning, which is why the `disk` cases expect
  // `clean`.
  expect(libraryErrorView(error, { reclaimable: 1 })).toEqual({ text, actions });
});

it.each([
  ['', null],
  [' https://a.b/list.json ', null],
  ['http://a.b', 'https'],
  ['https:', 'https'],
  [`https://a.b/${'x'.repeat(2000)}`, 'long'],
])('takes only secure addresses for updates: %#', (address, fault) => {
  // Null means no fault: an empty address passes, and so do spaces around a good one.
  expect(addressFault(address)).toBe(fault);
});

it('asks again before it removes what other packs need', async () => {
  // Stands for the dialog the user has confirmed. With no dependents known, the first request goes
  // out without `force`.
  set({ removing: { pack: 'fixture.drums1', unmount: false, dependents: [] } });
  await removeConfirmed();
  // The host refused and named who needs the pack, so the question is back in the store with those
  // names.
  expect(get().removing?.dependents).toEqual(['fixture.drums2']);
  expect(stateOf('fixture.drums1')).toBe('installed');
  // Now the dependents are known, and confirming again sends `force`.
  await removeConfirmed();
  await vi.waitFor(() => expect(stateOf('fixture.drums1')).toBe('available'));
});

it('takes in what is dropped, and leaves what is doubtful to the user', async () => {
  // Emptied so that the indexes below match the order of the paths.
  set({ drops: [] });
  await identifyDrops(['/x/My kit', '/x/notlib', '/x/unverified.zip', '/x/incomplete', '/x/missing-file']);
  const kinds = () => get().drops.map(({ kind }) => kind);
  expect(kinds()).toEqual(['mounted', 'notlib', 'unverified', 'incomplete', 'failed']);
  expect(get().packs['mount.my-kit'].name).toBe('夹具 · My kit');
  // Resolving changes the entry in its place, so index 2 still finds it afterwards.
  await resolveDrop(get().drops[2].id, 'install');
  expect(kinds()[2]).toBe('recognized');
  await resolveDrop(get().drops[3].id, 'mount');
  expect(kinds()[3]).toBe('mounted');
});

it('lists packs with what a search finds in them, and draws only what is in view', () => {
  const entries = { one: ['a'], many: ['b', 'c', 'd'] };
  const waiting = new Set<string>();
  const rows = (expanded: string[], found: Record<string, string[]> | null) =>
    flattenLibraryRows({ order: ['one', 'many'], entries, expanded: new Set(expanded), found, waiting }).rows.map(
      ({ pack, entry }) => entry ?? pack,
    );
  // A pack with a single instrument stays one row even when it is expanded.
  expect(rows(['one', 'many'], null)).toEqual(['one', 'many', 'b', 'c', 'd']);
  // A search opens packs by itself: `many` is not expanded, yet its hit `c` shows, without `b` and
  // `d`.
  expect(rows([], { one: ['a'], many: ['c'] })).toEqual(['one', 'many', 'c']);
  const flat = flattenLibraryRows({
    order: ['many'],
    entries: { many: Array.from({ length: 3000 }, (_, i) => String(i)) },
    expanded: new Set(['many']),
    found: null,
    waiting,
  });
  // The view is 600 pixels high and far down in a list of over 3000 rows.
  const [from, to] = visibleRange(flat, 30_000, 30_600);
  expect(flat.tops[from]).toBeLessThan(30_000);
  expect(flat.tops[to]).toBeGreaterThan(30_600);
  // The range reaches past both edges of the view, yet must stay a small part of the list.
  expect(to - from).toBeLessThan(40);
});

it.each([-1, 1])('begins with the first row, whichever arrow is pressed (%i)', (step) => {
  // Without a cursor there is nothing to step from, so -1 must not end before the list or at its
  // end.
  set({ cursor: null });
  moveLibraryCursor(step);
  expect(get().cursor).toEqual({ pack: get().order[0] });
});

/**
 * The cast lets a case give only the fields that matter to it.
 */
const sound = (fields: Partial<LibraryInstrument>) =>
  ({ pack: 'p', entry: 'e', name: 'N', type: 'sfz', gmProgram: null, path: 'a/e.sfz', ...fields }) as LibraryInstrument;

it.each([
  [sound({}), null, { engine: 'sfz', asset: { packId: 'p', path: 'a/e.sfz' } }],
  [sound({ type: 'drums', path: '.' }), '/my/kit', { engine: 'one_shot', asset: { path: '/my/kit' } }],
  [sound({ type: 'drums', path: 'kit' }), '/my/kit', { engine: 'one_shot', asset: { path: '/my/kit/kit' } }],
  [
    sound({ path: 'e.sf2', type: 'sf2', gmProgram: 4 }),
    '/my/e.sf2',
    { engine: 'sf2', preset: 'N', program: 4, asset: { path: '/my/e.sf2' } },
  ],
  [
    sound({ type: 'sf2', gmProgram: 4, bank: 0, path: undefined }),
    null,
    { engine: 'synth', preset: 'N', program: 4, bank: 0 },
  ],
  [sound({ path: undefined }), null, undefined],
])('lets a track play it: %#', (instrument, folder, setting) => {
  // An `sf2` sound without a file falls back to the synth by its program. An `sfz` sound without
  // one can't be played, so there is no setting.
  expect(trackSourceOf(instrument, instrument.path, folder)?.instrument).toEqual(setting);
});

it('offers a new track for everything', () => {
  expect(landingOf(sound({}), { kind: 'new' })).toEqual({ kind: 'new' });
});

it('asks for what the filters say, and reads only valid ones from the storage', () => {
  // Each stored value is checked on its own: the odd tab and sort fall back to their defaults and
  // tier 4 is dropped, while the valid ones survive.
  const saved = readBrowserPrefs({ tab: 'x', family: 'piano', sort: 'odd', status: 'update', tiers: [4, 3] });
  expect(saved).toMatchObject({ tab: 'inst', family: 'piano', sort: 'relevance', status: 'update', tiers: [3] });
  const filter = { ...saved, query: ' a ', status: 'available', sort: 'name', languages: ['ja'] } as const;
  // The query is trimmed, the status `available` becomes `installed: false`, and the favorites
  // become a flag instead of a family.
  expect(libraryListQuery('mine', filter, FAVORITES)).toEqual({
    ...{ level: 'pack', limit: 1000, installed: false, query: 'a', favoritesOnly: true, sort: 'name' },
    ...{ tiers: [3], languages: ['ja'] },
  });
});

it('moves a pack to another place, unless that is called off', async () => {
  const added = await port.call('addLocation', { path: '/second' });
  const to = added.ok ? added.result.id : '';
  const pack = 'fixture.orchestra';
  // Left pending: a move ends only once the fixture's time has passed, so the same request on the
  // next line meets a conflict.
  const moved = port.call('migrate', { pack, to });
  expect(await port.call('migrate', { pack, to })).toMatchObject({ ok: false, error: { code: 'conflict' } });
  const other = port.call('migrate', { pack: 'fixture.singer', to });
  // Calling off settles the pending move with an error of its own, `cancelled`, and doesn't touch
  // the other one.
  await port.call('cancelMigration', { pack: 'fixture.singer' });
  ctl.advance(14_000);
  expect(await moved).toMatchObject({ ok: true, result: { pack, to } });
  expect(await other).toMatchObject({ ok: false, error: { code: 'cancelled' } });
  const usage = await port.call('usage');
  const there = usage.ok && usage.result.locations.find(({ id }) => id === to)?.packs.map(({ id }) => id);
  // Only the finished move shows at the new place; the cancelled pack left nothing there.
  expect(there).toEqual([pack]);
});
