import type { AudioClipRow } from './rows.ts';
import { secondsAt, type TempoSegment, tickAtSeconds } from './timeline.ts';

type Sound = Pick<AudioClipRow, 'startTick' | 'lengthSamples' | 'source' | 'loopMode'>;

/** Seconds of the source that have passed at a tick of the song; before the clip's start they are negative. */
export function sourceSecondsAt(clip: Sound, tick: number, segments: readonly TempoSegment[], ppq: number): number {
  const { loopMode, startTick } = clip;
  if (loopMode?.followTempo) return ((tick - startTick) / ppq) * (60 / loopMode.sourceBpm);
  return secondsAt(segments, tick, ppq) - secondsAt(segments, startTick, ppq);
}

/** Where an audio clip ends. One that follows the tempo keeps its beats, any other its seconds. */
export function audioClipEndTick(clip: Sound, segments: readonly TempoSegment[], ppq: number): number {
  const { loopMode, startTick, lengthSamples, source } = clip;
  const seconds = lengthSamples / source.sampleRate;
  if (loopMode?.followTempo) return startTick + seconds * (loopMode.sourceBpm / 60) * ppq;
  return tickAtSeconds(segments, secondsAt(segments, startTick, ppq) + seconds, ppq);
}
