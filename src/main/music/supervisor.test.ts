/*
 * Drives the supervisor and the shared client against real engine processes, which are crashed,
 * frozen, stopped and left idle. `start` builds both around a temporary folder and records each
 * process, saved path and state, so the tests can compare what the supervisor reports with what
 * really happened. Most waiting is done by polling, since processes start and end in their own
 * time.
 */
import { mkdtempSync, readFileSync, realpathSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { AppWindow, Utility } from '@lumivane/runtime';
import { startUtility } from '@lumivane/runtime/utility';
import type { EngineClient } from '@lumivane/tessik-client/client';
import { expect, it, onTestFinished, vi } from 'vitest';
import { findEngine } from './engine-files.ts';
import { createSharedClient } from './shared-client.ts';
import { createEngineSupervisor } from './supervisor.ts';

/** The real engine in its own process, with a client of its own. */
function start({ idleExitMs = 60_000, askMs = 5000 } = {}) {
  // The temporary folder can lie behind a symbolic link, as on macOS; with the real path, `path`
  // can be compared with the paths that the engine reports.
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'supervisor-')));
  const processes: Utility[] = [];
  const saved: string[] = [];
  const states: string[] = [];
  const engine = createEngineSupervisor({
    // Passes the call on to the real function and keeps the process, so that tests can send it
    // signals and count the starts.
    startUtility: (...args) => {
      processes.push(startUtility(...args));
      return processes.at(-1)!;
    },
    hostEntry: fileURLToPath(new URL('host.ts', import.meta.url)),
    serviceName: 'Test engine',
    host: () => ({ ...findEngine(true, {}), libraryRoot: folder, idleExitMs, allowCrash: true, lang: 'en' }),
    env: () => ({ ...process.env, TESSIK_DATA: folder, KQ_MUSIC_NULL_AUDIO: '1' }),
    log: () => {},
    saved: (path) => saved.push(path),
    askMs,
  });
  engine.onStatus(({ state }) => states.push(state));
  const client = createSharedClient(engine, idleExitMs);
  onTestFinished(async () => {
    // SIGKILL also ends a process that a test has frozen. The folder is removed only after all
    // have ended, so none still writes into it.
    for (const process of processes) process.kill('SIGKILL');
    await Promise.all(processes.map(({ ended }) => ended));
    rmSync(folder, { recursive: true, force: true });
  });
  const path = join(folder, 'Rain.tessik.json');
  const song = { title: 'Rain', bpm: 96, timeSignature: [4, 4] as [number, number], bars: 8 };
  return {
    engine,
    client,
    processes,
    saved,
    states,
    path,
    create: (music: EngineClient) => music.createProject({ path, new: song }),
  };
}

const addTrack = (id: string) => [{ cmd: 'addTrack' as const, track: { id, name: id, kind: 'instrument' as const } }];
const tracksIn = (path: string) => Object.keys(JSON.parse(readFileSync(path, 'utf8')).tables.tracks);

it('starts with the first who needs it, and brings a song back after a crash', async () => {
  const { engine, client, processes, states, saved, path, create } = start();
  // Creating the supervisor and the client starts nothing; the first `use` does.
  expect([engine.status(), processes.length]).toEqual([{ state: 'stopped', gen: 0 }, 0]);
  await client.use(async (music) => {
    const project = await create(music);
    await project.transact(addTrack('kept'));
    await vi.waitFor(() => expect(tracksIn(path)).toEqual(['kept']), 5000);
    expect(saved).toContain(path);

    // The process dies before it can answer, so the rejection is expected and dropped.
    music.call('debug.crash', {}).catch(() => {});
    await vi.waitFor(() => expect([engine.status().gen, music.state]).toEqual([2, 'ready']), 10_000);
    expect(Object.keys(project.mirror.list('tracks')).length).toBe(1);
    // The undo takes back a change made before the crash, so the history must have come back with
    // the song.
    await project.undo();
    await vi.waitFor(() => expect(project.mirror.list('tracks')).toEqual([]));
  });
  // 'restarting' comes twice: once when the process has ended with a client still linked, and once
  // when the next launch announces its new gen.
  expect(states).toEqual(['starting', 'running', 'restarting', 'restarting', 'running']);
});

