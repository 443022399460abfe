/*
 * Carries out what the sidebar's list asks of the vault and then brings the readers along. Changes
 * to one source follow the path that the vault returns, while renaming or dissolving a folder goes
 * through followSources, since many paths may change at once. Without a vault the calls do
 * nothing.
 */
import { tx } from '@lumivane/core/i18n';
import type { SourceEntry } from '@lumivane/core/library';
import { cleanErrorText, useAppStore } from '../../frame/app/index.ts';
import { followSource, followSources } from './follow-source.ts';
import { endNaming, toggleFolder } from './sidebar-state.ts';

/** For a name field of the list: closes it and does what the name was for. */
export const nameSomething =
  (work: (name: string) => Promise<unknown>) =>
  (name: string | null): void => {
    endNaming();
    // Null means that no name was given, so only the field closes.
    if (name !== null) void orSay(() => work(name));
  };

export async function orSay(work: () => Promise<unknown>): Promise<void> {
  try {
    await work();
  } catch (error) {
    useAppStore.getState().showToast(cleanErrorText(error));
  }
}

export async function createFolder(set: string, name: string, parent: string): Promise<void> {
  await useAppStore.getState().vault?.createSourceFolder(set, name, parent || undefined);
  // Passing false opens the parent, so that the new folder can be seen in it.
  if (parent) toggleFolder(set, parent, false);
}

export const renameFolder = (set: string, folder: string, name: string): Promise<void> =>
  followSources(set, async () => useAppStore.getState().vault?.renameSourceFolder(set, folder, name));

export async function dissolveFolder(set: string, folder: string): Promise<void> {
  const { vault, showToast } = useAppStore.getState();
  await followSources(set, async () => vault?.deleteSourceFolder(set, folder));
  // The vault may leave the folder in place without throwing, so its list is read again afterwards
  // to tell the user.
  if (vault?.sets.get(set)?.folders.includes(folder)) showToast(tx('文件夹还在：里面有文件和上一层的重名，请先改名'));
}

export async function renameSource({ set, path }: SourceEntry, name: string): Promise<void> {
  const renamed = await useAppStore.getState().vault?.renameSource(set, path, name);
  if (renamed) followSource(set, path, renamed.path);
}

export async function moveToFolder({ set, path }: SourceEntry, folder: string): Promise<void> {
  const moved = await useAppStore.getState().vault?.moveSource(set, path, folder || undefined);
  if (moved) followSource(set, path, moved.path);
}
