import { create } from 'zustand';
import { sessionOf, useChatStore } from '../state/index.ts';

export interface RewindUndo {
  /** What was done. */
  label: string;
  /** It came to no good end. */
  warns?: boolean;
  /** What the rewind has put into the composer. */
  text?: string;
  /** After a refusal nothing has changed, and the undo is still offered. */
  run(): Promise<void>;
}

/** By conversation, its last rewind in this page, until it goes on. */
export const rewindUndos = create<Record<string, RewindUndo | undefined>>(() => ({}));

export function offerRewindUndo(key: string, undo: RewindUndo): void {
  rewindUndos.setState({ [key]: undo });
  const { engine, harness, project } = sessionOf(key);
  const stop = useChatStore.subscribe(() => {
    const isCurrent = rewindUndos.getState()[key] === undo;
    const now = sessionOf(key);
    const isSame = now.engine === engine && now.harness?.shell === harness?.shell && now.project === project;
    // After a transfer, from whichever window, it would bring back a session of the other shell, and after the end of a
    // working copy one that lies in its folder.
    if (isCurrent && !now.running && isSame) return;
    stop();
    if (isCurrent) withdrawRewindUndo(key);
  });
}

export const withdrawRewindUndo = (key: string): void => rewindUndos.setState({ [key]: undefined });
