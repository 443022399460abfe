import { LIB_FILE, parseLib } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import type { Vault } from '@lumivane/core/library';
import { useAppStore } from '../../../frame/app/index.ts';
import { dropSetDeletions } from '../set-deletions.ts';
import { useShelfStore } from '../shelf-store.ts';
import { held, holdVault } from './held.ts';
import { migrateGroupsToSets } from './migrate-groups.ts';

/** Reads how the library's sets are nested. A desktop window also turns groups of the older form into sets. */
export async function loadLibFile(vault: Vault): Promise<void> {
  await migrate(vault, await readLibFile(vault));
}

/** The same for a library whose cards are still being read, and which must not be changed before. */
export async function loadLibFileEarly(vault: Vault): Promise<void> {
  void migrate(vault, await readLibFile(vault));
}

async function readLibFile(vault: Vault): Promise<string | null> {
  holdVault(vault);
  const { generation } = held;
  const text = await vault.fs.readText(LIB_FILE).catch(() => null);
  if (held.generation !== generation) return null;
  const data = parseLib(text);
  const before = useShelfStore.getState().data;
  const migratedElsewhere = before.groups.length > 0 && data.groups.length === 0;
  if (migratedElsewhere && held.written !== null && held.written !== text) dropSetDeletions();
  useShelfStore.setState({ data, loaded: true });
  return text;
}

async function migrate(vault: Vault, text: string | null): Promise<void> {
  const isDue = text !== null && parseLib(text).groups.length > 0;
  if (!isDue || held.vault !== vault || held.migration || useAppStore.getState().platform?.shell !== 'desktop') return;
  const migration = vault.read().then(() => migrateGroupsToSets(vault, text));
  held.migration = migration;
  try {
    await migration;
  } catch (error) {
    console.warn(tx('集合集迁移失败，下次打开再试'), error);
  } finally {
    if (held.migration === migration) held.migration = null;
  }
}
