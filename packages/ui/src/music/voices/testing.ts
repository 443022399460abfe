/*
 * Sets up the real client against a scripted engine at the other end of a port pair, for tests.
 * Requests reach the message handler, which finds the answer by method name; tool calls go on to
 * the script's own functions. What arrives is recorded in `asked`, `edits` and `cancelled`, and
 * toasts are caught in `toasts`, so a test can check them. The handler is in place before the
 * client attaches its port, so that its hello finds an answer. The app and session stores are
 * shared, so a test should end with stop().
 */
import type { Command, RowPatch, Rows } from '@lumivane/core/music';
import { createPortPair } from '@lumivane/tessik-client/wire';
import { useAppStore } from '../../frame/app/index.ts';
import { musicClient, useMusicSession } from '../session/index.ts';

type Args = Record<string, unknown>;
type Answer = (args: Args) => unknown;

/**
 * Of rows with the same id the last one wins. Clips are called 'clip' unless the script names
 * them, so two clips need ids of their own.
 */
const byId = <Row extends { id: string }>(rows: readonly Row[] = []) =>
  Object.fromEntries(rows.map((row) => [row.id, row]));

interface Script {
  tracks: Pick<Rows['tracks'], 'id' | 'kind'>[];
  audioClips?: Partial<Rows['audioClips']>[];
  /** What the engine's tools answer; a string is the message of a refusal. */
  tools: Record<string, Answer>;
}

/** An engine that says what it is told to say, behind the real client: for what ours can't do. */
export async function scriptedEngine({ tracks, audioClips = [], tools }: Script) {
  const flags = { canUndo: false, canRedo: false };
  const [port, end] = createPortPair();
  const asked: [name: string, args: Args][] = [];
  const edits: [label: string | undefined, commands: Command[]][] = [];
  const cancelled: number[] = [];
  let version = 1;
  // Each patch names the version before it as its base: the first goes from 1 to 2. The snapshot
  // reads the same counter, which keeps the two in step.
  const patch = (...patches: RowPatch[]) => {
    version += 1;
    end.post({
      t: 'ev',
      ev: 'patch',
      project: 'song#1',
      version,
      baseVersion: version - 1,
      patches,
      kind: 'edit',
      actor: { kind: 'human', user: null },
      ...flags,
    });
  };
  const metadata = { title: 'Song', ppq: 960, sampleRate: 48_000 };
  const timelineMap = { totalBars: 8, tempoAutomation: [], meterChanges: [] };
  const tables = {
    project: { _: { metadata, timelineMap, trackOrder: tracks.map(({ id }) => id) } },
    tracks: byId(tracks.map((track) => ({ name: track.id, ...track }))),
    audioClips: byId(
      audioClips.map((clip) => ({
        id: 'clip',
        startTick: 0,
        offsetSamples: 0,
        lengthSamples: 48_000,
        source: { path: 'a.wav', sampleRate: 48_000 },
        ...clip,
      })),
    ),
  };
  const answers: Record<string, Answer> = {
    'host.ping': () => ({ clockMs: 0 }),
    'project.open': () => ({ project: 'song#1', path: 'song', ...flags }),
    'project.snapshot': () => ({ version, ...flags, tables }),
    'project.tool': ({ name, args }) => {
      // Recorded before the tool answers, so refused calls are listed as well.
      asked.push([String(name), args as Args]);
      return tools[String(name)]?.(args as Args);
    },
    'project.transact': ({ commands, label }) => {
      // Commands are recorded but not applied to the tables. The empty patch only moves the
      // version on, and it is posted before the response that carries the same number.
      edits.push([label as string, commands as Command[]]);
      patch();
      return { version, commit: { version, outputs: [], issues: [] }, ...flags };
    },
  };
  end.onMessage(async (message) => {
    if (message.t === 'hello')
      end.post({
        t: 'welcome',
        protocol: 1,
        gen: 1,
        clockMs: 0,
        engine: { methods: Object.keys(answers), tools: Object.keys(tools), features: [], ppq: 960 } as never,
      });
    if (message.t === 'cancel') {
      cancelled.push(message.id);
      end.post({
        t: 'res',
        id: message.id,
        ok: false,
        error: { code: 'cancelled', message: '已取消', issues: [] } as never,
      });
    }
    if (message.t !== 'req') return;
    const { id, method, params } = message;
    // Awaited, so a script can hold an answer back with a promise. An unknown method or tool is
    // answered with an empty object.
    const result = (await answers[method]?.({ ...params })) ?? {};
    if (typeof result === 'string')
      end.post({ t: 'res', id, ok: false, error: { code: 'refused', message: result, issues: [] } as never });
    else end.post({ t: 'res', id, ok: true, result });
  });

  const music = { onStatus: () => () => {}, status: async () => ({}), connect: () => () => {} };
  const toasts: string[] = [];
  // Replaces showToast in the real store, so messages land in the array.
  useAppStore.setState({ platform: { music } as never, showToast: (text) => void toasts.push(text), musicOn: true });
  const client = musicClient();
  await client.attachPort(port);
  const project = await client.openProject({ path: 'song' });
  useMusicSession.setState({ project, conn: 'ready' });
  return {
    project,
    asked,
    edits,
    cancelled,
    toasts,
    patch,
    async stop() {
      useAppStore.setState({ musicOn: false });
      // Looks again about every millisecond until the session has let go of the project, so the
      // next test doesn't find it; there is no time limit.
      while (useMusicSession.getState().project) await new Promise((resolve) => setTimeout(resolve, 1));
    },
  };
}
