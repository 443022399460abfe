/**
 * Measures how the long notes of a voice are sung: how deep and how fast their vibrato is, and
 * whether they keep to the written pitch. For each note measureVoice cuts out the middle and
 * passes its pitches to fitVibrato, which takes away the slow drift before it searches for a wave.
 * Where too few pitches are heard, the blob that overlaps the note longest stands in. Pitches and
 * centers are compared in cents with 100 to a semitone, so MIDI note 69 is 6900.
 */
const LONG_NOTE_SECONDS = 0.5;
/**
 * This and the release are cut off a note before it is measured, so the shortest long note still
 * leaves 0.5 − 0.15 − 0.08 = 0.27 seconds.
 */
const ATTACK_SECONDS = 0.15;
const RELEASE_SECONDS = 0.08;
/** Less vibrato than this sounds like none. */
const FLAT_CENTS = 15;
/**
 * In cents, and the limit itself still passes: for MIDI note 69 a center of 6935 is on pitch, 6936
 * is off.
 */
const OFF_CENTS = 35;

/** How the long notes of a voice are sung. */
export interface VoiceMetrics {
  /**
   * Counts only the long notes that could be measured; both ratios are shares of this number.
   */
  longNotes: number;
  /** The share of them without vibrato. */
  flatRatio: number;
  vibratoRateMedian?: number;
  vibratoDepthMedian: number;
  /** The share of them beside their written pitch. */
  offsetRatio: number;
  flatNotes: string[];
  offsetNotes: string[];
}

/** A note as it is written. */
export interface NoteSpan {
  id: string;
  startSec: number;
  endSec: number;
  midi: number | null;
}

/** A voice as it is heard, its times counted as those of the notes are. */
export interface HeardVoice {
  /** NaN where nothing has a pitch. */
  pitch: ArrayLike<number>;
  /** Seconds between two pitches. */
  step: number;
  blobs: readonly { t0: number; t1: number; center?: number; vibrato?: { depthCents?: number; rateHz?: number } }[];
}

/** Solves `matrix` · x = `right` (Gauss–Jordan with partial pivoting). */
function solve(matrix: number[][], right: number[]): number[] | null {
  // The right side becomes a last column of copied rows, so the caller's arrays stay as they are.
  const rows = matrix.map((row, index) => [...row, right[index]]);
  for (let column = 0; column < rows.length; column++) {
    let pivot = column;
    for (let row = column + 1; row < rows.length; row++)
      if (Math.abs(rows[row][column]) > Math.abs(rows[pivot][column])) pivot = row;
    const chosen = rows[pivot];
    if (Math.abs(chosen[column]) < 1e-12) return null;
    // The row in the way must move down before its place is overwritten, or its equation would be
    // lost.
    rows[pivot] = rows[column];
    rows[column] = chosen.map((value) => value / chosen[column]);
    for (const [index, row] of rows.entries()) {
      if (index === column) continue;
      const factor = row[column];
      rows[index] = row.map((value, at) => value - factor * rows[column][at]);
    }
  }
  return rows.map((row) => row[rows.length]);
}

/** What is left of the pitches without their quadratic trend. */
function withoutTrend(samples: readonly number[]): number[] | null {
  const last = samples.length - 1;
  const moments = [0, 0, 0, 0, 0];
  const right = [0, 0, 0];
  for (const [index, value] of samples.entries()) {
    // Runs from 0 to 1, which keeps the sums of powers close in size; it needs at least two
    // samples, which fitVibrato ensures.
    const t = index / last;
    for (let power = 0; power < 5; power++) moments[power] += t ** power;
    for (let power = 0; power < 3; power++) right[power] += value * t ** power;
  }
  // Least squares for a + b·t + c·t²: the entry at row r and column c is the sum of t to the power
  // r + c, so five moments fill the whole matrix.
  const trend = solve(
    [0, 1, 2].map((row) => moments.slice(row, row + 3)),
    right,
  );
  return (
    trend && samples.map((value, index) => value - trend[0] - (trend[1] + trend[2] * (index / last)) * (index / last))
  );
}

