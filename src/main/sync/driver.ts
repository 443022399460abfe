import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import {
  CLOUD_IDS,
  type SyncProgress,
  type SyncResolve,
  type SyncSettingsChange,
  type SyncStatus,
} from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { liesOn, statusOf } from '@lumivane/core/sync';
import { throttled } from '../throttled/index.ts';
import type { CloudAccess } from './cloud-access.ts';
import { countConflicts } from './folders.ts';
import { nodeLocal } from './local.ts';
import { chosenPlace, type PlacePorts } from './place.ts';
import { runAndRecord } from './runs.ts';
import { PASSWORD_FILE } from './secrets.ts';
import { deviceName, settingsIn } from './settings.ts';
import { stateFile } from './state-file.ts';
import { afterBurst, changeWatch, singleTimer } from './timers.ts';

export interface DriverPorts extends PlacePorts {
  dataFolder: string;
  /** An id that no other computer has. */
  computer?(): Promise<string>;
  /** The user's library while its folder can't be found. */
  missingRoot(): string | undefined;
  tellWindows(paths: string[]): void;
  sourceMoved?(set: string, from: string, to: string): void;
  releaseSong?(path: string): Promise<void>;
  /** Does a run, on this thread unless it is given. */
  run?: typeof runAndRecord;
  /** Cuts off the files that are on their way. */
  stopTransfers(): void;
}

const AFTER_CHANGES = { webdav: { quiet: 30_000, longest: 60_000 }, cloud: { quiet: 5000, longest: 15_000 } };
const QUEUED_DELAY = 1000;
const RETRY_DELAY = 900_000;
const PROGRESS_PERIOD = 200;
/** How long the changes of other devices may wait while somebody writes here. */
const WHOLE_EVERY = 300_000;
/** Somebody waits for the library that they have chosen. */
const LONGEST_LOOK = 15_000;

