/*
 * Tests the driver with its real settings, secrets, state files and runs, against a library in a
 * temporary folder and a cloud drive that is a map in memory. `setUp` builds all this anew for
 * each test and hands out the spies, so a test changes files, the map or a spy, starts a run, and
 * then reads `status()`, the state on disk or the call counts. Timers and the date are faked while
 * file access stays real, so `pass` both moves the clock and waits for the run that this sets off.
 * Runs over the whole library are counted by their calls of `walk`.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import type { SyncRun } from '@lumivane/core/channels';
import { type CloudRemote, StatusError } from '@lumivane/core/sync';
import { expect, it, onTestFinished, vi } from 'vitest';
import type { CloudAccess } from './cloud-access.ts';
import { createDriver } from './driver.ts';
import { keptUnder } from './kept-states.ts';
import { createSecrets } from './secrets.ts';
import { createSettings } from './settings.ts';
import { stateFile } from './state-file.ts';

/** A driver over a library of two files, signed in to a cloud drive that keeps what it is given. */
async function setUp({ auto = false } = {}) {
  // `setImmediate` stays real, so `idle` can give file access its turn while the faked clock
  // stands still.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'], now: Date.now() });
  const dataFolder = mkdtempSync(join(tmpdir(), 'sync-'));
  const library = { root: join(dataFolder, 'library') };
  mkdirSync(library.root);
  for (const name of ['a.md', 'b.md']) writeFileSync(join(library.root, name), name);
  let config: Record<string, unknown> = {
    sync: { provider: 'dropbox', auto, clouds: { dropbox: { clientId: 'id', account: { id: 'me' } } } },
  };
  const settings = createSettings(
    () => config,
    (next) => {
      config = next;
    },
  );
  const decrypt = vi.fn(async (): Promise<string | null> => 'secret');
  const secrets = createSecrets(dataFolder, { encrypt: async (text) => Buffer.from(text), decrypt });
  await secrets.saveToken('dropbox', 'token');

  // Four bytes is the length of `a.md` and `b.md`, which hold their own names, and of what `get`
  // returns. All entries share this stat, so a test that needs a changed file has to give another
  // etag.
  const stat = { size: 4, mtime: 0, etag: 'tag' };
  const stored = new Map([['.sync/rules-1', stat]]);
  // One transfer at a time lets a test stop or refuse at a known file: `a.md` goes up before
  // `b.md`. `putWith` and `walkIn` are left out, and the tests that need them add them.
  const drive = {
    concurrency: 1,
    walk: vi.fn(async () => new Map(stored)),
    get: async () => Buffer.from('sent'),
    put: vi.fn(async (path: string) => stored.set(path, stat).get(path)),
    remove: async (path: string) => void stored.delete(path),
    waitChange: vi.fn(() => new Promise<boolean>(() => {})),
  };
  const remote = vi.fn(async () => drive as unknown as CloudRemote);
  const clouds = { name: () => 'Drive', hasBuiltinClient: () => false, isConnecting: () => false, forget() {}, remote };
  const [tellWindows, stopTransfers] = [vi.fn(), vi.fn()];
  // No `run` is given, so `runAndRecord` does its real work on this thread.
  const driver = createDriver({
    ...{ settings, secrets, dataFolder, tellWindows },
    clouds: clouds as unknown as CloudAccess,
    request: () => Promise.reject(new Error('No network')),
    changed() {},
    // Read anew on each call, so a test switches libraries by assigning `library.root`.
    root: () => library.root,
    missingRoot: () => undefined,
    stopTransfers,
  });
  const states = () => JSON.parse(readFileSync(join(dataFolder, 'sync-state.json'), 'utf8'));
  // The paths in the state files under `sync-state`, each of which keeps its `files` as pairs that
  // start with the path.
  const recorded = () =>
    readdirSync(join(dataFolder, 'sync-state'), { recursive: true, withFileTypes: true })
      .filter((entry) => entry.isFile())
      .flatMap(({ parentPath, name }) => JSON.parse(readFileSync(join(parentPath, name), 'utf8')).files)
      .map(([path]) => path);
  async function idle(): Promise<void> {
    // Polls, because a run that a timer has started hands its promise to nobody.
    while (driver.syncing()) await new Promise(setImmediate);
  }
  /** Lets time pass, and waits for the run that this starts. */
  async function pass(milliseconds: number): Promise<void> {
    await vi.advanceTimersByTimeAsync(milliseconds);
    await idle();
  }
  // A run that outlives its test writes into a folder that is being removed.
  onTestFinished(async () => {
    driver.cancel();
    await idle();
    vi.useRealTimers();
  });
  return {
    ...{ driver, drive, stored, remote, decrypt, dataFolder, library, tellWindows, stopTransfers },
    ...{ states, recorded, pass },
  };
}

