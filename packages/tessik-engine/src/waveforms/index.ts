import { createHash } from 'node:crypto';
import {
  type AudioClipRow,
  buildBarMap,
  buildTimeMap,
  type PeakTile,
  PROJECT_ROW,
  sampleOfTick,
} from '@lumivane/core/music';
import type { MakePart, Song } from '../engine/index.ts';
import { materialsOf } from '../material/index.ts';
import { type ClipPlan, planAudioClip } from '../sound/index.ts';
import { Overviews } from './overview.ts';

interface Range {
  start: number;
  end: number;
  samplesPerPixel: number;
}

const MOST_BINS = 1_000_000;

/** Pictures of recordings, as they sound in the song: trimmed, put together and bent to its tempo. */
export const makeWaveforms: MakePart = (context) => {
  const overviews = new Overviews();

  async function piecesOf(song: Song, clip: AudioClipRow, signal: AbortSignal) {
    const { metadata, timelineMap } = song.tables.project[PROJECT_ROW];
    const time = buildTimeMap(timelineMap, buildBarMap(timelineMap, metadata.ppq), metadata.sampleRate);
    const materials = materialsOf(context);
    for (;;) {
      signal.throwIfAborted();
      const pieces = planAudioClip(clip, time, metadata.ppq, (request) => materials.find(song, request));
      if (pieces) return { pieces, start: Math.round(sampleOfTick(time, clip.startTick)) };
      await materials.next();
    }
  }

  /** One tile for the part of a clip that lies in the range; both count from `origin`, a sample of the song. */
  async function tileOf(pieces: readonly ClipPlan[], origin: number, { start, end, samplesPerPixel }: Range) {
    const first = Math.max(start, Math.min(...pieces.map((piece) => piece.start - origin)));
    const last = Math.min(end, Math.max(...pieces.map((piece) => piece.start + piece.length - origin)));
    const frames = Math.ceil(last - first);
    const samplesPerBin = Math.max(1, Math.round(samplesPerPixel));
    const bins = Math.ceil(frames / samplesPerBin);
    if (!(bins > 0) || bins > MOST_BINS) return null;
    const values = new Int16Array(bins * 2);
    const parts: unknown[] = [frames, samplesPerBin];
    for (const { material, start: at, length, offset, gain } of pieces) {
      const from = Math.max(first, at - origin);
      const count = Math.ceil((Math.min(last, at + length - origin) - from) / samplesPerBin);
      if (count <= 0) continue;
      const bin = Math.floor((from - first) / samplesPerBin);
      const source = offset + from + origin - at;
      parts.push(material.file, source, gain, bin);
      const want = { from: source, framesPerBin: samplesPerBin, bins: Math.min(count, bins - bin), gain };
      await overviews.write(material, want, values, bin);
    }
    const key = createHash('sha256').update(JSON.stringify(parts)).digest('hex').slice(0, 24);
    return { tile: { start: first, frames, samplesPerBin, key, offset: 0, bins }, values };
  }

  const answer = (found: { tile: PeakTile; values: Int16Array }[]) => {
    const all = new Int16Array(found.reduce((sum, { values }) => sum + values.length, 0));
    let offset = 0;
    const tiles = found.map(({ tile, values }) => {
      all.set(values, offset * 2);
      const placed = { ...tile, offset };
      offset += tile.bins;
      return placed;
    });
    return { result: { tiles }, bin: new Uint8Array(all.buffer) };
  };

  return {
    methods: {
      'peaks.audioClip': async ({ project, audioClip, ...range }, { signal }) => {
        const song = context.songs.get(project);
        const clip = song.tables.audioClips[audioClip];
        if (!clip) return answer([]);
        const { pieces, start } = await piecesOf(song, clip, signal);
        const found = pieces.length > 0 ? await tileOf(pieces, start, range) : null;
        return answer(found ? [found] : []);
      },
      'peaks.track': async ({ project, track, ...range }, { signal }) => {
        const song = context.songs.get(project);
        const found = [];
        for (const clip of song.rowsOf('audioClips', track)) {
          const { pieces } = await piecesOf(song, clip, signal);
          const one = pieces.length > 0 ? await tileOf(pieces, 0, range) : null;
          if (one) found.push(one);
        }
        return answer(found.sort((a, b) => a.tile.start - b.tile.start));
      },
    },
  };
};
