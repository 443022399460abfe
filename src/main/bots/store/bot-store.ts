/*
 * Stores the bots' state on this computer as small JSON files in one folder, with usage rows in
 * monthly files and a separate store for each library. Reads check or complete what they find, so
 * that damaged or partial files mostly fall back to defaults. The stop switch is the exception and
 * fails loudly. The lock file ties two runs together: a start writes it as unclean, quitting marks
 * it clean, and the next start infers a crash from what it finds.
 */
import { writeFile as writeBytes } from 'node:fs/promises';
import { hostname } from 'node:os';
import { join } from 'node:path';
import type { BotStore, PresenceLog, UsageRow, VaultStore } from '@lumivane/ai/bots/ports';
import { BOT_MS, type BotLimits, DEFAULT_HOST_SETTINGS, DEFAULT_LIMITS, type HostSettings } from '@lumivane/core/bots';
import { parseJson, recordOf } from '@lumivane/core/formats';
import { patiently } from '../../regular-files/index.ts';
import { saveFileNow } from '../../save/index.ts';
import {
  appendRows,
  isSafe,
  merge,
  monthFile,
  monthOf,
  monthsIn,
  readJson,
  readRecord,
  readRows,
  readText,
  safe,
  updateJson,
  writeJson,
} from './files.ts';
import { createVaultStore } from './vault-store.ts';

/**
 * 'desk.local' becomes 'desk', and an empty result becomes 'Mac'.
 */
export const machineName = (): string => hostname().replace(/\.local$/, '') || 'Mac';

/**
 * Lays stored values over a copy of the defaults, so the shared defaults cannot be altered. A
 * blank name falls back to the given one, and days are whole and at least one: 2.9 becomes 2 and 0
 * becomes 1.
 */
export function hostSettingsOf(raw: unknown, name = machineName()): HostSettings {
  const settings = merge<HostSettings>({ name, ...structuredClone(DEFAULT_HOST_SETTINGS) }, raw);
  return { ...settings, name: settings.name.trim() || name, auditDays: Math.max(1, Math.floor(settings.auditDays)) };
}

/**
 * `clean` is false from start to quit, and `crashes` carries the times of recent crashes from one
 * run to the next.
 */
interface HostLock {
  pid: number;
  startedAt: number;
  clean: boolean;
  crashes?: number[];
}

function isAlive(pid: unknown): boolean {
  // This process's own number counts as not alive, so a number used again after a restart does not
  // hide a crash.
  if (!Number.isInteger(pid) || (pid as number) <= 0 || pid === process.pid) return false;
  try {
    // Signal 0 sends nothing and only asks whether the process exists. EPERM means that it does
    // but belongs to someone else.
    process.kill(pid as number, 0);
    return true;
  } catch (error) {
    return (error as { code?: string }).code === 'EPERM';
  }
}

function limitsFromEnvironment(): unknown {
  try {
    return JSON.parse(process.env.KQ_BOT_LIMITS ?? 'null');
  } catch {
    return null;
  }
}

