import type { Command, EngineEvent, PatchEvent, ProjectSnapshot, RowPatch } from '@lumivane/core/music';
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { createPortPair, type PortMessage } from '../wire/index.ts';
import { EngineClient, type ProjectClient } from './index.ts';

type Answers = Record<string, (params: Record<string, unknown>) => unknown>;

const flags = { canUndo: false, canRedo: false };
const snapshot = (version: number, name = 'Bass') =>
  ({ version, ...flags, tables: { tracks: { t: { id: 't', name } } } }) as unknown as ProjectSnapshot;

let song: ProjectSnapshot;
/** What the engine answers; a promise that never resolves holds an answer back. */
let answers: Answers;

beforeEach(() => {
  song = snapshot(1);
  answers = {
    'host.ping': () => ({ clockMs: performance.now() + 5000 }),
    'project.open': ({ path }) => ({ project: `${path}#1`, path, ...flags }),
    'project.create': ({ path }) => ({ project: `${path}#1`, path, ...flags }),
    'project.snapshot': () => song,
  };
});

/** An engine of a few lines on the other end of a new port. */
function engine(greet = true) {
  const [port, end] = createPortPair();
  const asked: { method: string; params: object }[] = [];
  const other: PortMessage[] = [];
  end.onMessage(async (message) => {
    if (message.t !== 'req') {
      other.push(message);
      const info = { methods: ['project.open'], tools: ['tessik_library'], features: ['toolSpecs'], ppq: 480 };
      if (message.t === 'hello' && greet) end.post({ t: 'welcome', protocol: 1, gen: 3, clockMs: 0, engine: info });
      return;
    }
    const { id, method, params } = message;
    if (method !== 'host.ping') asked.push({ method, params });
    try {
      end.post({ t: 'res', id, ok: true, result: (await answers[method]?.({ ...params })) ?? {} });
    } catch (error) {
      end.post({ t: 'res', id, ok: false, error: error as { code: string; message: string } });
    }
  });
  return {
    port,
    end,
    asked,
    other,
    methods: () => asked.map(({ method }) => method),
    emit: (event: EngineEvent, values?: number[]) =>
      end.post({ t: 'ev', ...event, ...(values && { bin: new Uint8Array(new Float32Array(values).buffer) }) }),
  };
}

const settled = () => new Promise((resolve) => setTimeout(resolve, 5));
const never = () => new Promise(() => {});

async function connected() {
  const host = engine();
  const client = new EngineClient({ clockResyncMs: 0 });
  await client.attachPort(host.port);
  return { host, client };
}

