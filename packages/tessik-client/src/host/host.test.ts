/*
 * Tests the engine host through port pairs, with a made-up engine and fake timers. `start` builds
 * the host and records what the engine was asked and what the host reported; `connect` adds a
 * client that posts messages and collects what comes back. The engine answers in a microtask
 * unless the method is in `held`, and then the test replies itself through `asked`. Time moves
 * only when a test advances it, so messages and timers have to be let through before the outcome
 * is read.
 */
import type { EngineEvent, Reply } from '@lumivane/core/music';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createPortPair, type PortMessage } from '../wire/index.ts';
import { createEngineHost, normaliseHostPath } from './index.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/**
 * Moves the clock by nothing, but lets waiting promises and timers that are already due run.
 */
const settle = () => vi.advanceTimersByTimeAsync(0);

/** A host with an engine that opens one project for each path, and answers everything else as the test says. */
function start({ idleExitMs = 60_000 } = {}) {
  const asked: { method: string; params: Record<string, unknown>; reply(answer: Reply): void }[] = [];
  const told = { cancelled: [] as number[], stopping: [] as string[], exited: 0, engineStops: 0 };
  const held = new Set<string>();
  let emit!: (event: EngineEvent, bin?: Uint8Array) => void;
  const host = createEngineHost({
    makeEngine: (given) => {
      emit = given;
      return {
        info: { version: '1' },
        clockMs: () => 42,
        request(method, params, reply) {
          // `push` returns the new length, so handles count from 1 in the order of asking: the
          // third request has handle 3.
          const handle = asked.push({ method, params: params as Record<string, unknown>, reply });
          const { path } = params as { path?: string };
          const isOpening = method === 'project.open' || method === 'project.create';
          const result = isOpening ? { project: `of ${path}`, path, canUndo: false, canRedo: false } : {};
          // `held` is looked at when the request arrives. Taking a method out later doesn't answer
          // the requests that already wait; they need their own `reply`.
          if (!held.has(method)) queueMicrotask(() => reply({ ok: true, result }));
          return handle;
        },
        cancel: (handle) => told.cancelled.push(handle),
        shutdown(done) {
          told.engineStops++;
          done();
        },
      };
    },
    options: { nativePath: '', libraryRoot: '', idleExitMs, lang: 'en' },
    gen: 3,
    openingOf: (path) => ({ cacheDir: `cache of ${path}`, assetRoots: ['/songs'] }),
    log: () => {},
    onStopping: (reason) => told.stopping.push(reason),
    onExit: () => told.exited++,
  });

  function connect({ hello = true, trusted = false } = {}) {
    const [port, other] = createPortPair();
    const heard: PortMessage[] = [];
    let closed = false;
    let last = 0;
    port.onMessage((message) => heard.push(message));
    port.onClose(() => {
      closed = true;
    });
    const attached = host.addPort(other, 'given', trusted);
    if (hello) port.post({ t: 'hello', protocol: 1, role: 'renderer', clientId: 'page' });
    return {
      port,
      attached,
      heard,
      isClosed: () => closed,
      events: () => heard.filter((message) => message.t === 'ev'),
      // Gives back the request's id without waiting, for requests that are meant to stay open.
      post: (method: string, params: object = {}) => {
        port.post({ t: 'req', id: ++last, method, params });
        return last;
      },
      // Gives the result, or the error's code, or `undefined` if no answer has come after
      // settling, as with a held method.
      async ask(method: string, params: object = {}) {
        port.post({ t: 'req', id: ++last, method, params });
        await settle();
        const answer = heard.find((message) => message.t === 'res' && message.id === last);
        if (answer?.t !== 'res') return undefined;
        return answer.ok ? answer.result : answer.error.code;
      },
    };
  }
  // Wrapped, so that `emit` is looked up at the time of the call: it has no value until the host
  // has made its engine.
  return { host, asked, told, held, connect, emit: (event: EngineEvent, bin?: Uint8Array) => emit(event, bin) };
}

const song = { path: '/songs/a.tessik.json' };
/**
 * The made-up engine names a project after its path, so tests know the name without reading the
 * answer.
 */
const project = `of ${song.path}`;
const methods = (asked: { method: string }[]) => asked.map(({ method }) => method);

