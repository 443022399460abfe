/*
 * Holds the state of the Notion import outside any component, so that an import goes on while its
 * dialog is hidden. `startImport` sets `running`, merges progress into it and finally replaces it
 * with a result or an error.
 */
import type { NotionImportResult, NotionPick, NotionProgress } from '@lumivane/core/channels';
import { create } from 'zustand';
import { type AppState, cleanErrorText, useAppStore } from '../../frame/app/index.ts';

interface NotionImportState {
  open: boolean;
  /** Present while an import runs, also when its dialog is hidden. */
  running?: { progress?: NotionProgress; stopping?: boolean };
  result?: NotionImportResult;
  error?: string;
}

export const useNotionImport = create<NotionImportState>(() => ({ open: false }));

/** Absent on a phone: the import writes the library and runs long. */
export const notionBridge = ({ platform }: AppState = useAppStore.getState()) =>
  platform?.viaRemote ? undefined : platform?.agent?.mcp?.notion;

export const openNotionImport = (): void => useNotionImport.setState({ open: true });

/**
 * Leaves `running` alone: closing hides an import but does not stop it.
 */
export const closeNotionImport = (): void =>
  useNotionImport.setState({ open: false, result: undefined, error: undefined });

/** The dialog shows again when it has ended. */
export async function startImport(picks: NotionPick[]): Promise<void> {
  const notion = notionBridge();
  if (!notion) return;
  useNotionImport.setState({ running: {}, error: undefined });
  // Spreads the former state, so that a progress message does not undo `stopping`.
  const unsubscribe = notion.onProgress((progress) =>
    useNotionImport.setState(({ running }) => ({ running: { ...running, progress } })),
  );
  // Both endings become plain values, so the lines below also run after a failure.
  const outcome = await notion.start(picks).then(
    (result) => ({ result }),
    (error) => ({ error: cleanErrorText(error) }),
  );
  unsubscribe();
  useNotionImport.setState({ ...outcome, open: true, running: undefined });
}

export function stopImport(): void {
  // Without a running import this stays undefined, so a late click cannot bring the progress view
  // back.
  useNotionImport.setState(({ running }) => ({ running: running && { ...running, stopping: true } }));
  void notionBridge()?.cancel();
}
