import { parentPort, workerData } from 'node:worker_threads';
import { type Lang, loadEnglish } from '@lumivane/core/i18n';
import { Dav, type DavSettings, type Local, type Remote, type RemoteStat, type Upload } from '@lumivane/core/sync';
import { useLang } from '../language-choice/index.ts';
import { listFolders } from '../save/index.ts';
import { callsOver } from '../thread-calls/index.ts';
import { nodeLocal } from './local.ts';
import { type RunPorts, type RunStates, runAndRecord } from './runs.ts';
import { stopTransfers, webRequest } from './web-request.ts';

/** What of a run's ports can be handed to another thread. */
export interface GivenRun extends Pick<RunPorts, 'root' | 'computer' | 'key' | 'remoteName' | 'resolve' | 'only'> {
  stateFile: string;
  lang: Lang;
  /** Somebody may have stopped it before it began. */
  stopReason?: string;
  isDisconnected: boolean;
}

/** A WebDAV server is asked from here. A cloud drive also waits for changes, and stays where it is. */
export type GivenRemote = DavSettings | { concurrency?: number; has: boolean; hasSameContent: boolean };

const dataFolder: string = workerData;
// For the case that this thread is killed.
listFolders(dataFolder);
const texts = loadEnglish().catch(() => {});

let stopReason: string | undefined;
let isDisconnected = false;

const { call, tell } = callsOver(parentPort!, {
  run,
  stop(reason: string, disconnected: boolean) {
    stopReason = reason;
    isDisconnected = disconnected;
    stopTransfers();
  },
});

/** Methods that another thread answers. */
const asked = <Target>(target: string, names: readonly (keyof Target & string)[]): Target =>
  Object.fromEntries(
    names.map((name) => [name, (...args: unknown[]) => call(`${target}.${name}`, ...args)]),
  ) as unknown as Target;

type Changes = Pick<Local, 'isGone' | 'write' | 'flush' | 'trash' | 'remove' | 'move'>;
type Drive = Required<Pick<Remote, 'check' | 'get' | 'put' | 'remove' | 'has' | 'hasSameContent'>>;

/** Whatever changes files waits there for its turn among the windows' own writing. */
function localFor({ root, computer }: GivenRun, identity: string, sources: WeakMap<Upload, unknown[]>): Local {
  const own = nodeLocal(root, computer, identity);
  return {
    ...own,
    ...asked<Changes>('local', ['isGone', 'write', 'flush', 'trash', 'remove', 'move']),
    async walk(only) {
      // Only there is it known where a disk showed, whose empty folder must not pass for a library without files.
      await call('identity');
      const files = await own.walk(only);
      await call('noteFolders', own.shared.folders());
      return files;
    },
    uploader(...source) {
      const upload = own.uploader(...source);
      sources.set(upload, source);
      return upload;
    },
  };
}

function cloudDrive(given: Exclude<GivenRemote, DavSettings>, sources: WeakMap<Upload, unknown[]>): Remote {
  const names = ['check', 'get', 'put', 'remove', 'has', 'hasSameContent'] as const;
  const { has, hasSameContent, ...drive } = asked<Drive>('cloud', names);
  return {
    ...drive,
    concurrency: given.concurrency,
    async walk() {
      await call('cloud.walk');
      const files = new Map<string, RemoteStat>();
      for (;;) {
        const some = await call<[string, RemoteStat][]>('cloud.listed');
        if (some.length === 0) return files;
        for (const [path, stat] of some) files.set(path, stat);
      }
    },
    getWith: (path) => call('cloud.getWith', path),
    putWith: (path, transfer, expected, size) => call('cloud.putWith', path, sources.get(transfer), expected, size),
    ...(given.has && { has }),
    ...(given.hasSameContent && { hasSameContent }),
  };
}

async function run(given: GivenRun) {
  ({ stopReason, isDisconnected } = given);
  await texts;
  useLang(dataFolder, given.lang);
  const sources = new WeakMap<Upload, unknown[]>();
  // The walk fails for the same reason.
  const identity = await call<string>('identity').catch(() => '');
  const states = asked<RunStates>('states', ['read', 'replace', 'undivided', 'last', 'noteRun', 'forget']);
  return runAndRecord({
    ...given,
    states: { ...states, file: given.stateFile },
    onProgress: (progress) => tell('told.onProgress', progress),
    tellWindows: (paths) => tell('told.tellWindows', paths),
    sourceMoved: (...move) => tell('told.sourceMoved', ...move),
    releaseSong: (path) => call('told.releaseSong', path),
    local: localFor(given, identity, sources),
    async remote() {
      const remote = await call<GivenRemote | null>('remote');
      if (!remote) return null;
      return 'url' in remote ? new Dav(webRequest, remote) : cloudDrive(remote, sources);
    },
    isDisconnected: () => isDisconnected,
    stopReason: () => stopReason,
  });
}
