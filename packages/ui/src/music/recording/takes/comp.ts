/*
 * Turns a clip's comp, a list of ticks that each name the take starting there, into segments with
 * both ends in song samples, and back. segmentsOf makes the segments, compTakeRange returns an
 * edited list without touching its input, and compOf keeps just the starts.
 */
import { type AudioClipRow, sampleOfTick, type TimeMap, tickOfSample } from '@lumivane/core/music';

export interface CompSegment {
  startSample: number;
  endSample: number;
  takeId: string;
}

/** Lets one take sound over a stretch; the others keep what lies around it. */
export function compTakeRange(segments: readonly CompSegment[], a: number, b: number, takeId: string): CompSegment[] {
  const start = Math.max(0, Math.round(Math.min(a, b)));
  const end = Math.round(Math.max(a, b));
  if (end <= start) return [...segments];
  // A segment leaves a piece before the range and one after it; covered pieces come out empty or
  // reversed and are filtered below. Take A over 0–100 with B laid on 30–60 gives A 0–30, B 30–60,
  // A 60–100.
  const parts = segments.flatMap((segment) => [
    { ...segment, endSample: Math.min(segment.endSample, start) },
    { ...segment, startSample: Math.max(segment.startSample, end) },
  ]);
  const all = [...parts, { startSample: start, endSample: end, takeId }]
    .filter(({ startSample, endSample }) => endSample > startSample)
    .sort((one, other) => one.startSample - other.startSample);
  const merged: CompSegment[] = [];
  for (const segment of all) {
    const last = merged.at(-1);
    if (last?.takeId === segment.takeId && last.endSample === segment.startSample) last.endSample = segment.endSample;
    else merged.push({ ...segment });
  }
  return merged;
}

/** The clip's takes as they sound one after the other, in samples of the song. */
export function segmentsOf(clip: AudioClipRow, time: TimeMap): CompSegment[] {
  const start = sampleOfTick(time, clip.startTick);
  // The length counts samples of the source, so it is scaled to the song's rate: 48000 at 48 kHz
  // become 44100 at 44.1 kHz.
  const end = start + (clip.lengthSamples * time.sampleRate) / clip.source.sampleRate;
  const comp = (clip.comp ?? []).toSorted((a, b) => a.tick - b.tick);
  return comp
    .map(({ tick, takeId }, index) => ({
      startSample: Math.round(index === 0 ? start : sampleOfTick(time, tick)),
      endSample: Math.round(comp[index + 1] ? sampleOfTick(time, comp[index + 1].tick) : end),
      takeId,
    }))
    .filter(({ startSample, endSample }) => endSample > startSample);
}

export const compOf = (segments: readonly CompSegment[], time: TimeMap): NonNullable<AudioClipRow['comp']> =>
  segments.map(({ startSample, takeId }) => ({ tick: Math.round(tickOfSample(time, startSample)), takeId }));
