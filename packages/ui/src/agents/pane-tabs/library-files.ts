import { tx } from '@lumivane/core/i18n';
import type { Vault } from '@lumivane/core/library';
import { useAppStore } from '../../frame/app/index.ts';

/** The `arg` of a tab that shows a source; it is also the file's path in the library. */
export const libraryArg = (set: string, path: string): string => `${set}/${path}`;

/** None for an `arg` that names no source. */
export function parseLibraryArg(arg: string | undefined): { set: string; path: string } | undefined {
  const [, set, path] = /^([^/]+)\/(sources\/.+)$/.exec(arg ?? '') ?? [];
  return set && path && !arg!.split(/[\\/]/).includes('..') ? { set, path } : undefined;
}

/** Known by a mark, so that the user may rename it. Where two devices each made one, the older holds. */
export const existingChatNotesSet = (vault: Vault): string | undefined =>
  [...vault.sets.values()]
    .filter(({ meta }) => meta.chatNotes === true)
    .sort((a, b) => a.meta.created.localeCompare(b.meta.created))[0]?.id;

let creating: Promise<string> | undefined;

/** The id of the set that holds the conversations' quick notes and whiteboards, made when missing. */
export async function chatNotesSet(): Promise<string> {
  const { vault } = useAppStore.getState();
  if (!vault) throw new Error(tx('还没打开书库'));
  await vault.readOutline();
  const existing = existingChatNotesSet(vault);
  if (existing) {
    // A new file must not take a name that the set's cards cite.
    await vault.read(existing);
    return existing;
  }
  creating ??= vault
    .createSet(tx('对话笔记'), { chatNotes: true })
    .then(({ id }) => id)
    .finally(() => {
      creating = undefined;
    });
  return creating;
}
