import type { ProvenanceMark } from '@lumivane/core/music';
import { preference } from '../../kit/preferences/index.ts';
import { type Fields, fieldsOf } from '../session/index.ts';
import { type BriefEdits, sameJson } from './fields.ts';

/**
 * What was typed into the briefs of songs and is not in their files yet. It outlives the window and the engine, and all
 * windows share it.
 */
interface Unsaved {
  edits: BriefEdits;
  /** Where edits come from that the user has not written. */
  marks?: Record<string, ProvenanceMark>;
  /** The field that is being typed into. */
  typing?: { path: string; value: unknown };
}

function readUnsaved(stored: unknown): Unsaved | null {
  const { edits, marks, typing } = fieldsOf(stored) ?? {};
  const { path, value } = fieldsOf(typing) ?? {};
  const read = {
    edits: fieldsOf(edits) ?? {},
    marks: (fieldsOf(marks) ?? {}) as Record<string, ProvenanceMark>,
    ...(typeof path === 'string' && { typing: { path, value } }),
  };
  return read.typing || Object.keys(read.edits).length > 0 ? read : null;
}

const bySong = preference<Fields>('music-brief', {}, (stored) => fieldsOf(stored) ?? undefined);

const unsavedOf = (song: string): Unsaved => readUnsaved(bySong.get()[song]) ?? { edits: {} };

function keep(song: string, unsaved: Unsaved): void {
  const { [song]: _, ...others } = bySong.get();
  const kept = readUnsaved(unsaved);
  bySong.set(kept ? { ...others, [song]: kept } : others);
}

export const hasUnsaved = (song: string): boolean => readUnsaved(bySong.get()[song]) !== null;
export const unsavedEdits = (song: string): BriefEdits => unsavedOf(song).edits;

export const unsavedMarks = (song: string): Record<string, ProvenanceMark> => unsavedOf(song).marks ?? {};

/** Takes what somebody was typing when their window closed for a change like any other. */
export function finishTyping(song: string): void {
  const { typing } = unsavedOf(song);
  if (typing) rememberEdits(song, { [typing.path]: typing.value ?? null });
}

/** Notes what is being typed; without it, that nothing is. */
export function rememberTyping(song: string, typing?: { path: string; value: unknown }): void {
  // Another field was left by a window that has closed.
  if (typing && typing.path !== unsavedOf(song).typing?.path) finishTyping(song);
  keep(song, { ...unsavedOf(song), typing });
}

export function rememberEdits(song: string, changed: BriefEdits, from: Record<string, ProvenanceMark> = {}): void {
  const { edits, marks = {}, typing } = unsavedOf(song);
  const others = Object.entries(marks).filter(([path]) => !(path in changed));
  keep(song, {
    edits: { ...edits, ...changed },
    marks: { ...Object.fromEntries(others), ...from },
    typing: typing && typing.path in changed ? undefined : typing,
  });
}

/** Forgets what is in the song's file now; what was changed once more stays. */
export function forgetEdits(song: string, saved: BriefEdits): void {
  const unsaved = unsavedOf(song);
  const left = Object.entries(unsaved.edits).filter(
    ([path, value]) => !(path in saved && sameJson(saved[path], value)),
  );
  keep(song, { ...unsaved, edits: Object.fromEntries(left) });
}