/** Depth in cents and rate in Hz of the vibrato in a stretch of sung pitches. */
export function fitVibrato(samples: readonly number[], stepSeconds: number): { depth: number; rate: number } | null {
  if (samples.length < 20 || !(stepSeconds > 0)) return null;
  const waves = withoutTrend(samples);
  if (!waves) return null;
  const last = waves.length - 1;
  const sorted = [...waves].sort((a, b) => a - b);
  const percentile = (share: number) => sorted[Math.min(Math.round(share * last), last)];
  let rate = 0;
  let strongest = -1;
  for (let step = 0; step <= 100; step++) {
    // Tries 101 rates from 3.5 to 8.5 Hz, so a slower or faster wave is still given a rate within
    // that range.
    const hz = 3.5 + step * 0.05;
    let real = 0;
    let imaginary = 0;
    for (const [index, value] of waves.entries()) {
      // A Hann window fades both ends to zero, so that the cut edges don't blur the spectrum.
      const weighted = value * (0.5 - 0.5 * Math.cos((2 * Math.PI * index) / last));
      const angle = 2 * Math.PI * hz * index * stepSeconds;
      real += weighted * Math.cos(angle);
      imaginary += weighted * Math.sin(angle);
    }
    const power = real * real + imaginary * imaginary;
    if (power <= strongest) continue;
    strongest = power;
    rate = hz;
  }
  // Half the spread between the 5th and 95th percentiles, so single stray pitches hardly count: a
  // steady wave of ±50 cents gives about 49.
  return { depth: (percentile(0.95) - percentile(0.05)) / 2, rate };
}

function median(values: readonly number[]): number | undefined {
  const sorted = [...values].sort((a, b) => a - b);
  const middle = sorted.length >> 1;
  return sorted.length % 2 === 0 && sorted.length > 0 ? (sorted[middle - 1] + sorted[middle]) / 2 : sorted[middle];
}

export function measureVoice({ pitch, step, blobs }: HeardVoice, spans: readonly NoteSpan[]): VoiceMetrics {
  const samples = Array.from(pitch);
  const measured = spans.flatMap(({ id, startSec, endSec, midi }) => {
    if (endSec - startSec < LONG_NOTE_SECONDS) return [];
    const from = startSec + ATTACK_SECONDS;
    const to = endSec - RELEASE_SECONDS;
    const heard = step > 0 ? samples.slice(Math.ceil(from / step), Math.floor(to / step)).filter(Number.isFinite) : [];
    // At least 60% of the stretch must have a pitch. A note of 1 second leaves 0.77; at a step of
    // 0.02 that is 38 whole steps, so 23 pitches are needed.
    const isEnough = step > 0 && heard.length >= Math.floor((to - from) / step) * 0.6;
    const fit = isEnough ? fitVibrato(heard, step) : null;
    const isOff = (center: number | undefined) =>
      center !== undefined && midi !== null && Math.abs(center - midi * 100) > OFF_CENTS;
    if (fit) return [{ id, depth: fit.depth, rate: fit.rate as number | undefined, off: isOff(median(heard)) }];
    const overlap = ({ t0, t1 }: { t0: number; t1: number }) => Math.min(t1, to) - Math.max(t0, from);
    const [blob] = blobs
      .filter((one) => one.center !== undefined && overlap(one) > 0)
      .sort((a, b) => overlap(b) - overlap(a));
    // A note with neither enough pitches nor a blob is left out altogether instead of counting as
    // flat.
    if (!blob) return [];
    return [
      { id, depth: Math.abs(blob.vibrato?.depthCents ?? 0), rate: blob.vibrato?.rateHz, off: isOff(blob.center) },
    ];
  });
  const flatNotes = measured.filter(({ depth }) => depth < FLAT_CENTS).map(({ id }) => id);
  const offsetNotes = measured.filter(({ off }) => off).map(({ id }) => id);
  const share = (notes: readonly string[]) => (measured.length > 0 ? notes.length / measured.length : 0);
  const vibratoRateMedian = median(measured.flatMap(({ rate }) => rate ?? []));
  return {
    longNotes: measured.length,
    flatRatio: share(flatNotes),
    ...(vibratoRateMedian !== undefined && { vibratoRateMedian }),
    vibratoDepthMedian: median(measured.map(({ depth }) => depth)) ?? 0,
    offsetRatio: share(offsetNotes),
    flatNotes,
    offsetNotes,
  };
}