it('asks the keychain only for a run, and flags only a password that can never be read', async () => {
  const { driver, decrypt } = await setUp();
  await driver.configure({ provider: 'webdav', url: ' http://dav ', user: 'me', folder: '//' });
  // A webdav address without a password doesn't count as set up, so this rejects before it reaches
  // the keychain.
  await expect(driver.syncNow()).rejects.toThrow('还没有设置网盘');
  await driver.configure({ password: 'secret' });
  expect(await driver.status()).toMatchObject({ url: 'http://dav', folder: 'lumivane', hasPassword: true });
  expect(decrypt).not.toHaveBeenCalled();

  // First the keychain fails, which says nothing about the password; then it answers null, which
  // ends in a 401. Only the second sets `authFailed`, and a new password clears it.
  decrypt.mockRejectedValueOnce(new Error('Locked')).mockResolvedValueOnce(null);
  await expect(driver.syncNow()).rejects.toThrow('Locked');
  expect(await driver.status()).toMatchObject({ hasPassword: true, authFailed: false, last: { error: 'Locked' } });
  await expect(driver.syncNow()).rejects.toMatchObject({ status: 401 });
  expect((await driver.status()).authFailed).toBe(true);
  await driver.configure({ password: 'again' });
  expect((await driver.status()).authFailed).toBe(false);
});

it('leaves a file that is still being written, such as a long recording, to the next run', async () => {
  const { driver, drive, library } = await setUp();
  const take = join(library.root, 'take.wav');
  // Large enough to be sent with `putWith`, while the two small files still go through `put`.
  writeFileSync(take, Buffer.alloc(5_000_000));
  const putWith = vi.fn(async () => {
    // The call under way is already counted, so the first sets the file's time to second 1, the
    // next to second 2, and the file differs each time the run looks again.
    const later = putWith.mock.calls.length;
    utimesSync(take, later, later);
    throw new StatusError('take.wav', 412);
  });
  Object.assign(drive, { putWith });
  await driver.syncNow();
  expect(putWith).toHaveBeenCalled();
  expect((await driver.status()).last).toMatchObject({ ok: true, uploaded: 2 });
});

it('answers any number of requests during a run with one more run', async () => {
  const { driver, drive, pass } = await setUp();
  // The first call runs; the other two return at once and only note that one more run is wanted.
  await Promise.all([driver.syncNow(), driver.syncNow(), driver.syncNow()]);
  // The queued run is due after one second, and the minute that follows shows that there is no
  // third.
  for (const time of [1000, 60_000]) await pass(time);
  expect(drive.walk).toHaveBeenCalledTimes(2);
});

it('runs after a quiet period, in spite of steady writing, and when the drive reports a change', async () => {
  const { driver, drive, pass } = await setUp({ auto: true });
  const change = Promise.withResolvers<boolean>();
  drive.waitChange.mockReturnValueOnce(change.promise);
  const runs = () => drive.walk.mock.calls.length;
  driver.syncSoon();
  // The quiet period for a cloud drive is 5000 ms, so one millisecond short of it nothing has run.
  await pass(4999);
  expect(runs()).toBe(0);
  await pass(1);
  // An edit each second never leaves five quiet seconds, so the longest wait of 15 seconds
  // decides: runs come after 15, 30, 45 and 60 seconds, which makes five with the one before.
  for (let second = 0; second < 60; second++) {
    driver.syncSoon();
    await pass(1000);
  }
  expect(runs()).toBe(5);
  change.resolve(true);
  await pass(0);
  expect([runs(), drive.waitChange.mock.calls.length]).toEqual([6, 2]);
});

