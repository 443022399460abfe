import { resolve } from 'node:path';
import type { PermCall, PermCard } from '@lumivane/ai/guard';
import { stripVerbatim } from '../processes/index.ts';

export interface Gated {
  call: PermCall;
  card: PermCard;
}

export const gated = (tool: string, input: PermCall['input'], title: string, detail: string): Gated => ({
  call: { tool, input },
  card: { tool, title, detail },
});

export const clip = (text: string, most: number): string => (text.length > most ? `${text.slice(0, most)}…` : text);

/** The guard takes paths from the project's root, but the model chooses where a command runs. */
export function folderChange(cwd: string, root?: string): string {
  const folder = stripVerbatim(cwd);
  const isRoot = !folder || (root && resolve(root, folder) === resolve(root));
  return isRoot ? '' : `cd '${folder.replaceAll("'", "'\\''")}' && `;
}
