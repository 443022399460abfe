import { type Insert, MASTER, type Tables } from '@lumivane/core/music';
import type { SongPlan } from '../sound/index.ts';
import type { Rendered } from './rendering.ts';

const isReverb = ({ node, record, bypass }: Insert): boolean =>
  !bypass &&
  (node.type === 'reverb' ||
    (node.type === 'custom' && node.kind === 'hal.convolutionReverb' && record?.role !== 'cab'));
/** A delay of all of the sound only moves it. */
const isEcho = ({ node, bypass }: Insert): boolean =>
  !bypass && node.type === 'delay' && ((node.feedback ?? 0) > 0 || (node.mix ?? 1) < 1);

/** The buses that give back nothing but reverb: what they get, they get by sends. */
export function reverbReturns({ strips }: Pick<Tables, 'strips'>): string[] {
  const all = Object.values(strips);
  const groups = new Set(all.flatMap(({ output }) => (typeof output === 'object' ? output.bus : [])));
  return all.flatMap(({ id, kind, inserts = [] }) =>
    kind === 'aux' && !groups.has(id) && inserts.some(isReverb) ? id : [],
  );
}

/**
 * The loudness of a track without the rooms and echoes of its own, and of all that comes from it, with those of its
 * sends. Undefined where there are none, so that it is simply as loud as its strip.
 */
export async function dryAndWet(
  { strips }: Pick<Tables, 'strips'>,
  track: string,
  { plan, measure }: Pick<Rendered, 'plan' | 'measure'>,
): Promise<{ dry: number | undefined; wet: number | undefined }> {
  const { inserts = [], sends = [] } = strips[track];
  const rooms = new Set(inserts.flatMap((insert) => (isReverb(insert) || isEcho(insert) ? insert.id : [])));
  const alone: SongPlan = { ...plan, tracks: plan.tracks.filter(({ id }) => id === track) };
  const bare: SongPlan = {
    ...alone,
    strips: plan.strips.map((strip) =>
      strip.id === track ? { ...strip, inserts: strip.inserts.filter(({ id }) => !rooms.has(id)) } : strip,
    ),
  };
  const isSent = sends.some(({ mute }) => !mute);
  const [dry] = rooms.size > 0 ? await measure(bare, [{ strip: track, tap: 'post' }]) : [];
  const [wet] = isSent ? await measure(alone, [{ strip: MASTER, tap: 'input' }]) : [];
  return { dry: dry?.integrated, wet: wet?.integrated };
}
