import type { SamplerSetting, SamplerZone } from '@lumivane/core/music';
import type { MaterialRequest } from '../material/index.ts';

/** How fast a song is where an instrument plays, and its sample rate. */
export interface Tempo {
  bpm: number;
  sampleRate: number;
}

/** What goes on after the last slice, for it to fade. */
const SPARE_SECONDS = 0.05;

export const followsTempo = ({ zones }: SamplerSetting): boolean => zones.some(({ beats }) => beats !== undefined);

/**
 * Slices that last their beats at a tempo: one sound for each recording, in which they follow each other as they did, and
 * where each of them lies there.
 */
export function stretchedSlices(setting: SamplerSetting, { bpm, sampleRate }: Tempo) {
  const places = new Map<SamplerZone, { startSeconds: number; endSeconds: number }>();
  const requests = new Map<string, MaterialRequest>();
  for (const [path, zones] of Map.groupBy(setting.zones, (zone) => zone.path)) {
    const anchors: [result: number, source: number][] = [];
    let result = 0;
    const put = (source: number) => anchors.push([Math.round(result * sampleRate), Math.round(source * sampleRate)]);
    let last: SamplerZone | undefined;
    for (const zone of zones.toSorted((a, b) => a.startSeconds - b.startSeconds)) {
      const { startSeconds, endSeconds, beats } = zone;
      // What lies between two slices stays as it is.
      if (last && startSeconds > last.endSeconds) result += startSeconds - last.endSeconds;
      put(startSeconds);
      const length = beats === undefined ? endSeconds - startSeconds : (beats * 60) / bpm;
      places.set(zone, { startSeconds: result, endSeconds: result + length });
      result += length;
      if (!zones.some((other) => Math.abs(other.startSeconds - endSeconds) < 0.001)) put(endSeconds);
      last = zone;
    }
    result += SPARE_SECONDS;
    put(last!.endSeconds + SPARE_SECONDS);
    requests.set(path, { path, stretch: anchors, clip: `slices of ${path} at ${anchors.map(([, source]) => source)}` });
  }
  return { places, requests };
}
