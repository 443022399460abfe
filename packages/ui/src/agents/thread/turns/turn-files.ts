import type { ChangedFile } from '@lumivane/core/channels';
import { create } from 'zustand';
import { sessionOf } from '../../chat/index.ts';
import { agentBridge } from '../place.ts';

/** Counts the rewinds of files, after which what was known of a turn's files no longer holds. */
export const useRewindCount = create(() => 0);

/** The id of a turn and of all after it. */
export function turnsFrom(sessionKey: string, turn: string): string[] {
  const turns = sessionOf(sessionKey).messages.flatMap(({ role, cp }) => (role === 'user' && cp ? cp : []));
  return turns.includes(turn) ? turns.slice(turns.indexOf(turn)) : [turn];
}

/** The files that these turns changed, each as it was before the first of them, or only those that a rewind restores. */
export async function filesOfTurns(sessionKey: string, turns: string[], toRestore = false): Promise<ChangedFile[]> {
  const lists = await Promise.all(turns.map((turn) => agentBridge()?.turnFiles(sessionKey, turn) ?? []));
  const files = lists.flat().filter(({ byCommand }) => !(toRestore && byCommand));
  return [...Map.groupBy(files, ({ path }) => path).values()].map(([earliest]) => earliest!);
}

export interface Restorable {
  turns: string[];
  /** Somebody else's changes to an `edited` one would be lost too. */
  files: (ChangedFile & { edited: boolean })[];
}

export async function restorable(sessionKey: string, turns: string[]): Promise<Restorable> {
  const files = await filesOfTurns(sessionKey, turns, true);
  const edited = files.length > 0 ? await agentBridge()?.editedFiles(sessionKey, turns) : [];
  return { turns, files: files.map((file) => ({ ...file, edited: edited?.includes(file.path) ?? false })) };
}

/** Of turns whose messages were taken back, or are on another branch. */
export async function restorableElsewhere(sessionKey: string): Promise<Restorable> {
  const shown = sessionOf(sessionKey).messages.flatMap(({ cp }) => cp ?? []);
  return restorable(sessionKey, (await agentBridge()?.otherTurns(sessionKey, shown)) ?? []);
}
