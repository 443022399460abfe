import { statSync } from 'node:fs';
import type { ShellId, ShellInfo } from '@lumivane/core/channels';
import { isRecord } from '@lumivane/core/formats';
import { readRecord, writeRecord } from '../../records/index.ts';

export const RECHECK_MS = 600_000;

export const shouldRecheck = (last: number, now = Date.now(), interval = RECHECK_MS): boolean => now - last >= interval;

interface Entry {
  info: ShellInfo;
  mtimeMs: number;
  size: number;
  /** Everything else that the result depends on. */
  salt: string;
  /** When it was really detected. */
  at: number;
}

function stampOf(path: string | undefined) {
  try {
    const { mtimeMs, size } = statSync(path ?? '');
    return { mtimeMs, size };
  } catch {
    return undefined;
  }
}

/** Pages show these fields as they are, and a damaged entry would stay for as long as its executable does. */
const isSound = ({ state, name, version, recommended = '', badges = [] }: ShellInfo) =>
  (state === 'ok' || state === 'old') &&
  Array.isArray(badges) &&
  [name, version ?? '', recommended, ...badges].every((text) => typeof text === 'string');

/** Usable results across restarts, each for as long as its executable is unchanged. */
export function createDetectCache(file: string) {
  function read(): Record<ShellId, Partial<Entry> | null> {
    const { v, shells } = readRecord(file) ?? {};
    return v === 2 && isRecord(shells) ? (shells as Record<ShellId, Entry>) : {};
  }

  return {
    get(id: ShellId, salt: string): Pick<Entry, 'info' | 'at'> | undefined {
      const { info, at = 0, ...stored } = read()[id] ?? {};
      const stamp = info?.id === id && stored.salt === salt && isSound(info) && at <= Date.now() && stampOf(info.path);
      return stamp && stamp.mtimeMs === stored.mtimeMs && stamp.size === stored.size ? { info, at } : undefined;
    },
    set(info: ShellInfo, salt: string, at = Date.now()): void {
      const { [info.id]: former, ...shells } = read();
      const stamp = (info.state === 'ok' || info.state === 'old') && stampOf(info.path);
      if (stamp) shells[info.id] = { info, ...stamp, salt, at };
      try {
        if (stamp || former) writeRecord(file, { v: 2, shells });
      } catch {
        // It costs one more detection.
      }
    },
  };
}
