import type { Flow, Lyric } from '@lumivane/core/music';
import type { NoteColumns } from './columns.ts';
import { type FreeNote, freeNote, type RollIntent } from './intents.ts';

interface CopiedNote {
  /** From the first of the copied notes. */
  dt: number;
  dur: number;
  pitch?: number;
  vel: number;
  rap?: boolean;
  lyric: Lyric | null;
  flow?: Flow;
}

const MARKER = 'lumivane-notes';
/** Each page has its own, so that another window's copy is not taken for this one's. */
const OWN_MARKER = `${MARKER}-${crypto.randomUUID().slice(0, 8)}`;

let copied: readonly CopiedNote[] = [];

export const hasCopiedNotes = (): boolean => copied.length > 0;
export const isOwnMarker = (text: string): boolean => text.startsWith(`${OWN_MARKER}:`);
export const isAnyMarker = (text: string): boolean => text.startsWith(MARKER);

/** Keeps the notes for pasting. Gives the text that stands for them on the system's clipboard. */
export function copyRollNotes(cols: NoteColumns, indices: readonly number[]): string {
  const notes = indices.map((i) => freeNote(cols, i));
  const first = Math.min(...notes.map(({ start }) => start));
  copied = notes.map(({ start, dur, vel, pitch, rap, lyric, flow }) => ({
    dt: start - first,
    dur,
    ...(pitch !== undefined && { pitch }),
    vel,
    ...(rap && { rap }),
    lyric: lyric
      ? {
          text: lyric.text,
          ...(lyric.lang !== undefined && { lang: lyric.lang }),
          ...(lyric.breathAfter && { breathAfter: true }),
        }
      : null,
    ...(flow && { flow }),
  }));
  return `${OWN_MARKER}:${notes.length}`;
}

/** The copied notes, from a tick on. Only a track that sings takes their words. */
export function pasteIntent(trackId: string, tick: number, isVocal: boolean): RollIntent | null {
  const notes = copied.map(
    ({ dt, lyric, flow, rap, ...note }): FreeNote => ({
      ...note,
      start: tick + dt,
      ...(isVocal && { lyric, flow, rap }),
    }),
  );
  return notes.length > 0 ? { kind: 'paste', trackId, notes } : null;
}
