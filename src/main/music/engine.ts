import { fileURLToPath } from 'node:url';
import type { MusicStatus } from '@lumivane/core/channels';
import { getLang } from '@lumivane/core/i18n';
import type { HostOptions } from '@lumivane/core/music';
import { getFolder, isPackaged, startUtility } from '@lumivane/runtime';
import type { EngineClient } from '@lumivane/tessik-client/client';
import { tellLibrary } from '../workspace-files/index.ts';
import { findEngine, isThere, libraryRootIn, sepHomeIn, settingsFrom } from './engine-files.ts';
import { LOCATION_DIR } from './library-places/index.ts';
import { DATA_VARIABLE } from './opening.ts';
import type { SharedClient } from './shared-client.ts';
import { createEngineSupervisor, type EngineSupervisor } from './supervisor.ts';

const NOT_INSTALLED = 'music engine is not installed';
/** The library's other windows and the sync hear no more often of a song that is worked on. */
const NEWS_MS = 10_000;

let vaultRoot = () => '';
let available: boolean | undefined;
let current: EngineSupervisor | undefined;

export const setMusicVault = (root: () => string): void => {
  vaultRoot = root;
};

const userData = () => getFolder('userData');
export const enginePaths = () => findEngine(isPackaged(), process.env);
export const libraryRoot = (): string => libraryRootIn(userData(), process.env);
export const sepHome = (): string => sepHomeIn(userData(), process.env);

/** Looked up once: its files don't appear while the application runs. */
export function engineAvailable(): boolean {
  if (available === undefined) {
    try {
      available = isThere(enginePaths());
    } catch {
      available = false;
    }
  }
  return available;
}

function hostOptions(): HostOptions {
  const vault = vaultRoot();
  return {
    ...enginePaths(),
    ...settingsFrom(isPackaged(), process.env),
    libraryRoot: libraryRoot(),
    library: { locationDirName: LOCATION_DIR, ...(vault && { protectedPaths: [vault] }) },
    lang: getLang() === 'zh' ? 'zh' : 'en',
  };
}

const pendingNews = new Map<string, NodeJS.Timeout>();

function savedSong(path: string): void {
  if (pendingNews.has(path)) return;
  const tell = () => {
    pendingNews.delete(path);
    tellLibrary(path);
  };
  pendingNews.set(path, setTimeout(tell, NEWS_MS).unref());
}

/** Made with the first who needs it; that alone starts no process. */
export function supervisor(): EngineSupervisor {
  if (!engineAvailable()) throw new Error(NOT_INSTALLED);
  current ??= createEngineSupervisor({
    startUtility,
    hostEntry: fileURLToPath(new URL('./host.ts', import.meta.url)),
    serviceName: 'Lumivane Music Engine',
    host: hostOptions,
    env: () => ({ ...process.env, TESSIK_SEP_HOME: sepHome(), [DATA_VARIABLE]: userData() }),
    log: (line) => console.error(`[music] ${line}`),
    saved: savedSong,
  });
  return current;
}

/** For questions that must not bring the engine up. */
export const supervisorIfAny = (): EngineSupervisor | null => current ?? null;

export function musicStatus(): MusicStatus {
  if (!engineAvailable()) return { available: false, state: 'stopped', gen: 0 };
  const { state, gen, lastExit } = current?.status() ?? { state: 'stopped', gen: 0 };
  return {
    available: true,
    state,
    gen,
    ...(state === 'failed' && lastExit?.message && { message: lastExit.message }),
    ...(process.env.KQ_MUSIC_NULL_AUDIO === '1' && { nullAudio: true }),
  };
}

let shared: Promise<SharedClient> | undefined;

/** Runs something with the main process's own client of the engine, which it starts if need be. */
export async function withMainClient<T>(run: (client: EngineClient) => Promise<T> | T): Promise<T> {
  const engine = supervisor();
  shared ??= import('./shared-client.ts').then(({ createSharedClient }) =>
    createSharedClient(engine, settingsFrom(isPackaged(), process.env).idleExitMs),
  );
  return (await shared).use(run);
}

/** Lets the engine save and end. What takes it longer than `patience`, it goes on with alone. */
export async function stopEngine(patience?: number): Promise<void> {
  (await shared)?.disconnect();
  await current?.stop(patience);
}