it('looks only where something was edited, and everywhere every five minutes, on demand and when in doubt', async () => {
  const { driver, drive, library, pass } = await setUp({ auto: true });
  for (const set of ['A', 'B']) {
    mkdirSync(join(library.root, set));
    writeFileSync(join(library.root, set, '.set.json'), '{}');
  }
  // Calls the implementation of `walk` and not the spy, so that listing some folders doesn't count
  // as a whole listing.
  const walkIn = vi.fn(async (folders: readonly string[]) => {
    const all = await drive.walk.getMockImplementation()!();
    return new Map([...all].filter(([path]) => folders.includes(path.split('/')[0]!)));
  });
  Object.assign(drive, { walkIn });
  const runs = () => [drive.walk.mock.calls.length, walkIn.mock.calls.length];
  const edit = async (...paths: string[]) => {
    for (const path of paths) writeFileSync(join(library.root, path), String(Math.random()));
    driver.syncSoon(paths);
    await pass(5000);
  };
  await edit('A/new.md');
  // No whole run has succeeded yet, so even an edit in a single folder leads to a look everywhere.
  expect(runs()).toEqual([1, 0]);
  await edit('A/new.md');
  expect([runs(), walkIn.mock.calls[0]![0]]).toEqual([
    [1, 1],
    ['A', '.conflicts', '.sync'],
  ]);
  expect(drive.put.mock.calls.at(-1)![0]).toBe('A/new.md');
  // A file that is gone may have been deleted, or have moved.
  rmSync(join(library.root, 'A/new.md'));
  await edit('A/other.md');
  // The run in `A` finds a known file gone. It could lie in another folder now, so the whole drive
  // is listed as well and both counts rise by one.
  expect(runs()).toEqual([2, 2]);
  await edit('a.md');
  // A file at the top has no folder to name, so `noteEdits` records the empty name, which stands
  // for everywhere.
  expect(runs()).toEqual([3, 2]);
  await edit('B/new.md');
  // The edit before this ran in `B` only, giving 3 and 3, and did not renew the time of the last
  // whole run. After 300 seconds more, the next edit looks everywhere, giving 4 and 3.
  await pass(300_000);
  await edit('B/new.md');
  expect(runs()).toEqual([4, 3]);
  await driver.syncNow();
  expect(runs()).toEqual([5, 3]);
});

it('tells of a run whose outcome the disk does not take, in place of an earlier success', async () => {
  const { driver, dataFolder } = await setUp();
  await driver.syncNow();
  const file = join(dataFolder, 'sync-state.json');
  rmSync(file);
  // A folder in place of the state file makes access to it fail with EISDIR, so the outcome can't
  // be stored there and `status()` has to know it from memory.
  mkdirSync(file);
  await expect(driver.syncNow()).rejects.toThrow('EISDIR');
  expect(await driver.status()).toMatchObject({ last: { ok: false, error: expect.stringContaining('EISDIR') } });
  rmSync(file, { recursive: true });
  await driver.syncNow();
  expect(await driver.status()).toMatchObject({ last: { ok: true } });
});

// Each row gives the refusal, the outcome expected in `last`, and the uploads counted after
// fifteen minutes: `a.md`, the refused `b.md` and, for 429 and 503, `b.md` again. A 401 gets no
// retry, since waiting doesn't renew a sign-in.
it.each([
  [429, { uploaded: 1, error: expect.stringContaining('已同步 1 个文件') }, 3],
  [503, { uploaded: 0, error: 'Refused' }, 3],
  [401, { uploaded: 0, error: 'Refused' }, 2],
])('keeps what was done before a %d, and tries again where that can help', async (status, last, uploads) => {
  const { driver, drive, recorded, pass } = await setUp();
  // The first upload takes the usual way, so that the refusal queued below meets the second.
  drive.put.mockImplementationOnce(drive.put.getMockImplementation()!);
  drive.put.mockRejectedValueOnce(new StatusError('Refused', status));
  await driver.syncNow().catch(() => {});
  const expired = status === 401;
  expect(await driver.status()).toMatchObject({ last: { ok: false, ...last }, clouds: { dropbox: { expired } } });
  // Holds also where `last` reports no uploads: what was done is recorded, so `a.md` isn't sent
  // again.
  expect(recorded()).toEqual(['a.md']);
  await pass(900_000);
  expect(drive.put).toHaveBeenCalledTimes(uploads);
});