it('shakes hands, and serves nobody before', async () => {
  const { connect } = start();
  const client = connect({ hello: false });
  expect(await client.ask('host.ping')).toBe('protocol.mismatch');
  client.port.post({ t: 'hello', protocol: 2, role: 'renderer', clientId: '' });
  await settle();
  expect(client.heard.at(-1)).toMatchObject({ t: 'reject', error: { message: '协议版本对不上：客户端 2，引擎 1' } });
  // The rejection arrives while the port is still open, and the port is closed within the next 50
  // ms. A client thus has time to read the reason.
  expect(client.isClosed()).toBe(false);
  await vi.advanceTimersByTimeAsync(50);
  expect(client.isClosed()).toBe(true);

  const other = connect();
  await settle();
  expect(other.heard).toMatchObject([{ t: 'welcome', protocol: 1, gen: 3, engine: { version: '1', clockMs: 42 } }]);
  expect(await other.ask('host.ping')).toEqual({ clockMs: 42 });
});

// The last column is an error code if the host refuses, otherwise the path that the engine gets.
// `/songs2/a.wav` is refused although it begins with the text `/songs`, since a root matches whole
// names only. For `project.create` the page's own `cacheDir` and `assetRoots` must be replaced by
// those of `openingOf`.
it.each([
  ['project.open', { path: 'a.tessik.json' }, 'path.refused'],
  ['project.open', { path: '/etc/passwd' }, 'path.refused'],
  ['project.create', { path: '/songs/../x/./b.TESSIK.json', cacheDir: '/etc', assetRoots: ['/'] }, '/x/b.TESSIK.json'],
  ['project.saveCopy', { project, path: '/songs/a.mid' }, 'path.refused'],
  ['export.mix', { project, path: '/songs/exports/a.wav' }, '/songs/exports/a.wav'],
  ['export.mix', { project, path: '/songs/../a.wav' }, 'path.refused'],
  ['export.mix', { project, path: '/songs2/a.wav' }, 'path.refused'],
  ['export.mix', { project: 'of /x', path: '/x/a.wav' }, 'project.not_open'],
  ['transport.play', { project: 'of /x' }, 'project.not_open'],
])('lets a page ask %s with %j: %s', async (method, params, outcome) => {
  const { connect, asked } = start();
  const page = connect();
  await page.ask('project.open', song);
  const answer = await page.ask(method, params);
  const { path, cacheDir, assetRoots } = asked.at(-1)!.params;
  // One recorded request means that only the song's opening has reached the engine, so the answer
  // itself must be the error.
  if (asked.length === 1) expect(answer).toBe(outcome);
  else expect(path).toBe(outcome);
  if (method === 'project.create') expect([cacheDir, assetRoots]).toEqual([`cache of ${path}`, ['/songs']]);
});

// On Windows the first path gets `/` for each `\`, its root becomes `c:/`, `.` is skipped and `..`
// takes `a` away, which leaves `c:/Music/b.wav`. Elsewhere it has no root and gives an empty text.
// Surplus `..` stop at the root: `/x/../../y` is `/y`.
it.each([
  ['C:\\Music\\.\\a\\..\\b.wav', 'c:/Music/b.wav', ''],
  ['/x/../../y', '/y', '/y'],
  ['/a\\b/c', '/a/b/c', '/a\\b/c'],
  ['\\\\server\\share\\a', '//server/share/a', ''],
  ['a/b', '', ''],
  [7, '', ''],
])('reads the path %j as %j on Windows, and as %j elsewhere', (path, windows, elsewhere) => {
  expect(normaliseHostPath(path, true)).toBe(windows);
  expect(normaliseHostPath(path, false)).toBe(elsewhere);
});

