/*
 * Extracts from an untyped export reply which tracks and stages came from a diffusion model, and
 * keeps the latest result in a store. recordDiffusion passes the reply through
 * readDiffusionCredits, so a reply without credits clears what an earlier export left.
 */
import { isRecord, recordsIn } from '@lumivane/core/formats';
import { create } from 'zustand';

/** What of an export was made by a diffusion model. */
export interface DiffusionCredits {
  containsDiffusion: true;
  tracks: {
    trackId: string;
    stages: { stage: string; backend?: string; route: string | null; source?: string }[];
  }[];
}

const textOf = (value: unknown): string | undefined => (typeof value === 'string' ? value : undefined);

export function readDiffusionCredits(reply: unknown): DiffusionCredits | null {
  if (!isRecord(reply)) return null;
  const { diffusion, credits, containsDiffusion } = reply;
  const inner = isRecord(credits) ? credits.diffusion : undefined;
  // The credits may be a field of the reply, lie under its credits, or be the reply itself; the
  // first record in this order is used.
  const source = [diffusion, inner, containsDiffusion ? reply : undefined].find(isRecord);
  if (source?.containsDiffusion !== true) return null;
  // Wrongly typed ids and stages become empty strings and a route becomes null, while backend and
  // source are left out.
  const tracks = recordsIn(source.tracks).map(({ trackId, stages }) => ({
    trackId: textOf(trackId) ?? '',
    stages: recordsIn(stages).map(({ stage, backend, route, source: from }) => ({
      stage: textOf(stage) ?? '',
      ...(textOf(backend) !== undefined && { backend: textOf(backend) }),
      route: textOf(route) ?? null,
      ...(textOf(from) !== undefined && { source: textOf(from) }),
    })),
  }));
  return { containsDiffusion: true, tracks };
}

/** The credits of the latest export. */
export const useDiffusionRecord = create<{ d: DiffusionCredits | null }>()(() => ({ d: null }));
export const recordDiffusion = (reply?: unknown): void =>
  useDiffusionRecord.setState({ d: readDiffusionCredits(reply) });
