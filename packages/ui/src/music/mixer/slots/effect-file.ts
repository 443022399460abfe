import type { EffectNode } from '@lumivane/core/music';
import { useAppStore } from '../../../frame/app/index.ts';
import { reportMusicError } from '../../session/index.ts';

/** An effect that is made of a file: a recorded response or a trained amp. */
export type FileNode = Extract<EffectNode, { type: 'custom' }>;

export const canPickFile = (): boolean => useAppStore.getState().platform?.music?.deliver !== undefined;

export const withFile = (node: FileNode, path: string): FileNode =>
  node.kind === 'tessik.nam' ? { ...node, assetPath: path } : { ...node, irPath: path };

/** The effect with a file that the user chooses; undefined when none was chosen. */
export async function withPickedFile(node: FileNode): Promise<FileNode | undefined> {
  const kind = node.kind === 'tessik.nam' ? 'amp' : 'ir';
  const picked = await useAppStore.getState().platform?.music?.deliver?.pickFiles(kind).catch(reportMusicError);
  return picked?.[0] ? withFile(node, picked[0]) : undefined;
}