it('gives up after three ends in a minute, says why, and tries again when asked', async () => {
  const { engine, client, processes } = start();
  const crash = (music: EngineClient) => music.call('debug.crash', {}).catch(() => {});
  await client.use(async (music) => {
    // Waits for each new process before crashing it, so that three separate ends are counted. The
    // third reaches the limit and no fourth process follows.
    for (const gen of [1, 2, 3]) {
      await vi.waitFor(() => expect([music.gen, music.state]).toEqual([gen, 'ready']), 10_000);
      await crash(music);
    }
    await expect(music.whenReady()).rejects.toThrow('SIGKILL');
  });
  expect(engine.status()).toMatchObject({ state: 'failed', lastExit: { message: expect.stringContaining('SIGKILL') } });
  // While the engine has failed, the client keeps its failed connection and rejects without
  // starting a process.
  await expect(client.use(() => 1)).rejects.toThrow('SIGKILL');
  expect(processes).toHaveLength(3);
  // An explicit start clears the counted ends. The next `use` then drops the failed connection and
  // makes a new one, while gen counts on to 4.
  await engine.start();
  expect(await client.use((music) => music.call('host.ping', {}))).toHaveProperty('clockMs');
  expect(engine.status()).toMatchObject({ state: 'running', gen: 4 });
});

// Windows has no SIGSTOP, which freezes a process without ending it.
it.skipIf(process.platform === 'win32')(
  'ends an engine that is stuck, says so, and starts no other by itself',
  async () => {
    // The seventh question without an answer kills the process, so at 500 ms each that takes about
    // 3.5 seconds.
    const { engine, client, processes } = start({ askMs: 500 });
    await client.use(async (music) => {
      processes[0]!.kill('SIGSTOP');
      await expect(music.call('host.ping', {})).rejects.toThrow();
    });
    await processes[0]!.ended;
    // 卡住 is part of the message for a stuck engine. One such end is enough for 'failed', though a
    // client is still linked, so the count of processes stays at 1.
    expect([engine.status(), processes.length]).toMatchObject([
      { state: 'failed', lastExit: { message: expect.stringContaining('卡住') } },
      1,
    ]);

    await engine.start();
    processes[1]!.kill('SIGSTOP');
    // The patience of 3 seconds runs only once the engine says that it is leaving, which a frozen
    // one never does. So stop waits until the process is killed.
    await engine.stop(3000);
    expect(await processes[1]!.ended).toMatchObject({ signal: 'SIGKILL' });
  },
  60_000,
);

it('saves what is open when it is stopped, and is gone a moment after its last client', async () => {
  const { engine, client, path, create, processes } = start({ idleExitMs: 600 });
  await client.use(async (music) => {
    await (await create(music)).transact(addTrack('last'));
  });
  // The last change was answered but perhaps not yet written; stopping has to bring it to disk
  // before the process ends.
  client.disconnect();
  await engine.stop();
  expect(tracksIn(path)).toEqual(['last']);
  expect(engine.status().state).toBe('stopped');

  // A new use lifts the stop and starts a second process.
  await client.use((music) => music.call('host.ping', {}));
  expect(processes).toHaveLength(2);
  // The shared client lets go after 600 ms, the smaller of its own limit and the engine's, and the
  // engine then ends by itself. That counts as leaving, so no lastExit is noted.
  await processes[1]!.ended;
  expect(engine.status()).toMatchObject({ state: 'stopped' });
  expect(engine.status().lastExit).toBeUndefined();
});

it('gives a window another port when its line broke, and none once it has let go', async () => {
  const { engine } = start();
  // Each promise stands for the life of one port; the test resolves it to say how that port ended.
  const endings = [Promise.withResolvers<'closed' | 'lost'>(), Promise.withResolvers<'closed' | 'lost'>()];
  let ports = 0;
  const send = vi.fn();
  const sendPortTo = vi.fn(() => endings[ports++]!.promise);
  engine.sendPort({ id: 1, send, sendPortTo, isDestroyed: () => false } as unknown as AppWindow);
  await vi.waitFor(() => expect(ports).toBe(1), 10_000);
  expect(sendPortTo).toHaveBeenCalledWith(expect.anything(), 'tessik:port', [{ gen: 1 }], {
    t: 'port',
    clientId: 'window 1',
    trusted: false,
  });
  // 'lost' with a living engine leads to a new port after a pause of 300 ms, whereas 'closed'
  // means that the window has let go.
  endings[0]!.resolve('lost');
  await vi.waitFor(() => expect(ports).toBe(2));
  endings[1]!.resolve('closed');
  // Longer than that pause, so a wrong third port would have been asked for by now.
  await new Promise((resolve) => setTimeout(resolve, 500));
  expect(ports).toBe(2);
});

it('closes a project for everybody, so that its file can go', async () => {
  const { engine, client, path, create } = start();
  // With no engine running this returns at once and starts none.
  await engine.closeProject(path);
  await client.use(async (music) => {
    const project = await create(music);
    await project.transact(addTrack('gone'));
    await engine.closeProject(path);
    // Read without waiting, because closeProject resolves only after the engine has answered, and
    // by then the file must be complete. The client hears of the closing through its own port,
    // perhaps a little later.
    expect(tracksIn(path)).toEqual(['gone']);
    await vi.waitFor(() => expect(project.status).toBe('closed'));
  });
});
