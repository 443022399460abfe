import { baseName } from '@lumivane/core/library';
import { useAppStore } from '../../frame/app/index.ts';
import { parseLibraryArg } from '../pane-tabs/index.ts';

/** Boards whose file is getting another name; their tabs wait for it. */
export const renaming = new Set<string>();

/** None for an `arg` that names no board's file. */
export const boardFile = (arg: string | undefined) =>
  /\.inkcanvas$/i.test(arg ?? '') ? parseLibraryArg(arg) : undefined;

export const boardTitle = (arg: string): string => baseName(arg).replace(/\.inkcanvas$/i, '');

/** What a board's file is called by now that it has moved. */
export function movedBoard(arg = ''): string | undefined {
  const now = useAppStore.getState().vault?.movedTo(arg) ?? arg;
  return now !== arg && boardExists(now) ? now : undefined;
}

export function boardExists(arg: string | undefined): boolean {
  const { vault } = useAppStore.getState();
  if (!vault) return true;
  return boardFile(arg) !== undefined && (renaming.has(arg!) || !vault.lacks(arg!));
}
