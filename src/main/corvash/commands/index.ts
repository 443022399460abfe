// A shell's own slash commands and skills: the menu behind `/`, and the form in which the shell wants one written.
import type { CmdEntry, ShellId } from '@lumivane/core/channels';

export { codexSkillsToCommands, mergeCommands, scanClaudeCommands } from './sources.ts';

const MOST_LISTS = 64;

/** The oldest comes first. */
const lists = new Map<string, CmdEntry[]>();
const keyOf = (shell: ShellId, root: string) => `${shell}\0${root}`;

export function rememberCommands(shell: ShellId, root: string, list: CmdEntry[]): void {
  const key = keyOf(shell, root);
  lists.delete(key);
  lists.set(key, list);
  if (lists.size > MOST_LISTS) lists.delete(lists.keys().next().value!);
}

/** Known once a page has fetched the menu for exactly this spelling of the root. */
export const recallCommands = (shell: ShellId, root: string): CmdEntry[] | undefined => lists.get(keyOf(shell, root));

export const publicCommands = (list: CmdEntry[]): CmdEntry[] => list.map(({ invoke: _, ...entry }) => entry);

export const expandSlash = (text: string, list?: CmdEntry[]): string =>
  text.replace(/^\/([^\s/]+)(?!\S)/, (typed, name) => list?.find((entry) => entry.name === name)?.invoke ?? typed);
