// What the user sets for each shell: its executable, its configuration folder, and variables that are no secrets.
import { mkdirSync } from 'node:fs';
import { resolve } from 'node:path';
import type { KvSaveResult, KvShellSettings, ShellId } from '@lumivane/core/channels';
import { isRecord } from '@lumivane/core/formats';
import { readForChange, readRecord, writeRecord } from '../../records/index.ts';
import { cleanPath, sanitizeEnv, settingsOf, validateSettings } from './checks.ts';

/** What the settings add to the environment of a shell's children. */
export const runEnv = ({ env, configDir }: KvShellSettings = {}, configEnv?: string): Record<string, string> => ({
  ...env,
  ...(configEnv && configDir && { [configEnv]: configDir }),
});

export const settingsFingerprint = ({ bin = '', configDir = '', env = {} }: KvShellSettings = {}): string =>
  JSON.stringify([bin, configDir, Object.entries(env).sort(([a], [b]) => (a < b ? -1 : 1))]);

/** Codex refuses to start with a folder that is not there. One that can't be made is refused like any other. */
function makeConfigDir({ settings, rejected }: KvSaveResult): void {
  try {
    if (settings.configDir) mkdirSync(settings.configDir, { recursive: true, mode: 0o700 });
  } catch {
    delete settings.configDir;
    rejected.splice(rejected[0]?.field === 'bin' ? 1 : 0, 0, { field: 'configDir', reason: 'missing' });
  }
}

export type ShellSettingsStore = ReturnType<typeof createShellSettings>;

export function createShellSettings(
  file: string,
  metaOf: (id: ShellId) => { configEnv?: string } | undefined,
  platform?: string,
) {
  const shellsOf = (stored: unknown) => (isRecord(stored) && isRecord(stored.shells) ? stored.shells : undefined);

  /** Variables are checked again, since the file may have been edited. A path that is gone shows in detection. */
  function read(shells = shellsOf(readRecord(file))): Map<ShellId, KvShellSettings> {
    const table = new Map<ShellId, KvShellSettings>();
    for (const [id, entry] of Object.entries(shells ?? {})) {
      const { bin, configDir, env } = Object(entry);
      const folder = metaOf(id)?.configEnv ? cleanPath(configDir) : '';
      const settings = settingsOf(cleanPath(bin), folder, sanitizeEnv(env).env);
      if (Object.keys(settings).length > 0) table.set(id, settings);
    }
    return table;
  }

  return {
    all: (): Record<ShellId, KvShellSettings> => Object.fromEntries(read()),
    get: (id: ShellId): KvShellSettings => read().get(id) ?? {},
    /** `input` is all of the shell's settings: nothing is carried over. */
    set(id: ShellId, input: KvShellSettings, configEnv = metaOf(id)?.configEnv): KvSaveResult {
      const result = validateSettings(input, { configEnv, platform });
      makeConfigDir(result);
      const table = read(readForChange(file, shellsOf) ?? {});
      if (Object.keys(result.settings).length > 0) table.set(id, result.settings);
      else table.delete(id);
      writeRecord(file, { shells: Object.fromEntries(table) }, 1);
      return result;
    },
  };
}

/** Lets one chat at a time run with a configured folder. The shell's own default folder is never locked. */
export function createDirLock() {
  const holders = new Map<string, string>();
  return {
    acquire(folder: string | undefined, owner: string): { ok: true; release(): void } | { ok: false; by: string } {
      if (!folder) return { ok: true, release() {} };
      const key = resolve(folder);
      const by = holders.get(key) ?? owner;
      if (by !== owner) return { ok: false, by };
      holders.set(key, owner);
      return { ok: true, release: () => void (holders.get(key) === owner && holders.delete(key)) };
    },
    holder: (folder: string): string | undefined => holders.get(resolve(folder)),
  };
}