/** The bots' state on this computer, in the folder `bots` of the data folder. */
export function createBotStore(folder: string): BotStore {
  const file = (name: string) => join(folder, name);
  const usage = file('usage');
  const vaults = new Map<string, { root: string; store: VaultStore }>();
  let lock: HostLock | undefined;

  const settings = async () => hostSettingsOf(recordOf(await readJson(file('host.json'))).settings);

  return {
    settings,
    async saveSettings(next) {
      // The file also holds the identity, so the old contents are read in the same update and the
      // id and hardware hash are carried over.
      await updateJson(file('host.json'), (old) => {
        const { hostId, hwHash = '' } = recordOf(old);
        // Without it the next start would take a new identity, and every bot would belong to another computer.
        if (typeof hostId !== 'string' || !hostId) throw new Error('host.json has no hostId yet');
        return { hostId, hwHash, settings: hostSettingsOf(next) };
      });
    },
    async acquireLock() {
      const last = recordOf(await readRecord(file('host.lock')));
      const now = Date.now();
      // Only an explicit `false` counts, so a first start without a lock is no crash, and neither
      // is a lock whose process still runs.
      const crashed = last.clean === false && !isAlive(last.pid);
      // Drops times that are malformed, lie in the future after a clock change, or are older than
      // the window.
      const carried = (Array.isArray(last.crashes) ? last.crashes : []).filter(
        (time): time is number => Number.isFinite(time) && time <= now && now - time < BOT_MS.safeWindow,
      );
      const crashes = crashed ? [...carried, now] : carried;
      lock = { pid: process.pid, startedAt: now, clean: false, ...(crashes.length > 0 && { crashes }) };
      // On a full disk the bots work as well. Only a crash of this process may then go unnoticed.
      await writeJson(file('host.lock'), lock).catch(() => {});
      // The carried times stay in the file, but the caller gets them only when this start follows
      // a crash.
      return { crashed, crashes: crashed ? crashes : [] };
    },
    /** At once, since quitting waits for nothing. A lock that could not be released counts as a crash. */
    async releaseLock() {
      try {
        // Keeps the crash times when marking the lock clean, so an orderly quit does not erase
        // them. Without an acquired lock a fresh one is written.
        const held = lock ?? { pid: process.pid, startedAt: Date.now() };
        saveFileNow(file('host.lock'), `${JSON.stringify({ ...held, clean: true })}\n`);
      } catch {}
    },
    async limits() {
      const stored = merge<BotLimits>(structuredClone(DEFAULT_LIMITS), await readJson(file('limits.json')));
      // Later layers win: defaults, then the saved file, then the environment. An unset or
      // malformed variable gives null.
      return merge(stored, limitsFromEnvironment());
    },
    saveLimits: (limits) => writeJson(file('limits.json'), limits),
    presence: {
      async get() {
        const log = recordOf(await readJson(file('presence.json')));
        return typeof log.lastSeen === 'number' && typeof log.online === 'boolean' ? (log as PresenceLog) : null;
      },
      put: (log) => writeJson(file('presence.json'), log),
    },
    stopped: {
      // A missing file means not stopped. Contents without a boolean reject, so damage is never
      // read as permission to work.
      async get() {
        const text = await patiently(() => readText(file('host-state.json')));
        const { stopped } = recordOf(text === null ? { stopped: false } : parseJson(text));
        if (typeof stopped !== 'boolean') throw new Error('host-state.json is damaged');
        return stopped;
      },
      set: (stopped) =>
        writeJson(file('host-state.json'), { stopped }).catch(async (error) => {
          // Only stopping has the fallback below. Failing to lift a stop is reported.
          if (!stopped) throw error;
          // An empty file needs no room, and nobody takes it for a leave to work.
          await writeBytes(file('host-state.json'), '', { flush: true });
        }),
    },
    pushDevices: {
      async get() {
        const devices = await readJson(file('push.json'));
        return Array.isArray(devices) ? [...new Set(devices.filter(isSafe))] : [];
      },
      set: (devices) => writeJson(file('push.json'), [...new Set(devices)]),
    },
    usage: {
      append: (row) => appendRows(monthFile(usage, monthOf(row.at)), [row], { isPassing: true, canWait: true }),
      async list({ since, botId }) {
        // Whole months are read, so rows of the first one may be older than `since` and are
        // filtered out afterwards.
        const months = await monthsIn(usage, since);
        const rows = await Promise.all(months.map((month) => readRows<UsageRow>(monthFile(usage, month))));
        return rows.flat().filter((row) => row.at >= since && (!botId || row.botId === botId));
      },
    },
    // Returns the same store for a key while its root stays the same, and replaces it when the
    // root changes. The days are passed as a function, so a changed setting is picked up without a
    // new store.
    vault({ key, root }) {
      const known = vaults.get(key);
      if (known?.root === root) return known.store;
      const store = createVaultStore(join(folder, 'vaults', safe(key)), root, async () => (await settings()).auditDays);
      vaults.set(key, { root, store });
      return store;
    },
  };
}
