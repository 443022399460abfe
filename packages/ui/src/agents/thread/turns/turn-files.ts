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

/** What turns have changed whose messages were taken back, or are on another branch. */
export async function filesNotShown(sessionKey: string): Promise<{ turns: string[]; files: ChangedFile[] }> {
  const shown = sessionOf(sessionKey).messages.flatMap(({ cp }) => cp ?? []);
  const turns = (await agentBridge()?.otherTurns(sessionKey, shown)) ?? [];
  return { turns, files: await filesOfTurns(sessionKey, turns) };
}

/** The files that these turns changed, each as it was before the first of them. */
export async function filesOfTurns(sessionKey: string, turns: string[]): Promise<ChangedFile[]> {
  const lists = await Promise.all(turns.map((turn) => agentBridge()?.turnFiles(sessionKey, turn) ?? []));
  return [...Map.groupBy(lists.flat(), ({ path }) => path).values()].map(([earliest]) => earliest!);
}