describe('the connection', () => {
  it('knows the engine and its clock', async () => {
    const { client, host } = await connected();
    expect(host.other[0]).toMatchObject({ t: 'hello', protocol: 1, role: 'renderer' });
    expect(client).toMatchObject({ state: 'ready', gen: 3, ppq: 480 });
    expect(client.clock.offsetMs()).toBeCloseTo(5000, -1);
    expect(['project.open', 'project.undo', 'host.x', 'library.list'].map(client.supports, client)).toEqual([
      ...[true, false, true, true],
    ]);
    expect([client.hasFeature('toolSpecs'), client.hasFeature('other')]).toEqual([true, false]);
  });

  it('fails when the engine refuses or is silent, and tries again with another port', async () => {
    const client = new EngineClient({ handshakeTimeoutMs: 5, clockResyncMs: 0 });
    await expect(client.attachPort(engine(false).port)).rejects.toMatchObject({
      code: 'engine.timeout',
      message: '握手超时：引擎 5 毫秒没有回应',
    });
    expect(client.state).toBe('failed');
    const other = engine(false);
    const attached = client.attachPort(other.port);
    const ready = client.whenReady();
    other.end.post({ t: 'reject', error: { code: 'protocol.mismatch', message: 'Old' } });
    await expect(attached).rejects.toThrow('Old');
    await expect(ready).rejects.toMatchObject({ code: 'protocol.mismatch' });
    await client.attachPort(engine().port);
    expect([client.state, client.lastError]).toEqual(['ready', null]);
  });

  it('does not take the engine for silent when the page itself was held up', async () => {
    const client = new EngineClient({ handshakeTimeoutMs: 50, clockResyncMs: 0 });
    const { port, end } = engine(false);
    const attached = client.attachPort(port);
    const engineInfo = { methods: [], tools: [], features: [], ppq: 480 };
    setTimeout(() => end.post({ t: 'welcome', protocol: 1, gen: 1, clockMs: 0, engine: engineInfo }), 60);
    for (const until = performance.now() + 100; performance.now() < until; );
    await attached;
    expect(client.state).toBe('ready');
  });

  it('ends its requests when the line drops, and lets callers wait for the next one', async () => {
    const { client, host } = await connected();
    answers['engine.setLang'] = never;
    const open = client.setLang('zh');
    host.end.close();
    await expect(open).rejects.toThrow('引擎断开了（重启中）');
    await expect(client.setLang('zh')).rejects.toThrow('引擎重启中');
    const ready = client.whenReady();
    await client.attachPort(engine().port);
    await ready;
    client.close();
    await expect(client.attachPort(engine().port)).rejects.toThrow('客户端已关闭');
    await expect(client.whenReady()).rejects.toThrow('连接已关闭');
  });

  it('cancels a request at the engine, which still has the last word', async () => {
    const { client, host } = await connected();
    let finish = (_: unknown) => {};
    answers['export.midi'] = () => new Promise((resolve) => (finish = resolve));
    const abort = new AbortController();
    const progress = vi.fn();
    const params = { project: 'p', path: '/a.mid' };
    const result = client.call('export.midi', params, { signal: abort.signal, onProgress: progress });
    await settled();
    const id = 6;
    host.emit({ ev: 'progress', id, fraction: 0.5 });
    abort.abort();
    await settled();
    expect(host.other.slice(1)).toEqual([{ t: 'cancel', id }]);
    expect(progress).toHaveBeenCalledWith(expect.objectContaining({ fraction: 0.5 }));
    finish({ path: '/a.mid' });
    expect(await result).toEqual({ path: '/a.mid' });
    await expect(client.call('export.midi', params, { signal: abort.signal })).rejects.toMatchObject({
      code: 'cancelled',
    });
    expect(host.methods()).toEqual(['export.midi']);
  });

  it.each([
    ['agent.specs', { code: 'bad_request', message: 'Unknown method agent.specs' }, false],
    ['agent.specs', { code: 'bad_request', message: 'agent.specs: no such track' }, true],
    ['engine.x', { code: 'bad_request', message: '缺字符串参数 project' }, false],
    ['project.open', { code: 'bad_request', message: 'no such method: project.open' }, true],
  ])('learns from a refusal of %s: %j', async (method, error, supported) => {
    const { client } = await connected();
    client.engine = method === 'project.open' ? { methods: [method] } : {};
    answers[method] = () => Promise.reject(error);
    await expect(client.call(method, {})).rejects.toMatchObject(error);
    expect(client.supports(method)).toBe(supported);
  });

  it('asks the instrument library without ever failing', async () => {
    const { client, host } = await connected();
    const heard = vi.fn();
    client.onLibrary(heard);
    answers['library.list'] = () => ({ ok: true, result: { items: [] } });
    expect(await client.library('list', { limit: 1 }, { lang: 'en', actor: 'agent:1' })).toEqual({
      ok: true,
      result: { items: [] },
    });
    expect(host.asked).toEqual([
      { method: 'library.subscribe', params: {} },
      { method: 'library.list', params: { args: { lang: 'en', limit: 1 }, actor: 'agent:1' } },
    ]);
    host.emit({ ev: 'library', event: { event: 'catalogUpdated' } });
    await settled();
    expect(heard).toHaveBeenCalledWith({ event: 'catalogUpdated' });
    client.markFailed('No engine');
    expect(await client.library('list', {})).toEqual({
      ok: false,
      error: { code: 'engine.disconnected', message: 'No engine' },
    });
  });
});