it('starts afresh in another folder, and tells the windows of new sets', async () => {
  const { driver, stored, tellWindows } = await setUp();
  await driver.syncNow();
  // The folder is part of the state key, so the next run remembers nothing of the first. Otherwise
  // the files missing from the emptied drive would look like deletions.
  await driver.configure({ folder: '/other/' });
  stored.clear();
  stored.set('Set/.set.json', { size: 4, mtime: 0, etag: 'tag' });
  await driver.syncNow();
  expect((await driver.status()).last).toMatchObject({ ok: true, uploaded: 2, deleted: 0 });
  expect(tellWindows.mock.calls).toEqual([[['Set/.set.json', 'Set']]]);
});

it('shows no other library to a remote that was made before the switch', async () => {
  const { driver, drive, remote, library, states, pass } = await setUp();
  // The switch comes while the remote is being made, after the run has fixed its root and key.
  remote.mockImplementationOnce(async () => {
    library.root = mkdtempSync(join(tmpdir(), 'sync-'));
    return drive as unknown as CloudRemote;
  });
  await driver.syncNow();
  // The keys no longer match, so the run gets null for a remote, ends without an error and queues
  // another. That one starts a second later and syncs the new library under its own key.
  expect(drive.walk).not.toHaveBeenCalled();
  await pass(1000);
  expect(Object.keys(states())).toEqual([`${library.root}|dropbox|me|lumivane`]);
});

it('stops for a disconnect that comes during a run, and does not undo it', async () => {
  const { driver, drive, library, states } = await setUp();
  await driver.syncNow();
  // The listing still succeeds after the disconnect, so the run itself has to notice it before
  // `private.md` is uploaded.
  drive.walk.mockImplementationOnce(() => driver.disconnect().then(drive.walk));
  writeFileSync(join(library.root, 'private.md'), 'not for the drive');
  await expect(driver.syncNow()).rejects.toThrow('已断开连接');
  // Both uploads are from the first run. The state stays empty because the stopped run must not
  // write back what `disconnect` has forgotten.
  expect([states(), drive.put.mock.calls.length]).toEqual([{}, 2]);
  expect((await driver.status()).clouds.dropbox.connected).toBe(false);
});

it('goes on after a stop from where it was', async () => {
  const { driver, drive, stopTransfers, pass } = await setUp();
  const put = drive.put.getMockImplementation()!;
  // The stop comes during the first upload, which still completes and is recorded.
  drive.put.mockImplementationOnce((path) => {
    driver.cancel();
    return put(path);
  });
  await expect(driver.syncNow()).rejects.toThrow('同步停下了');
  await pass(60_000);
  expect([drive.put.mock.calls.length, stopTransfers.mock.calls.length]).toEqual([1, 1]);
  await driver.syncNow();
  // Only `b.md` is left to do; `a.md` counts as synced and not as a clash with its copy on the
  // drive.
  expect((await driver.status()).last).toMatchObject({ ok: true, uploaded: 1, downloaded: 0, conflicts: [] });
});

