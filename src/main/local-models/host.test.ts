/*
 * Tests the joined host with a scripted engine and, for downloads, a local hub. `setUp` writes two
 * tiny models and a settings file that names their folder. The clock moves only when a test moves
 * it, so idle time and the age of a scan pass without waiting, while timers still run in real
 * time. `told` collects the names of the broadcast channels.
 */
import { readFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, it, onTestFinished, vi } from 'vitest';
import { fakeEngine, isRunning, ownPorts, startFakeHub } from '../../../tests/harness/fake-hub.ts';
import { createSandbox } from '../../../tests/harness/sandbox.ts';
import { createLocalModels } from './host.ts';

function setUp(hubAddress = '') {
  const sandbox = createSandbox();
  sandbox.install({ 'llama-server': fakeEngine() });
  sandbox.write({
    'data/local-models.json': JSON.stringify({ dir: sandbox.path('m') }),
    'm/p/a/a.gguf': 'a',
    'm/p/b/b.gguf': 'b',
  });
  vi.stubEnv('PATH', sandbox.env.PATH);
  const told: string[] = [];
  const clock = { now: 0 };
  const host = createLocalModels({
    dataFolder: sandbox.data,
    hubAddress,
    broadcast: (channel, ..._args) => void told.push(channel),
    trash: rm,
    firstPort: ownPorts,
    now: () => clock.now,
  });
  onTestFinished(() => host.unload().then(() => void vi.unstubAllEnvs()));
  return { ...sandbox, host, told, clock, engine: async () => (await host.status()).engine };
}

it('lets a model finish its answers before another takes its place', async () => {
  const { host, engine } = setUp();
  // Acts as a proxy would: the body names the model, and the result carries the `release` of its
  // hold.
  const ask = (key: string, signal = new AbortController().signal) =>
    host.localPrepare('a')(Buffer.from(JSON.stringify({ model: key })), signal);
  const impatient = new AbortController();
  const [answering, waiting, givenUp] = [ask('a'), ask('b'), ask('b', impatient.signal)];
  // An unknown name falls back to `a`, so `a` is now held twice.
  const [first, second] = [await answering, await ask('no such model')];
  // One hold on `a` remains, so `b` still has to wait.
  first.release();
  impatient.abort(new Error('Stopped'));
  // The caller gets its own reason back, not the message about a failed load.
  await expect(givenUp).rejects.toThrow(/^Stopped$/);
  // A waiting call tries again about every 100 ms, so `b` gets several chances to replace `a` too
  // early.
  await sleep(400);
  const before = await engine();
  expect(before?.key).toBe('a');
  // The last hold is gone, and the next try stops `a` and loads `b`.
  second.release();
  await waiting;
  expect([(await engine())?.key, isRunning(before!.pid!)]).toEqual(['b', false]);
});

it('unloads a model that has been idle, and one that is deleted', async () => {
  const { host, engine, clock } = setUp();
  for (const leave of [() => host.keeper.tick(), () => host.remove('p/a/a.gguf')]) {
    await host.load('a');
    const pid = (await engine())!.pid!;
    // Ten minutes are enough for `tick` to find the model idle. They also make the last scan too
    // old to be reused.
    clock.now += 600_000;
    await leave();
    expect([await engine(), isRunning(pid)]).toEqual([null, false]);
  }
  await expect(host.load('a')).rejects.toThrow('本地模型不见了：a');
});

it('lists a download only when it is whole, the variant beside it all along, and tells of many changes at once', async () => {
  const shards = { 'c-00001-of-00002.gguf': Buffer.alloc(1), 'c-00002-of-00002.gguf': Buffer.alloc(9000) };
  const hub = await startFakeHub({ 'p/c': shards });
  const { host, told, clock, write } = setUp(hub.url);
  write({ 'm/p/c/c-Q2_K.gguf': 'c' });
  const listed = async () => (await host.models()).length;
  hub.mishaps.push({ status: 503 }, { status: 503 });
  const id = await host.download('p/c');
  // Several changes within the push interval lead to a single message.
  await expect.poll(() => told).toEqual(['local:changed']);
  // Beyond the 5000 ms for which a scan is reused, so the next listing reads the folder again.
  clock.now += 6000;
  // `a`, `b` and the variant already there; the shards being fetched are held back.
  expect(await listed()).toBe(3);
  host.downloads.pause(id);
  await expect.poll(() => host.downloads.jobs()[0]?.state).toBe('paused');
  host.downloads.resume(id);
  // The clock stands still, so the fourth model can only appear through the rescan that a finished
  // download starts.
  await expect.poll(listed).toBe(4);
  expect(told).toContain('ai:models-changed');
});

it('holds settings within their bounds, and keeps a copy of a file that it cannot read', async () => {
  const { host, write, path } = setUp();
  const stored = () => JSON.parse(readFileSync(path('data/local-models.json'), 'utf8'));
  // Cut off in the middle of a text, so it does not parse.
  write({ 'data/local-models.json': '{"dir": "/mod' });
  const contexts = [];
  // One after another, since each call rewrites the file. 1000 is raised to 4096, 1e6 is lowered
  // to 262,144, and NaN gives the default.
  for (const tokens of [1000, 1e6, Number.NaN]) contexts.push(await host.setCtx(tokens).then(() => stored().ctx));
  expect(contexts).toEqual([4096, 262_144, 32_768]);
  host.setIdle(7);
  host.setTools('a', false);
  // Without an argument the default folder is set, and `dir` is then absent from the file.
  await host.setDir();
  expect(stored()).toEqual({ ctx: 32_768, idle: 10, toolsOff: ['a'] });
  expect(readFileSync(path('data/local-models.json.broken'), 'utf8')).toBe('{"dir": "/mod');
});
