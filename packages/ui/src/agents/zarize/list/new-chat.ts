import { create } from 'zustand';
import { sessionOf } from '../../chat/index.ts';
import { activeChat, startChat } from '../actions.ts';
import { useVibeStore } from './chat-list.ts';
import { EVERYDAY } from './groups.ts';
import { chosenProject } from './projects.ts';

export type PaletteIntent = 'add-project' | 'new-thread-in';

/** What the project palette is open for. */
export const useProjectPalette = create<{ intent?: PaletteIntent }>(() => ({}));

export const openProjectPalette = (intent: PaletteIntent): void => useProjectPalette.setState({ intent });

interface NewChatInputs {
  /** What the list is narrowed to. */
  scope?: string;
  shift: boolean;
  /** The project of the chat on screen. */
  next: string | undefined;
  /** The projects whose folders exist. */
  usable: string[];
}

type NewChatDecision = { action: 'new'; project: string | null } | { action: 'palette'; intent: PaletteIntent };

export function newChatAction({ scope, shift, next, usable }: NewChatInputs): NewChatDecision {
  if (shift) return { action: 'new', project: next ?? null };
  if (scope) return { action: 'new', project: scope === EVERYDAY ? null : scope };
  return usable.length > 1
    ? { action: 'palette', intent: 'new-thread-in' }
    : { action: 'new', project: usable[0] ?? null };
}

/** The command for a new chat, which asks for its project where there is a choice. */
export function askForNewChat(shift: boolean, missing: string[], scope?: string): void {
  const next = chosenProject(sessionOf(activeChat() ?? ''));
  const paths = [...new Set([...useVibeStore.getState().projects.map(({ path }) => path), ...(next ? [next] : [])])];
  const decision = newChatAction({ scope, shift, next, usable: paths.filter((path) => !missing.includes(path)) });
  if (decision.action === 'new') startChat(decision.project);
  else openProjectPalette(decision.intent);
}