/** Decides when to run, and keeps settings, sign-in flags and status. Only runs, tests and the watch decrypt. */
export function createDriver(ports: DriverPorts) {
  const { settings, secrets, clouds, changed } = ports;
  const place = chosenPlace(ports);
  const { isConfigured, isAutomatic, stateKey, markRefused } = place;
  const states = stateFile(join(ports.dataFolder, 'sync-state.json'));
  let current: {
    key: string;
    progress: SyncProgress;
    isDisconnected?: boolean;
    stopReason?: string;
    onStop?(): void;
  } | null = null;
  let isQueued = false;
  /** Folders at the library's top with edits since the last run began; the empty name stands for any. */
  let edited = new Set<string>();
  /** When the last run over the whole library began that has succeeded. */
  let whole: { key: string; at: number } | undefined;

  const runQuietly = () => void syncNow().catch(() => {});
  const runQueued = singleTimer(runQuietly);
  const retry = singleTimer(runQuietly);
  const runAfterBurst = afterBurst(() => {
    if (isAutomatic()) void syncNow({ isEdit: true }).catch(() => {});
  });
  const progressed = throttled(changed, PROGRESS_PERIOD);
  const watch = changeWatch({
    remote() {
      const { provider, folder } = settings.read();
      return provider !== 'webdav' && isAutomatic() ? clouds.remote(provider, folder) : null;
    },
    onChange: runQuietly,
    onBadSecret() {
      markRefused(settings.read(), true);
      progressed();
    },
  });

  /** The next run looks there. */
  function noteEdits(paths: readonly string[]): void {
    for (const path of paths) edited.add(path.slice(0, Math.max(0, path.indexOf('/'))));
  }

  /** Where to look after an edit. Now and then, and when in doubt, that is everywhere. */
  function foldersToSync(key: string): string[] | undefined {
    const since = Date.now() - (whole?.key === key ? whole.at : 0);
    const isKnown = edited.size > 0 && !edited.has('') && since >= 0 && since < WHOLE_EVERY;
    return isKnown ? [...edited] : undefined;
  }

  async function run(own: NonNullable<typeof current>, isEdit: boolean, resolve?: SyncResolve): Promise<void> {
    const [chosen, root, start] = [settings.read(), ports.root(), Date.now()];
    const only = isEdit ? foldersToSync(own.key) : undefined;
    edited = new Set();
    const lastWhole = whole;
    whole = undefined;
    const result = await (ports.run ?? runAndRecord)({
      states,
      root,
      computer: await ports.computer?.(),
      key: own.key,
      remoteName: chosen.provider === 'webdav' ? tx('网盘') : clouds.name(chosen.provider),
      resolve,
      only,
      async remote() {
        const path = ports.missingRoot();
        if (path) throw new Error(tx('找不到书库文件夹 {path}，这次先不同步。它所在的磁盘接上了吗？', { path }));
        const remote = await place.remote(chosen);
        return stateKey() === own.key ? remote : null;
      },
      isDisconnected: () => own.isDisconnected === true,
      stopReason: () => own.stopReason,
      onStop: (changed) => void Object.assign(own, { onStop: changed }),
      onProgress(progress) {
        own.progress = progress;
        progressed();
      },
      tellWindows: (paths) => paths.length > 0 && ports.root() === root && ports.tellWindows(paths),
      sourceMoved: ports.sourceMoved,
      releaseSong: ports.releaseSong,
    }).catch((error) => {
      const status = statusOf(error);
      if (status === 401 && !own.isDisconnected && stateKey() === own.key) markRefused(chosen, true);
      if (status === 429 || status === 503) retry(RETRY_DELAY);
      throw error;
    });
    if (!result) isQueued = true;
    else {
      markRefused(chosen, false);
      if (result.limited) retry(RETRY_DELAY);
      else whole = only ? lastWhole : { key: own.key, at: start };
      if (settings.read().provider !== 'webdav' && isAutomatic()) watch.start();
    }
  }

  /** Resolves when the run has ended, or at once during another, after which one more follows. */
  async function syncNow({ resolve, isEdit = false }: { resolve?: SyncResolve; isEdit?: boolean } = {}): Promise<void> {
    if (!isConfigured()) throw new Error(tx('还没有设置网盘'));
    if (current) {
      isQueued = true;
      return;
    }
    current = { key: stateKey(), progress: { phase: 'scan', done: 0, total: 0 } };
    try {
      changed();
      await run(current, isEdit, resolve === 'restore' || resolve === 'delete' ? resolve : undefined);
    } finally {
      current = null;
      changed();
      if (isQueued) runQueued(QUEUED_DELAY);
      isQueued = false;
    }
  }

  /** Ends the run under way, also in the middle of a long transfer. What it has done stays, and the next one goes on. */
  function stop(reason: string): void {
    if (!current) return;
    current.stopReason = reason;
    isQueued = false;
    ports.stopTransfers();
    current.onStop?.();
  }

  function disconnectRun(key: string): void {
    if (current?.key !== key) return;
    current.isDisconnected = true;
    stop(tx('已断开连接，同步停下了'));
  }

  return {
    syncNow,
    isConfigured,
    /**
     * Whether a library has synced with the place that is set now: this device remembers what its folder says, or the
     * drive holds what that names. A drive that doesn't answer proves nothing.
     */
    async knows(root: string): Promise<boolean> {
      const left = await nodeLocal(root)
        .memory.read()
        .catch(() => null);
      if (!left) return false;
      const remembers = ([key, time]: [string, number?]) => key.endsWith(stateKey('')) && time === left.state.time;
      if ((await states.memories()).some(remembers)) return true;
      const compared = place
        .remote()
        .then((remote) => liesOn(remote, left.state))
        .catch(() => false);
      return Promise.race([compared, sleep(LONGEST_LOOK, false, { ref: false })]);
    },
    /** Ends automatic runs before a library opens that isn't to join the drive. They go on when the present one is back. */
    leaveOut(root: string): void {
      const { auto, resumesIn } = settings.read();
      const present = auto ? stateKey(ports.missingRoot()) : resumesIn;
      settings.change({ auto: false, resumesIn: present === stateKey(root) ? undefined : present });
      watch.stop();
      changed();
    },
    libraryChosen(root: string): void {
      if (settings.read().resumesIn !== stateKey(root)) return;
      settings.change({ auto: true, resumesIn: undefined });
      changed();
      runQuietly();
    },
    syncing: (): boolean => current !== null,
    cancel: (): void => stop(tx('同步停下了。已经传好的都在，下次从这里接着来')),

    noteEdits,

    /** After an edit of these files, or of any. */
    syncSoon(paths: readonly string[] = ['']): void {
      noteEdits(paths);
      if (isAutomatic()) runAfterBurst(AFTER_CHANGES[settings.read().provider === 'webdav' ? 'webdav' : 'cloud']);
    },

    /** An automatic run, when the last one ended so many milliseconds ago; else when the periodic one is due. */
    async syncAutomatically(age = settings.read().everyMin * 60_000): Promise<void> {
      if (!isAutomatic()) return;
      const since = Date.now() - (whole?.key === stateKey() ? whole.at : ((await states.last(stateKey()))?.time ?? 0));
      // A last run in the future means that the clock was set back.
      if (!current && (since < 0 || since >= age)) runQuietly();
    },

    async status(): Promise<SyncStatus> {
      // Taken first: a run that is reported as ended must have its `last` in the file.
      const progress = current?.progress ?? null;
      const [last, conflictCount] = await Promise.all([states.last(stateKey()), countConflicts(ports.root())]);
      const stored = settings.read();
      const { provider, url, user, folder, auto, everyMin } = stored;
      return {
        ...{ provider, url, user, folder, auto, everyMin },
        clouds: Object.fromEntries(CLOUD_IDS.map((id) => [id, place.cloudStatus(id)])) as SyncStatus['clouds'],
        hasPassword: secrets.has(PASSWORD_FILE),
        authFailed: provider === 'webdav' && Boolean(stored.davFailed),
        device: deviceName(stored),
        running: progress !== null,
        progress,
        last,
        conflictCount,
      };
    },

    async configure({ password, ...change }: SyncSettingsChange): Promise<void> {
      if (password) await secrets.savePassword(password);
      const [before, given] = [settings.read(), settingsIn(change)];
      const isNewAccount = password || given.url !== undefined || given.user !== undefined;
      settings.change({
        ...given,
        ...(isNewAccount && { davFailed: undefined }),
        ...(given.auto !== undefined && { resumesIn: undefined }),
      });
      const { provider, folder, auto } = settings.read();
      if (folder !== before.folder) clouds.forget();
      if (provider !== before.provider || folder !== before.folder || !auto) watch.stop();
      changed();
      if (provider !== 'webdav' && isAutomatic() && !watch.wasStarted()) runQuietly();
    },

    async disconnect(): Promise<void> {
      const [{ provider, folder }, key] = [settings.read(), stateKey()];
      disconnectRun(key);
      if (provider === 'webdav') await secrets.savePassword('');
      else {
        watch.stop();
        await clouds
          .remote(provider, folder)
          .then((remote) => remote.revoke?.())
          .catch(() => {});
        await secrets.saveToken(provider, '');
        clouds.forget();
        settings.changeCloud(provider, { account: null, expired: false, expiresAt: undefined });
      }
      disconnectRun(key);
      await states.forget(key);
      changed();
    },

    async cloudConnect(...[id, client]: Parameters<CloudAccess['connect']>): Promise<void> {
      await clouds.connect(id, client);
      watch.stop();
      settings.change({ provider: id });
      changed();
      runQuietly();
    },
    test: place.test,
    cancelLogin: (): void => clouds.cancel(),
  };
}

export type Driver = ReturnType<typeof createDriver>;
