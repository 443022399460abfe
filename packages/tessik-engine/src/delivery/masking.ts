import { setImmediate } from 'node:timers/promises';
import { BARK_BANDS, type Spectrum } from '../signal/index.ts';

/** So much louder than another sound, one covers it in the same band. */
const COVERS_DB = 5.5;
/** What lies so far below a sound's loudest band adds nothing to it. */
const FAINT = 1e-4;

/** How far a band reaches into its neighbours in the ear, by Schroeder's spreading function. */
const SPREAD = Float64Array.from({ length: 2 * BARK_BANDS - 1 }, (_, index) => {
  const away = index - (BARK_BANDS - 1) + 0.474;
  return 10 ** ((15.81 + 7.5 * away - 17.5 * Math.sqrt(1 + away * away) - COVERS_DB) / 10);
});

/** Below this power, band by band, nothing is heard beside the sound. */
function thresholdsOf(bands: Float32Array): Float32Array {
  const thresholds = new Float32Array(bands.length);
  for (let row = 0; row < bands.length; row += BARK_BANDS)
    for (let from = 0; from < BARK_BANDS; from++) {
      const power = bands[row + from];
      if (power === 0) continue;
      for (let to = 0; to < BARK_BANDS; to++) thresholds[row + to] += power * SPREAD[to - from + BARK_BANDS - 1];
    }
  return thresholds;
}

export interface Masking {
  victim: string;
  aggressor: string;
  /** How much of the victim the aggressor covers, 0 to 1. */
  share: number;
  /** The critical band where it loses the most. */
  band: number;
}

function coveredIn(bands: Float32Array, thresholds: Float32Array): Pick<Masking, 'share' | 'band'> {
  const lost = new Float64Array(BARK_BANDS);
  let all = 0;
  for (let row = 0; row < bands.length; row += BARK_BANDS) {
    let loudest = 0;
    for (let band = 0; band < BARK_BANDS; band++) loudest = Math.max(loudest, bands[row + band]);
    if (loudest === 0) continue;
    for (let band = 0; band < BARK_BANDS; band++) {
      const power = bands[row + band];
      if (power < loudest * FAINT) continue;
      const amplitude = Math.sqrt(power);
      all += amplitude;
      if (power < (thresholds[row + band] ?? 0)) lost[band] += amplitude;
    }
  }
  const sum = lost.reduce((whole, one) => whole + one, 0);
  return { share: all > 0 ? sum / all : 0, band: lost.indexOf(Math.max(...lost)) };
}

/** For each sound the one that covers it most, the worst first. */
export async function maskingAmong(sounds: { id: string; spectrum: Spectrum }[]): Promise<Masking[]> {
  const thresholds = sounds.map(({ spectrum }) => thresholdsOf(spectrum.bands));
  const found: Masking[] = [];
  for (const [index, { id, spectrum }] of sounds.entries()) {
    const rivals = sounds.flatMap((other, at) =>
      at === index ? [] : { victim: id, aggressor: other.id, ...coveredIn(spectrum.bands, thresholds[at]) },
    );
    const worst = rivals.toSorted((a, b) => b.share - a.share)[0];
    if (worst && worst.share > 0) found.push(worst);
    // Other requests wait.
    await setImmediate();
  }
  return found.sort((a, b) => b.share - a.share);
}
