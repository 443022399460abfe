/*
 * Turns a request into a Source: a file, the stretch of it to take in seconds, and the song tick
 * where the stems belong. An audio path wins over a clip, and a clip over a track. A path or a
 * plain clip leads to a sound on disk, while a whole track or a clip of several takes has to be
 * rendered. Rendering, like changing a clip's sound, waits until `file` is called, so a Source can
 * be worked out without it.
 */
import { rename } from 'node:fs/promises';
import { basename, extname, join } from 'node:path';
import {
  type AudioClipRow,
  audioClipEndTick,
  PROJECT_ROW,
  REFUSALS,
  secondsAt,
  tempoSegments,
  tickAtSeconds,
} from '@lumivane/core/music';
import { soundAt } from '../analysis/index.ts';
import { withRendered } from '../delivery/index.ts';
import { type Call, type Context, refusal, type Song } from '../engine/index.ts';
import { changedSoundOf } from '../sound/index.ts';

/** What is taken apart, and where its stems belong. */
export interface Source {
  name: string;
  /** Gives the file that holds the sound. Tracks are rendered into `folder`. */
  file(folder: string, call: Call): Promise<{ path: string; floatsAt?: number; channels?: 1 | 2 }>;
  /** Seconds of that file. */
  from: number;
  to?: number;
  startTick: number;
  /** What a clip's stems have from it, to sound as it does. */
  clip?: Pick<AudioClipRow, 'loopMode' | 'gainDb'>;
}

interface Wanted {
  audioPath?: string | undefined;
  trackId?: string | undefined;
  audioClipId?: string | undefined;
  range?: { startS: number; endS: number } | undefined;
}

const plain = (path: string) => basename(path, extname(path));

/** The track's own sound, after its effects and before its fader. */
async function renderTrack(context: Context, song: Song, trackId: string, folder: string, call: Call) {
  const outputs = [{ strip: trackId, tap: 'pre' as const }];
  return withRendered(
    context,
    song,
    call,
    () => ({ outputs }),
    async ({ files, plan }) => {
      const path = join(folder, 'track.f32');
      // Moved out under a fixed name. A rename can't cross file systems, so `folder` must share
      // one with the rendered files.
      await rename(files[0], path);
      return { path, floatsAt: plan.sampleRate };
    },
  );
}

/**
 * The range counts from the start of whatever was named, so for a clip second 0 is where the clip
 * begins, not the song.
 */
export function sourceOf(context: Context, song: Song, { audioPath, trackId, audioClipId, range }: Wanted): Source {
  if (range && range.endS <= range.startS)
    throw refusal(REFUSALS.outOfRange, '要处理的一段没有长度', 'The part to work on has no length');
  const { timelineMap, metadata } = song.tables.project[PROJECT_ROW];
  const { ppq } = metadata;
  const segments = tempoSegments(timelineMap, song.bars);
  // The sum is made in seconds because ticks don't grow evenly with time once the tempo changes.
  const later = (tick: number, seconds: number) =>
    Math.round(tickAtSeconds(segments, secondsAt(segments, tick, ppq) + seconds, ppq));
  const { startS = 0, endS } = range ?? {};

  if (audioPath !== undefined) {
    const path = soundAt(context, song, audioPath);
    const to = endS === undefined ? {} : { to: endS };
    return { name: plain(path), file: async () => ({ path }), from: startS, ...to, startTick: later(0, startS) };
  }
  const clip = audioClipId === undefined ? undefined : song.tables.audioClips[audioClipId];
  const track = song.tables.tracks[clip?.trackId ?? trackId ?? ''];
  // A missing clip is refused even when `trackId` names a track that exists; otherwise the whole
  // track would be taken instead.
  if (!track || (audioClipId !== undefined && !clip))
    throw refusal(
      REFUSALS.notFound,
      '要分离的声音已经不在了：给 audioPath、trackId 或 audioClipId',
      'What should be separated no longer exists: give audioPath, trackId or audioClipId',
    );
  const render: Source['file'] = (folder, call) => renderTrack(context, song, track.id, folder, call);
  // What sounds from several takes is in no file of its own.
  if (clip?.comp?.length) {
    // The rendered track is measured in song seconds, so the clip's ticks become the bounds within
    // it.
    const start = secondsAt(segments, clip.startTick, ppq);
    const end = secondsAt(segments, audioClipEndTick(clip, segments, ppq), ppq);
    const to = Math.min(end, start + (endS ?? end));
    return { name: track.name, file: render, from: start + startS, to, startTick: later(clip.startTick, startS) };
  }
  if (!clip) {
    const to = endS === undefined ? {} : { to: endS };
    return { name: track.name, file: render, from: startS, ...to, startTick: later(0, startS) };
  }
  const { source, offsetSamples, lengthSamples, loopMode, gainDb } = clip;
  // With an offset of 48000 and a length of 96000 samples at 48000 Hz, the clip spans seconds 1 to
  // 3; a range of 0.5 to 5 then gives 1.5 to 3.
  const begin = offsetSamples / source.sampleRate;
  const end = begin + lengthSamples / source.sampleRate;
  // Such a loop moves by its own tempo: 2 seconds into it at 120 bpm and 480 ppq is 1920 ticks,
  // whatever the song's tempo.
  const bpm = loopMode?.followTempo ? loopMode.sourceBpm : undefined;
  return {
    name: plain(source.path),
    async file(_, call) {
      const path = soundAt(context, song, source.path);
      const changed = await changedSoundOf(context, song, clip, call.signal);
      return changed ? { path: changed.file, floatsAt: changed.sampleRate, channels: changed.channels } : { path };
    },
    from: begin + startS,
    to: Math.min(end, begin + (endS ?? end)),
    startTick: bpm ? clip.startTick + Math.round((startS * bpm * ppq) / 60) : later(clip.startTick, startS),
    clip: { ...(loopMode && { loopMode }), ...(gainDb !== undefined && { gainDb }) },
  };
}
