import type { SongPlan } from '../plan/index.ts';
import type { PlanChange } from './messages.ts';

/** What the player does not have yet. The planner keeps whatever is still the same. */
export function planChange(before: SongPlan | undefined, plan: SongPlan): PlanChange {
  const knownTracks = new Set(before?.tracks);
  const knownStrips = new Set(before?.strips);
  return {
    version: plan.version,
    sampleRate: plan.sampleRate,
    end: plan.end,
    ...(plan.time !== before?.time && { time: plan.time }),
    ...(plan.beats !== before?.beats && { beats: plan.beats }),
    tracks: plan.tracks.filter((track) => !knownTracks.has(track)),
    strips: plan.strips.filter((strip) => !knownStrips.has(strip)),
    trackIds: plan.tracks.map(({ id }) => id),
    stripIds: plan.strips.map(({ id }) => id),
  };
}
