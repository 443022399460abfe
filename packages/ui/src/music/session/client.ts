import { getLang } from '@lumivane/core/i18n';
import { EngineClient } from '@lumivane/tessik-client/client';
import { useAppStore } from '../../frame/app/index.ts';
import { endAudio } from './audio.ts';
import { followSaving } from './saving.ts';
import { currentProject, useMusicSession } from './store.ts';

let client: EngineClient | null = null;
let releases: (() => void)[] = [];

/** Ends what a project still does before it is closed, such as a recording. Each may take its time. */
const beforeClosing = new Set<() => Promise<unknown>>();
export function finishBeforeClosing(finish: () => Promise<unknown>): () => void {
  beforeClosing.add(finish);
  return () => void beforeClosing.delete(finish);
}

export async function finishProject(): Promise<void> {
  for (const finish of [...beforeClosing]) await finish().catch(() => {});
}

/** Lets go of the engine when music is switched off; the next use begins anew. */
async function shutDown(): Promise<void> {
  const former = client;
  const project = currentProject();
  client = null;
  for (const release of releases.splice(0)) release();
  // A take that runs is saved first: the project must still be open for that.
  if (project) await finishProject();
  endAudio();
  useMusicSession.setState({ project: null, entry: null, conn: 'idle', opening: false, error: null, playPending: 0 });
  project?.close();
  former?.close();
}

/** The window's connection to the engine, made at its first use. */
export function musicClient(): EngineClient {
  if (client) return client;
  const bridge = useAppStore.getState().platform?.music;
  if (!bridge) throw new Error('no music bridge');
  const made = new EngineClient({ role: 'renderer' });
  client = made;
  const current = () => client === made;
  const set: typeof useMusicSession.setState = (state) => {
    if (current()) useMusicSession.setState(state);
  };
  useMusicSession.setState({ conn: made.state });
  releases = [
    made.onState((conn) => {
      // It may run since before the language was changed. First, so that whatever follows is answered in the new one.
      if (conn === 'ready') made.setLang(getLang() === 'zh' ? 'zh' : 'en').catch(() => undefined);
      set(conn === 'ready' ? { conn, wasReady: true } : { conn });
    }),
    bridge.onStatus((status) => set({ status })),
    bridge.connect(made),
    followSaving(made),
    useAppStore.subscribe((now, before) => {
      if (before.musicOn && !now.musicOn) void shutDown();
    }),
  ];
  bridge.status().then(
    (status) => set({ status }),
    () => {},
  );
  return made;
}
