/*
 * Runs the interop exports one after the other and imports USTX files, with both outcomes kept in
 * one result store. An export takes its steps from `interopExports`, calls the project for each,
 * and publishes the collected files only at the end; progress is published on the way. Work is
 * tied to the project that was open at the start, and a result is dropped if another one is open
 * when it arrives.
 */
import { tx } from '@lumivane/core/i18n';
import { PROJECT_ROW, TessikError } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { create } from 'zustand';
import { currentProject, reportMusicError } from '../session/index.ts';
import { type InteropFormat, useProducePanel } from '../state/index.ts';
import { interopExports } from './exports.ts';

export interface InteropReply {
  files: { format: InteropFormat; ok: boolean; path?: string; message?: string; clips?: boolean }[];
  imported?: { trackIds?: string[]; notes?: number; issues?: { message: string }[] };
  importedFrom?: string;
}

/** What became of the last export; `path` is the song's. */
export const useInteropResult = create<{ path: string; reply: InteropReply | null; progress: number }>()(() => ({
  path: '',
  reply: null,
  progress: 0,
}));

/**
 * Cuts the last separator and what follows, with either kind of slash: "/songs/rain/a.b" gives
 * "/songs/rain".
 */
export const projectFolder = ({ path }: ProjectClient): string => path.replace(/[/\\][^/\\]*$/, '');

/**
 * An empty title counts as none, hence `||`.
 */
export const songTitle = ({ mirror }: ProjectClient): string =>
  mirror.getRow('project', PROJECT_ROW)?.metadata.title || tx('未命名工程');

let running: AbortController | null = null;
export const cancelInterop = (): void => running?.abort();

/** Writes the chosen formats one by one. One that fails doesn't keep the others back. */
export async function exportInterop(): Promise<void> {
  const project = currentProject();
  const { interop, interopBusy } = useProducePanel.getState();
  if (!project || interopBusy) return;
  const controller = new AbortController();
  const { signal } = controller;
  running = controller;
  useProducePanel.setState({ interopBusy: true });
  useInteropResult.setState({ path: project.path, reply: null, progress: 0 });
  // Worked out once before the first wait, so changes to the form during the export don't affect
  // it.
  const steps = interopExports(interop, projectFolder(project), songTitle(project));
  const files: InteropReply['files'] = [];
  for (const [index, { format, method, params }] of steps.entries()) {
    if (signal.aborted) break;
    // Each file has an equal share: half of the second of four files gives (1 + 0.5) / 4 = 0.375.
    const onProgress = ({ fraction }: { fraction: number }) =>
      useInteropResult.setState({ progress: (index + fraction) / steps.length });
    try {
      const reply = await project.call(method, params, { signal, onProgress });
      files.push({ format, ok: true, ...reply });
    } catch (error) {
      // A call that ends in an error after cancelling is no failure of its format, so it isn't
      // listed. Files finished before that stay in the result.
      if (signal.aborted) break;
      files.push({ format, ok: false, message: error instanceof TessikError ? error.message : String(error) });
    }
  }
  useProducePanel.setState({ interopBusy: false });
  // With no file finished or failed, as after an early cancel, the reply stays null.
  if (currentProject() === project && files.length > 0) useInteropResult.setState({ reply: { files } });
}

/** Adds the vocal tracks of a USTX file that the user chooses. */
export async function importUstx(pick: () => Promise<string[]>): Promise<void> {
  const project = currentProject();
  if (!project) return;
  try {
    const [path] = await pick();
    // Choosing nothing gives an empty list and ends this without a message.
    if (!path) return;
    const imported = await project.importUstx(path, 'human');
    // The import itself has already gone into `project`; only the report is withheld when another
    // song is open.
    if (currentProject() === project)
      useInteropResult.setState({ path: project.path, reply: { files: [], imported, importedFrom: path } });
  } catch (error) {
    reportMusicError(error);
  }
}