it('sends each port what it holds or has asked for', async () => {
  const { connect, emit } = start();
  const [one, other, stranger] = [connect(), connect(), connect()];
  for (const client of [one, other]) await client.ask('project.open', song);
  await one.ask('host.subscribe', { project, topics: ['meters'] });
  await stranger.ask('library.subscribe');
  const layout = { layout: 1, strips: ['a'], kinds: ['vu' as const] };
  const frame = { ev: 'meters' as const, project, tMs: 1 };
  emit({ ...frame, ...layout }, new Uint8Array([1]));
  // Names the strips again, but `one` already has layout 1 and gets this frame without them.
  emit({ ...frame, ...layout }, new Uint8Array([2]));
  emit({ ev: 'lint', project, track: 'a', version: 1, issues: [] });
  emit({ ev: 'library', event: { event: 'catalogUpdated' } });
  await other.ask('host.subscribe', { project, topics: ['meters'] });
  // Names no strips. `other` has only just subscribed, so the host adds them from what it
  // remembers, while `one` gets the bare frame.
  emit({ ...frame, layout: 1 }, new Uint8Array([3]));
  // A mixer that opens later on the same port needs the strips too.
  await one.ask('host.subscribe', { project, topics: ['meters'] });
  emit({ ...frame, layout: 1 }, new Uint8Array([4]));
  await settle();
  expect(one.events()).toEqual([
    { t: 'ev', ...frame, ...layout, bin: new Uint8Array([1]) },
    { t: 'ev', ...frame, layout: 1, bin: new Uint8Array([2]) },
    expect.objectContaining({ ev: 'lint' }),
    { t: 'ev', ...frame, layout: 1, bin: new Uint8Array([3]) },
    { t: 'ev', ...frame, ...layout, bin: new Uint8Array([4]) },
  ]);
  expect(other.events()).toEqual([
    expect.objectContaining({ ev: 'lint' }),
    { t: 'ev', ...frame, ...layout, bin: new Uint8Array([3]) },
    { t: 'ev', ...frame, layout: 1, bin: new Uint8Array([4]) },
  ]);
  // It holds no project, so neither the meters nor the lint reach it, only the feed it has
  // subscribed to.
  expect(stranger.events()).toEqual([{ t: 'ev', ev: 'library', event: { event: 'catalogUpdated' } }]);
});

it('tells only the asker of a request’s progress, and cancels what a lost port still waits for', async () => {
  const { connect, emit, held, told } = start();
  held.add('export.mix');
  const [one, other] = [connect({ trusted: true }), connect()];
  for (const client of [one, other]) await client.ask('project.open', song);
  // The path lies outside `/songs`, which an ordinary page would be refused; this port was added
  // as trusted.
  const id = one.post('export.mix', { project, path: '/elsewhere/a.wav' });
  await settle();
  // Two openings came first, so the export has handle 3 in the engine, while for `one` it is
  // request 2. The event must arrive under the port's own id.
  emit({ ev: 'progress', id: 3, fraction: 0.5 });
  await settle();
  expect([one.events(), other.events()]).toEqual([[{ t: 'ev', ev: 'progress', id, fraction: 0.5 }], []]);
  // This port has no request 99, so nothing is passed on to the engine.
  one.port.post({ t: 'cancel', id: 99 });
  one.port.post({ t: 'cancel', id });
  await settle();
  expect(told.cancelled).toEqual([3]);
  // Cancelling has not settled the export, which still waits for its reply. Losing the port
  // therefore cancels handle 3 once more.
  one.port.close();
  await settle();
  expect(told.cancelled).toEqual([3, 3]);
});

it('keeps a project open and silent for a while after its last port has gone, then saves and closes it', async () => {
  const { connect, asked, emit } = start();
  const [one, other] = [connect(), connect()];
  for (const client of [one, other]) await client.ask('project.open', song);
  // `one` only gives up its own hold. `other` still has the project, so the engine isn't asked to
  // close it.
  await one.ask('project.close', { project });
  expect(methods(asked)).not.toContain('project.close');
  other.port.close();
  await vi.advanceTimersByTimeAsync(2000);
  expect(methods(asked)).not.toContain('record.stop');
  // 29 s have gone by in all: past the 3 s after which recording and sound are stopped, but short
  // of the 30 s for closing.
  await vi.advanceTimersByTimeAsync(27_000);
  expect(methods(asked).slice(-2)).toEqual(['record.stop', 'audio.stop']);
  const back = connect();
  await back.ask('project.open', song);
  // Opening the song again has cleared the timer. Had it run on, the project would have been
  // closed one second into this wait.
  await vi.advanceTimersByTimeAsync(29_000);
  expect(methods(asked)).not.toContain('project.close');
  back.port.close();
  connect();
  // The wait starts afresh with each loss of the last holder: 3 s until silence and 27 s more.
  await vi.advanceTimersByTimeAsync(30_000);
  expect(asked.at(-1)).toMatchObject({ method: 'project.close', params: { project } });

  const last = connect();
  await last.ask('project.open', song);
  // Here the engine itself says that the project is closed. The port loses its hold without having
  // asked for it, and the save is refused.
  emit({ ev: 'project', project, state: 'closed' });
  expect(await last.ask('project.save', { project })).toBe('project.not_open');
});