it('takes another folder for the drive’s library only by what this device or the drive knows of it', async () => {
  const { driver, drive, library } = await setUp();
  await driver.syncNow();
  const left = JSON.parse(readFileSync(join(library.root, '.sync/last-run.json'), 'utf8'));
  const { remote: there, ...record } = left.state.files['a.md'];
  function folder(...said: object[]): string {
    const root = mkdtempSync(join(tmpdir(), 'sync-'));
    mkdirSync(join(root, '.sync'));
    for (const one of said) writeFileSync(join(root, '.sync/last-run.json'), JSON.stringify(one));
    return root;
  }
  // A record of a run that this device doesn't remember, so only the drive can confirm it.
  const saying = (files: object) => folder({ time: 5, folder: '', state: { files } });
  const asked = drive.walk.mock.calls.length;
  expect(await driver.knows(folder(left))).toBe(true);
  // The time in the copied record is one that this device remembers, which settles it without a
  // listing.
  expect(drive.walk).toHaveBeenCalledTimes(asked);

  const stranger = { ...record, remote: { ...there, etag: 'another' } };
  // One match is not enough: in the fourth case `a.md` fits but `c.md` isn't on the drive. A
  // missing or empty record proves nothing either.
  const cases: [string, boolean][] = [
    [folder(), false],
    [saying({}), false],
    [saying({ 'a.md': stranger, 'b.md': stranger }), false],
    [saying({ 'a.md': left.state.files['a.md'], 'c.md': stranger }), false],
    [saying(left.state.files), true],
  ];
  for (const [root, isKnown] of cases) expect(await driver.knows(root)).toBe(isKnown);
  drive.walk.mockRejectedValueOnce(new Error('No network'));
  expect(await driver.knows(saying(left.state.files))).toBe(false);
  // With another drive folder the key differs, so what this device remembers no longer counts, and
  // the drive lists nothing.
  await driver.configure({ folder: 'other' });
  drive.walk.mockResolvedValueOnce(new Map());
  expect(await driver.knows(library.root)).toBe(false);
});

it('syncs by itself again once the library is back that another one has replaced', async () => {
  const { driver, library } = await setUp({ auto: true });
  const own = library.root;
  const [stranger, another] = ['a', 'b'].map((name) => mkdtempSync(join(tmpdir(), name))) as [string, string];
  async function open(root: string, isLeftOut: boolean): Promise<boolean> {
    // Must come before the switch, because it notes the key of the library still open as the one
    // to resume in.
    if (isLeftOut) driver.leaveOut(root);
    library.root = root;
    driver.libraryChosen(root);
    return (await driver.status()).auto;
  }
  // The second stranger finds automatic runs already off and keeps the noted key, so `own` still
  // brings them back.
  expect([await open(stranger, true), await open(another, true), await open(own, false)]).toEqual([false, false, true]);
  await open(stranger, true);
  // Leaving out the very library that was noted drops the note.
  expect(await open(own, true)).toBe(false);

  await driver.configure({ auto: true });
  await open(stranger, true);
  // The noted key contains the drive folder, so after this change it no longer fits `own`.
  await driver.configure({ folder: 'strange' });
  expect(await open(own, false)).toBe(false);
});

it('takes over what an earlier version remembers of all libraries, and leaves it nothing to take wrongly', async () => {
  const { driver, library, states, stored } = await setUp();
  await driver.syncNow();
  const dataFolder = dirname(library.root);
  const file = join(dataFolder, 'sync-state.json');
  const [[key, { last }]] = Object.entries<{ last: SyncRun }>(states()) as [[string, { last: SyncRun }]];
  const whole = await keptUnder(stateFile(file), key, () => last).read();
  rmSync(join(dataFolder, 'sync-state'), { recursive: true });
  // All state now lies in this one file, under the real key and under one for a library that isn't
  // open.
  writeFileSync(file, JSON.stringify({ [key]: { ...whole, last }, other: { ...whole, last } }));

  // Only with the state taken over can the run tell a deletion from a file that was never here,
  // and so remove `a.md` from the drive.
  rmSync(join(library.root, 'a.md'));
  await driver.syncNow();
  expect([[...stored.keys()], (await driver.status()).last]).toMatchObject([['.sync/rules-1', 'b.md'], { deleted: 1 }]);
  for (const state of Object.values(states()))
    expect(Object.keys(state as object)).toEqual(['files', 'divided', 'last']);
  // The library that did not sync must keep its files through the change of layout too.
  expect(await keptUnder(stateFile(file), 'other', () => last).read()).toMatchObject({ files: whole.files });
});