describe('a project', () => {
  let host: ReturnType<typeof engine>;
  let client: EngineClient;
  let project: ProjectClient;
  beforeEach(async () => {
    ({ host, client } = await connected());
    project = await client.openProject({ path: '/song' });
    host.asked.length = 0;
  });

  const rename = (name: string): RowPatch => ({ table: 'tracks', id: 't', op: 'set', field: 'name', value: name });
  const patch = (version: number, name: string, more: Partial<PatchEvent> = {}): PatchEvent => ({
    ...{ ev: 'patch', project: project.handle, version, baseVersion: version - 1, patches: [rename(name)] },
    ...{ kind: 'edit', actor: { kind: 'human', user: null }, canUndo: true, canRedo: false, ...more },
  });
  const name = () => project.mirror.getRow('tracks', 't')?.name;

  it('follows every edit, and lets views read the undo flags with it', async () => {
    const seen: unknown[] = [];
    project.mirror.subscribe(() => seen.push([name(), project.canUndo]));
    const arrived = project.whenVersion(3);
    host.emit(patch(2, 'A'));
    host.emit(patch(2, 'late'));
    host.emit(patch(3, 'B', { kind: 'undo', canUndo: false }));
    host.emit({ ...patch(4, 'C'), project: 'other' });
    await arrived;
    await settled();
    expect(seen).toEqual([
      ['A', true],
      ['B', false],
    ]);
    expect(host.methods()).toEqual([]);
  });

  it('loads anew after a gap and keeps what comes meanwhile', async () => {
    const waiting: ((song: ProjectSnapshot) => void)[] = [];
    answers['project.snapshot'] = () => new Promise((resolve) => waiting.push(resolve));
    const statuses: string[] = [];
    project.onStatus((status) => statuses.push(status));
    const answer = async (song: ProjectSnapshot) => {
      waiting.shift()?.(song);
      await settled();
    };
    host.emit(patch(5, 'gap'));
    host.emit(patch(6, 'in the snapshot'));
    host.emit(patch(7, 'G'));
    await settled();
    await answer(snapshot(6));
    expect([name(), project.version, statuses]).toEqual(['G', 7, ['resyncing', 'ready']]);

    host.emit(patch(8, 'x', { resync: true }));
    host.emit(patch(9, 'x', { resync: true }));
    await settled();
    await answer(snapshot(8, 'old'));
    expect(project.status).toBe('resyncing');
    await answer(snapshot(9, 'new'));
    expect([name(), project.resyncs, waiting.length]).toEqual(['new', 2, 0]);

    answers['project.snapshot'] = () => Promise.reject({ code: 'x', message: 'Broken' });
    host.emit(patch(20, 'gap'));
    await settled();
    expect(project).toMatchObject({ status: 'error', lastError: { code: 'x' } });
  });

  it('is open again after the engine has died, with its sound but silent', async () => {
    answers['audio.start'] = () => ({ alreadyRunning: false, prepare: { seq: 4, building: false, tracks: [] } });
    await project.startAudio({ deviceId: 'd', startPlaying: true });
    const prepares = vi.fn();
    project.onPrepare(prepares);
    host.emit({ ev: 'prepare', project: project.handle, seq: 3, building: true, tracks: [] });
    host.emit({ ev: 'lint', project: project.handle, track: 't', version: 2, issues: [] });
    await settled();
    expect(prepares).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ seq: 4 }));
    expect(project.lintIssues('t')).toEqual([]);

    const missed = project.whenVersion(9);
    project.beginPreview().set('tracks', 't', { name: 'dragged' });
    host.end.close();
    await expect(missed).rejects.toThrow('引擎断开了，镜像等不到那一版');
    expect([project.status, name()]).toEqual(['offline', 'Bass']);

    song = snapshot(1, 'saved');
    answers['project.open'] = ({ path }) => ({ project: 'again', path, ...flags });
    const next = engine();
    await client.attachPort(next.port, 7);
    expect(next.asked).toEqual([
      { method: 'project.open', params: { path: '/song' } },
      { method: 'project.snapshot', params: { project: 'again', packed: true } },
      { method: 'audio.start', params: { project: 'again', deviceId: 'd', startPlaying: false } },
      { method: 'host.subscribe', params: { project: 'again', topics: ['position', 'meters'] } },
    ]);
    expect([project.status, name(), client.gen, project.lintIssues('t')]).toEqual(['ready', 'saved', 7, undefined]);
  });

  it('sounds on the system’s own output when the chosen one has gone with the engine', async () => {
    answers['audio.start'] = () => ({ alreadyRunning: true });
    await project.startAudio({ deviceId: 'd' });
    answers['audio.start'] = ({ deviceId }) =>
      deviceId ? Promise.reject({ code: 'not_available', message: 'Gone' }) : { alreadyRunning: false };
    const next = engine();
    await client.attachPort(next.port);
    expect(next.methods().slice(-3)).toEqual(['audio.start', 'audio.start', 'host.subscribe']);
  });

  it('stays offline when the next engine dies too, and goes on with the one after', async () => {
    answers['audio.start'] = () => ({ alreadyRunning: true });
    await project.startAudio();
    const dying = engine();
    answers['project.snapshot'] = () => {
      dying.end.close();
      return never();
    };
    await expect(client.attachPort(dying.port)).rejects.toThrow('重连途中引擎又断开了');
    expect([client.state, project.status]).toEqual(['restarting', 'offline']);
    answers['project.snapshot'] = () => song;
    const next = engine();
    await client.attachPort(next.port);
    expect([project.status, next.methods().includes('audio.start')]).toEqual(['ready', true]);
  });

  it('is created once, also when the engine restarts', async () => {
    const settings = { title: 'New', bpm: 120, timeSignature: [4, 4] as [number, number], bars: 8 };
    await client.createProject({ path: '/new', new: settings, overwrite: true });
    const next = engine();
    await client.attachPort(next.port);
    expect(next.asked).toContainEqual({ method: 'project.open', params: { path: '/new' } });
    expect(next.methods()).not.toContain('project.create');
  });

  it('is let go by its last user', async () => {
    const other = await client.openProject({ path: '/song' });
    project.close();
    project.close();
    await expect(project.whenVersion(9)).rejects.toThrow('工程已经关了');
    await settled();
    expect(host.methods()).not.toContain('project.close');
    other.close();
    await settled();
    expect(host.asked.at(-1)).toEqual({ method: 'project.close', params: { project: '/song#1' } });

    answers['project.snapshot'] = () => Promise.reject({ code: 'x', message: 'Broken' });
    await expect(client.openProject({ path: '/b' })).rejects.toThrow('Broken');
    await settled();
    expect(host.asked.at(-1)).toEqual({ method: 'project.close', params: { project: '/b#1' } });
  });

  it('shows a drag until the edit has come back', async () => {
    const commands: Command[] = [{ cmd: 'updateTrack', trackId: 't', name: 'B' }];
    answers['project.transact'] = () => ({ commit: { version: 2 }, version: 2, canUndo: true, canRedo: false });
    const drag = project.beginPreview().set('tracks', 't', { name: 'A' });
    const names: unknown[] = [];
    project.mirror.subscribe(() => names.push(name()));
    const committed = drag.commit(commands, { label: 'Rename', actor: 'human' });
    await settled();
    expect([name(), project.canUndo]).toEqual(['A', true]);
    host.emit(patch(2, 'B'));
    await committed;
    expect(names).toEqual(['A', 'B']);
    expect(host.asked).toEqual([
      { method: 'project.transact', params: { commands, label: 'Rename', actor: 'human', project: '/song#1' } },
    ]);
    await expect(drag.commit(commands)).rejects.toThrow('这次拖动已经结束');

    answers['project.transact'] = () => Promise.reject({ code: 'cmd.frozen', message: 'Frozen' });
    await expect(project.beginPreview().set('tracks', 't', { name: 'C' }).commit(commands)).rejects.toThrow('Frozen');
    expect(name()).toBe('B');
  });

  it('hears the sound that it plays', async () => {
    answers['transport.setSpectrum'] = () => ({ on: true });
    await project.setSpectrum({ strip: 'master' });
    const spectrum = vi.fn();
    project.onSpectrum(spectrum);
    const { handle } = project;
    host.emit({ ev: 'spectrum', project: handle, strip: 'master', fftSize: 4, sampleRate: 48_000 }, [1, 2]);
    host.emit(
      { ev: 'meters', project: handle, layout: 1, strips: ['t'], tMs: project.playhead.read().ageMs },
      [1, 1, 1, 1],
    );
    await settled();
    expect([...spectrum.mock.lastCall![1]]).toEqual([1, 2]);
    expect(project.meters.stripIds()).toEqual(['t']);

    answers['host.unsubscribe'] = () => Promise.reject({ code: 'x', message: 'No' });
    await project.stopAudio();
    expect(host.methods().at(-1)).toBe('audio.stop');
    expect(project.meters.stripIds()).toEqual([]);
  });

  it('separates a recording and can be stopped', async () => {
    let fail = (_: unknown) => {};
    answers['project.tool'] = () => new Promise((_, reject) => (fail = reject));
    const onProgress = vi.fn();
    const job = project.separate({ path: '/a.wav' }, { onProgress });
    await settled();
    expect(host.methods()).toEqual(['separate.subscribe', 'project.tool']);
    for (const jobId of ['other', job.jobId])
      host.emit({ ev: 'separate', event: { event: 'separate.progress', jobId } });
    job.cancel();
    await settled();
    expect(onProgress).toHaveBeenCalledOnce();
    expect(host.other.at(-1)?.t).toBe('cancel');
    fail({ code: 'separate.cancelled', message: 'Stopped' });
    expect(await job.result).toEqual({
      ok: false,
      error: { code: 'separate.cancelled', message: 'Stopped', issues: [] },
    });
  });
});
