import type { StripChanges } from './commands.ts';
import type { MixerState, StripRow } from './rows.ts';

/** What faders, sends and pans reach. */
export const LEVEL_DB = { minimum: -200, maximum: 12 };
export const PAN = { minimum: -1, maximum: 1 };
/** Below it a strip is as good as silent. */
const SILENT = -60;

/** The strips that change along with one, as the others of its group do. */
export const groupedWith = ({ groups = {} }: Pick<MixerState, 'groups'>, stripId: string): string[] => {
  const group = Object.values(groups).find(({ members }) => members.includes(stripId));
  return group?.members.filter((member) => member !== stripId) ?? [];
};

const clamp = (value: number, { minimum, maximum }: { minimum: number; maximum: number }) =>
  Math.min(maximum, Math.max(minimum, value));

/** What the others of a group do when one strip changes: levels and places move along, switches follow. */
export function followed(other: StripRow, from: StripRow, to: StripChanges): StripChanges {
  const { faderDb, pan: place, mute, solo } = to;
  const changes: StripChanges = { ...(mute !== undefined && { mute }), ...(solo !== undefined && { solo }) };
  // A strip that comes out of silence has no distance to the others that would make sense.
  if (typeof faderDb === 'number' && from.faderDb > SILENT)
    changes.faderDb = clamp(other.faderDb + Math.max(SILENT, faderDb) - from.faderDb, LEVEL_DB);
  if (place !== undefined) changes.pan = clamp((other.pan ?? 0) + (place ?? 0) - (from.pan ?? 0), PAN);
  return changes;
}
