/*
 * Answers requests for the peaks of one clip or of a whole track, and for the transients of
 * tracks. For peaks, a clip's pieces are cut to the range asked for and written into one array of
 * bins, and the tiles found are then packed into a single binary answer. Each call of the factory
 * has its own `Overviews`, shared by both peak methods.
 */
import { createHash } from 'node:crypto';
import { type PeakTile, PROJECT_ROW, sampleOfTick } from '@lumivane/core/music';
import type { MakePart } from '../engine/index.ts';
import type { ClipPlan } from '../sound/index.ts';
import { Overviews } from './overview.ts';
import { soundOfClip, timeOf } from './sounding.ts';
import { type Hit, hitsOf } from './transients.ts';

export { hitsOf };

interface Range {
  start: number;
  end: number;
  samplesPerPixel: number;
}

const MOST_BINS = 1_000_000;

/** Pictures of recordings, as they sound in the song: trimmed, put together and bent to its tempo. */
export const makeWaveforms: MakePart = (context) => {
  const overviews = new Overviews();

  /** One tile for the part of a clip that lies in the range; both count from `origin`, a sample of the song. */
  async function tileOf(pieces: readonly ClipPlan[], origin: number, { start, end, samplesPerPixel }: Range) {
    // For pieces that cover 0 to 500 and a range of 100 to 300 this gives 200 frames; at 64
    // samples a bin they need 4 bins.
    const first = Math.max(start, Math.min(...pieces.map((piece) => piece.start - origin)));
    const last = Math.min(end, Math.max(...pieces.map((piece) => piece.start + piece.length - origin)));
    const frames = Math.ceil(last - first);
    const samplesPerBin = Math.max(1, Math.round(samplesPerPixel));
    const bins = Math.ceil(frames / samplesPerBin);
    // Written as a negation so that NaN is turned away as well as a range that misses the clip.
    if (!(bins > 0) || bins > MOST_BINS) return null;
    const values = new Int16Array(bins * 2);
    // Collects what the picture depends on. `first` isn't among it, so a clip that is moved whole
    // can keep its key.
    const parts: unknown[] = [frames, samplesPerBin];
    for (const { material, start: at, length, offset, gain } of pieces) {
      const from = Math.max(first, at - origin);
      const count = Math.ceil((Math.min(last, at + length - origin) - from) / samplesPerBin);
      if (count <= 0) continue;
      const bin = Math.floor((from - first) / samplesPerBin);
      // Turns a place in the range back into one in the material: with `origin` and `at` both
      // 1000, a `from` of 100 is `offset` + 100.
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
      // Offsets count bins, and a bin has two values: after a tile of 4 bins the next has offset 4
      // and begins at value 8.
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
        const sound = await soundOfClip(context, song, audioClip, signal);
        if (!sound || sound.pieces.length === 0) return answer([]);
        // Here the range counts from the start of the clip; in 'peaks.track' it counts from the
        // start of the song, with an origin of 0.
        const start = Math.round(sampleOfTick(timeOf(context, song), sound.clip.startTick));
        const found = await tileOf(sound.pieces, start, range);
        return answer(found ? [found] : []);
      },
      'peaks.track': async ({ project, track, ...range }, { signal }) => {
        const song = context.songs.get(project);
        const found = [];
        for (const { id } of song.rowsOf('audioClips', track)) {
          const { pieces = [] } = (await soundOfClip(context, song, id, signal)) ?? {};
          const one = pieces.length > 0 ? await tileOf(pieces, 0, range) : null;
          if (one) found.push(one);
        }
        return answer(found.sort((a, b) => a.tile.start - b.tile.start));
      },
      'project.audioTransients': async ({ project, trackIds }, { signal, progress }) => {
        const song = context.songs.get(project);
        const { trackOrder, mixer } = song.tables.project[PROJECT_ROW];
        // Follows the song's track order, not that of `trackIds`, and drops ids the song doesn't
        // list. Without `trackIds`, tracks that have audio clips are taken; an empty list takes
        // none.
        const asked = trackOrder.filter((id) => trackIds?.includes(id) ?? song.rowsOf('audioClips', id).length > 0);
        const tracks: { trackId: string; hits: Hit[] }[] = [];
        const skipped: { trackId: string; reason: string }[] = [];
        for (const [index, trackId] of asked.entries()) {
          progress(index / asked.length);
          // Frozen is tested first, so a frozen track that isn't audio is reported as frozen.
          if (mixer?.strips?.[trackId]?.frozenPath !== undefined) skipped.push({ trackId, reason: 'frozen' });
          else if (song.tables.tracks[trackId]?.kind !== 'audio') skipped.push({ trackId, reason: 'no_audio' });
          else tracks.push({ trackId, hits: await hitsOf(context, song, trackId, signal) });
        }
        return { tracks, skipped };
      },
    },
  };
};
