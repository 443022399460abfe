import { Fourier } from './fourier.ts';

/** Where each of the ear's critical bands ends (Zwicker's Bark scale), in Hz. */
const BARK_ENDS = [
  100, 200, 300, 400, 510, 630, 770, 920, 1080, 1270, 1480, 1720, 2000, 2320, 2700, 3150, 3700, 4400, 5300, 6400, 7700,
  9500, 12_000, 15_500,
];
export const BARK_BANDS = BARK_ENDS.length;
export const barkCentreHz = (band: number): number => ((BARK_ENDS[band - 1] ?? 20) + BARK_ENDS[band]) / 2;
const barkWidth = (band: number) => BARK_ENDS[band] - (BARK_ENDS[band - 1] ?? 20);

const SIZE = 4096;
const LOW_HZ = 120;
/** With less of the whole than this, there are no lows to speak of. */
const LEAST_LOW = 1e-5;

const WINDOW = Float32Array.from({ length: SIZE }, (_, i) => 0.5 - 0.5 * Math.cos((2 * Math.PI * i) / SIZE));

/** How alike both channels are in their lows, -1 to 1, from spectra of the left as real and the right as imaginary part. */
export class LowCorrelation {
  private readonly bins: number;
  private product = 0;
  private left = 0;
  private right = 0;
  private all = 0;

  constructor(sampleRate: number, size: number) {
    this.bins = Math.floor((LOW_HZ * size) / sampleRate);
  }

  add(re: Float32Array, im: Float32Array, power: number): void {
    this.all += power;
    for (let k = 1; k <= this.bins; k++) {
      const mirror = re.length - k;
      const leftRe = re[k] + re[mirror];
      const leftIm = im[k] - im[mirror];
      const rightRe = im[k] + im[mirror];
      const rightIm = re[mirror] - re[k];
      this.product += leftRe * rightRe + leftIm * rightIm;
      this.left += leftRe ** 2 + leftIm ** 2;
      this.right += rightRe ** 2 + rightIm ** 2;
    }
  }

  /** Undefined where one of them has no lows. */
  get value(): number | undefined {
    const least = this.all * LEAST_LOW;
    return Math.min(this.left, this.right) > least ? this.product / Math.sqrt(this.left * this.right) : undefined;
  }
}

export interface Spectrum {
  /** The power in each critical band, `BARK_BANDS` numbers for each twelfth of a second or so. */
  bands: Float32Array;
  lowCorrelation?: number;
}

/** Watches how a sound's power is spread over the ear's bands. Feed it any number of pieces. */
export class SpectrumMeter {
  private readonly fourier = new Fourier(SIZE);
  private readonly left = new Float32Array(SIZE);
  private readonly right = new Float32Array(SIZE);
  private readonly re = new Float32Array(SIZE);
  private readonly im = new Float32Array(SIZE);
  private readonly ends: number[];
  private readonly lows: LowCorrelation;
  private readonly bands: number[] = [];
  private filled = 0;
  private sounds = false;

  constructor(sampleRate: number) {
    this.ends = BARK_ENDS.map((hz) => Math.min(SIZE / 2, Math.round((hz * SIZE) / sampleRate)));
    this.lows = new LowCorrelation(sampleRate, SIZE);
  }

  add(left: Float32Array, right: Float32Array, count = left.length): void {
    for (let i = 0; i < count; i++) {
      this.left[this.filled] = left[i];
      this.right[this.filled] = right[i];
      if (left[i] !== 0 || right[i] !== 0) this.sounds = true;
      if (++this.filled === SIZE) this.transform();
    }
  }

  private transform(): void {
    const { re, im, ends } = this;
    this.filled = 0;
    const powers = new Array<number>(BARK_BANDS).fill(0);
    if (this.sounds) {
      for (let i = 0; i < SIZE; i++) {
        re[i] = this.left[i] * WINDOW[i];
        im[i] = this.right[i] * WINDOW[i];
      }
      this.fourier.forward(re, im);
      let bin = 1;
      for (let band = 0; band < BARK_BANDS; band++)
        for (; bin < ends[band]; bin++)
          powers[band] += re[bin] ** 2 + im[bin] ** 2 + re[SIZE - bin] ** 2 + im[SIZE - bin] ** 2;
      this.lows.add(
        re,
        im,
        powers.reduce((sum, power) => sum + power, 0),
      );
    }
    this.bands.push(...powers);
    this.sounds = false;
  }

  get result(): Spectrum {
    const { value } = this.lows;
    return { bands: Float32Array.from(this.bands), ...(value !== undefined && { lowCorrelation: value }) };
  }
}

/** Between the lowest and the highest tones, how much the power in one Hz falls with each octave, in dB. */
export function tiltOf({ bands }: Spectrum): number | undefined {
  const powers = Array.from({ length: BARK_BANDS }, (_, band) => {
    let sum = 0;
    for (let at = band; at < bands.length; at += BARK_BANDS) sum += bands[at];
    return sum / barkWidth(band);
  });
  const loudest = Math.max(...powers);
  const points = powers.flatMap((power, band) =>
    power > loudest * 1e-10 ? { octave: Math.log2(barkCentreHz(band)), db: 10 * Math.log10(power) } : [],
  );
  if (points.length < BARK_BANDS / 2) return undefined;
  const mean = (values: number[]) => values.reduce((sum, value) => sum + value, 0) / values.length;
  const octave = mean(points.map((point) => point.octave));
  const db = mean(points.map((point) => point.db));
  const rise = points.reduce((sum, point) => sum + (point.octave - octave) * (point.db - db), 0);
  return rise / points.reduce((sum, point) => sum + (point.octave - octave) ** 2, 0);
}
