import { preference } from '../../kit/preferences/index.ts';
import { type Fields, fieldsOf } from '../session/index.ts';
import { type BriefEdits, sameJson } from './fields.ts';

/**
 * What was typed into the briefs of songs and is not in their files yet. It outlives the window and the engine, and all
 * windows share it.
 */
interface Unsaved {
  edits: BriefEdits;
  /** The field that is being typed into. */
  typing?: { path: string; value: unknown };
}

function readUnsaved(stored: unknown): Unsaved | null {
  const { edits, typing } = fieldsOf(stored) ?? {};
  const { path, value } = fieldsOf(typing) ?? {};
  const read = { edits: fieldsOf(edits) ?? {}, ...(typeof path === 'string' && { typing: { path, value } }) };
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

/** Takes what somebody was typing when their window closed for a change like any other. */
export function finishTyping(song: string): void {
  const { edits, typing } = unsavedOf(song);
  if (typing) keep(song, { edits: { ...edits, [typing.path]: typing.value ?? null } });
}

export function rememberTyping(song: string, typing?: { path: string; value: unknown }): void {
  keep(song, { edits: unsavedEdits(song), typing });
}

export function rememberEdits(song: string, edits: BriefEdits): void {
  keep(song, { edits: { ...unsavedEdits(song), ...edits } });
}

/** Forgets what is in the song's file now; what was changed once more stays. */
export function forgetEdits(song: string, saved: BriefEdits): void {
  const { edits, typing } = unsavedOf(song);
  const left = Object.entries(edits).filter(([path, value]) => !(path in saved && sameJson(saved[path], value)));
  keep(song, { edits: Object.fromEntries(left), typing });
}