it('doesn’t lose a project whose page goes while it opens', async () => {
  const { connect, held, asked } = start();
  held.add('project.open');
  const page = connect();
  page.post('project.open', song);
  await settle();
  page.port.close();
  await settle();
  connect();
  // The answer comes after its asker has gone, so there is no port to hold the project. The wait
  // for a holder starts at this moment, which is why the stops and the close still follow within
  // 30 s.
  asked[0]!.reply({ ok: true, result: { project, path: song.path } });
  await vi.advanceTimersByTimeAsync(30_000);
  expect(methods(asked)).toEqual(['project.open', 'record.stop', 'audio.stop', 'project.close']);
});

it('waits longer for its first client than for another one', async () => {
  const { connect, told } = start({ idleExitMs: 1000 });
  // Ten times the idle limit passes without a client, and the host still accepts the first one.
  // Once that has left, the limit of 1000 ms counts.
  await vi.advanceTimersByTimeAsync(10_000);
  const page = connect();
  expect(page.attached).toBe(true);
  page.port.close();
  await vi.advanceTimersByTimeAsync(2000);
  expect(told.stopping).toEqual(['idle']);
});

it('ends a minute after its last client, but not with a song that can’t be saved', async () => {
  const { connect, told, held, asked } = start();
  await vi.advanceTimersByTimeAsync(59_000);
  const page = connect();
  await page.ask('project.open', song);
  // Longer than the idle limit, but an attached client keeps the host even if it asks for nothing.
  await vi.advanceTimersByTimeAsync(100_000);
  for (const method of ['project.save', 'project.close']) held.add(method);
  page.port.close();
  // After 3 s come the two stops, after 30 s the close, which is held, and after 60 s without
  // clients the save that precedes an idle exit.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(methods(asked)).toEqual(['project.open', 'record.stop', 'audio.stop', 'project.close', 'project.save']);
  // Skips the opening and the two stops, and lets both the close and the save fail.
  for (const { reply } of asked.slice(3)) reply({ ok: false, error: { code: 'disk.full', message: '' } });
  await vi.advanceTimersByTimeAsync(59_000);
  expect(told.stopping).toEqual([]);
  // From here on the engine answers by itself again, so the next attempt succeeds and the host can
  // leave.
  held.clear();
  await vi.advanceTimersByTimeAsync(61_000);
  expect(told).toMatchObject({ stopping: ['idle'], exited: 1 });
});

it('stays without clients while instruments are downloaded', async () => {
  const { connect, told, held, asked } = start({ idleExitMs: 1000 });
  connect().port.close();
  held.add('library.jobs');
  // A running download keeps the host beyond its limit. When a later look finds the job paused,
  // nothing holds it any more and it stops as idle.
  for (const [state, stopping] of [
    ['downloading', []],
    ['paused', ['idle']],
  ] as const) {
    await vi.advanceTimersByTimeAsync(1100);
    asked.at(-1)!.reply({ ok: true, result: { ok: true, result: { jobs: [{ state }] } } });
    await vi.advanceTimersByTimeAsync(100);
    expect(told.stopping).toEqual(stopping);
  }
});

it('saves what is open before it stops, and waits neither for ever nor twice', async () => {
  const { host, connect, asked, held, told } = start();
  const page = connect();
  await page.ask('project.open', song);
  // The save is never answered, so the host has to give up on it. The second `shutdown` must bring
  // neither another save nor another `stopping`.
  held.add('project.save');
  void host.shutdown();
  void host.shutdown();
  // Just before the host gives up: the engine must not be stopped while a save may still be under
  // way. The 200 ms further down take it past that point.
  await vi.advanceTimersByTimeAsync(2900);
  expect([methods(asked), told]).toMatchObject([
    ['project.open', 'project.save'],
    { stopping: ['shutdown'], engineStops: 0 },
  ]);
  // A port that comes during the shutdown is turned away and closed.
  const late = connect();
  await vi.advanceTimersByTimeAsync(200);
  expect([late.attached, late.isClosed()]).toEqual([false, true]);
  expect(page.events()).toMatchObject([{ state: 'stopping' }, { state: 'stopped' }]);
  expect([told.engineStops, told.exited, page.isClosed()]).toEqual([1, 1, true]);
});
