import {
  type AudioClipRow,
  audioClipEndTick,
  type BarMap,
  buildBarMap,
  type ClipRow,
  PROJECT_ROW,
  type TempoSegment,
  tempoSegments,
} from '@lumivane/core/music';
import type { ProjectMirror } from '@lumivane/tessik-client/mirror';
import { currentProject } from '../../session/index.ts';

/** The song's time, as the engine counts it. */
export interface SongTime {
  map: BarMap;
  tempo: TempoSegment[];
}

function songTime(mirror: ProjectMirror): SongTime | null {
  const row = mirror.getRow('project', PROJECT_ROW);
  if (!row) return null;
  const map = buildBarMap(row.timelineMap, row.metadata.ppq);
  return { map, tempo: tempoSegments(row.timelineMap, map) };
}

export interface Editing extends SongTime {
  mirror: ProjectMirror;
}

/** The open song, for an edit. */
export function editing(): Editing | null {
  const mirror = currentProject()?.mirror;
  const time = mirror && songTime(mirror);
  return time ? { mirror, ...time } : null;
}

/** The clips with notes and the audio clips among some ids; what is gone is left out. */
export function clipsOf(mirror: ProjectMirror, ids: Iterable<string>): { midi: ClipRow[]; audio: AudioClipRow[] } {
  const all = [...ids];
  return {
    midi: all.flatMap((id) => mirror.getRow('clips', id) ?? []),
    audio: all.flatMap((id) => mirror.getRow('audioClips', id) ?? []),
  };
}

export const soundEnd = (
  { map, tempo }: SongTime,
  clip: Pick<AudioClipRow, 'startTick' | 'lengthSamples' | 'source' | 'loopMode'>,
): number => audioClipEndTick(clip, tempo, map.ppq);
