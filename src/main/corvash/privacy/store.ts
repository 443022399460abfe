/*
 * Keeps one flag and one optional text as JSON in a single file. Reads and writes pass through the
 * same filter, so a stored value of the wrong kind is dropped instead of handed on. A change is
 * merged into what the file holds at that moment, and the result replaces it whole.
 */
import { mkdirSync, readFileSync } from 'node:fs';
import { dirname } from 'node:path';
import type { PrivacySettings } from '@lumivane/core/channels';
import { isRecord } from '@lumivane/core/formats';
import { readForChange } from '../../records/index.ts';
import { saveFileNow } from '../../save/index.ts';

const isKey = (value: unknown): value is string => typeof value === 'string' && /^[^\0\r\n]{1,200}$/.test(value);

const settingsOf = (block: unknown, local: unknown): PrivacySettings => ({
  block: block === true,
  ...(isKey(local) && { local }),
});

export function readPrivacySettings(file: string): PrivacySettings {
  try {
    const { block, local } = JSON.parse(readFileSync(file, 'utf8'));
    return settingsOf(block, local);
  } catch {
    return { block: false };
  }
}

/** Reads the file each time, so that it follows a change made by hand. */
export const createPrivacyStore = (file: string) => ({
  get: (): PrivacySettings => readPrivacySettings(file),

  /** What is not valid leaves its setting as it is. */
  set({ block, local }: { block?: unknown; local?: unknown }): PrivacySettings {
    const settingsIn = (stored: unknown) => (isRecord(stored) ? settingsOf(stored.block, stored.local) : undefined);
    const now = readForChange(file, settingsIn) ?? { block: false };
    // A null passes here but fails `isKey` in `settingsOf`, which clears a stored `local`.
    // Undefined or a malformed text keeps the old one.
    const changesModel = isKey(local) || local === null || local === '';
    const settings = settingsOf(typeof block === 'boolean' ? block : now.block, changesModel ? local : now.local);
    mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
    saveFileNow(file, JSON.stringify(settings, null, 1), { mode: 0o600 });
    return settings;
  },
});
