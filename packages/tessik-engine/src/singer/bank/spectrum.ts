import { Fourier } from '../../signal/index.ts';

const SIZE = 2048;
const HIGHEST_HZ = 5000;
const fourier = new Fourier(SIZE);

/** The power of a stretch under a Hann window, by frequency. */
export function powersOf(sound: Float32Array, middle: number, half: number): Float32Array {
  const re = new Float32Array(SIZE);
  const im = new Float32Array(SIZE);
  const reach = Math.min(Math.floor(half), SIZE / 2 - 1);
  const centre = Math.round(middle);
  for (let i = -reach; i <= reach; i++)
    re[i + reach] = (sound[centre + i] ?? 0) * (0.5 + 0.5 * Math.cos((Math.PI * i) / half));
  fourier.forward(re, im);
  return Float32Array.from({ length: SIZE / 2 }, (_, bin) => re[bin] ** 2 + im[bin] ** 2);
}

/** How strong the voice is that repeats a stretch with these powers at a pitch: its harmonics may miss the formants. */
export function strengthAt(powers: Float32Array, sampleRate: number, hz: number): number {
  let sum = 0;
  for (let harmonic = hz; harmonic < Math.min(HIGHEST_HZ, sampleRate / 2 - hz); harmonic += hz) {
    const place = (harmonic * SIZE) / sampleRate;
    const bin = Math.floor(place);
    sum += powers[bin] + (place - bin) * (powers[bin + 1] - powers[bin]);
  }
  return hz * sum;
}

const BANDS = Array.from({ length: 11 }, (_, edge) => 250 * (3700 / 250) ** (edge / 10));

/** How the mouth stands, in ten numbers, whatever the loudness. */
export function shapeOf(sound: Float32Array, sampleRate: number, middle: number): number[] {
  const powers = powersOf(sound, middle, 0.0125 * sampleRate);
  const bands = BANDS.slice(1).map((end, band) => {
    const from = Math.floor((BANDS[band] * SIZE) / sampleRate);
    const to = Math.max(from + 1, Math.floor((end * SIZE) / sampleRate));
    return Math.log10(powers.subarray(from, to).reduce((sum, power) => sum + power, 1e-12));
  });
  const mean = bands.reduce((sum, band) => sum + band, 0) / bands.length;
  return bands.map((band) => band - mean);
}
