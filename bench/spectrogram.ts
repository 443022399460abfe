/*
 * Turns the sound of a WAV file into a PNG, written by hand. Each column is the spectrum of one
 * stretch of sound, each row a frequency, and brightness is the level in decibels.
 */
import { crc32, deflateSync } from 'node:zlib';
import { Fourier } from '../packages/tessik-engine/src/signal/index.ts';

const SIZE = 4096;
const COLUMNS = 1800;
const ROWS = 700;
const HIGHEST_HZ = 8000;
const SAMPLE_RATE = 48_000;
/** From black to white. */
const QUIETEST_DB = -75;
const LOUDEST_DB = -5;

/**
 * The checksum covers the type and the data but not the length, as PNG demands.
 */
function chunk(type: string, data: Uint8Array): Buffer {
  const body = Buffer.concat([Buffer.from(type), data]);
  const length = Buffer.alloc(4);
  length.writeUInt32BE(data.length);
  const sum = Buffer.alloc(4);
  sum.writeUInt32BE(crc32(body));
  return Buffer.concat([length, body, sum]);
}

/** A grey picture of a 24-bit stereo file: time to the right, up to 8 kHz upwards. */
export function spectrogram(wav: Buffer): Buffer {
  const start = wav.indexOf('data') + 8;
  const frames = Math.floor((wav.length - start) / 6);
  const fourier = new Fourier(SIZE);
  // Each row has one byte more than its pixels: PNG expects a filter type there, and the 0 it
  // keeps means none.
  const pixels = Buffer.alloc(ROWS * (COLUMNS + 1));
  for (let column = 0; column < COLUMNS; column++) {
    // Spreads the columns evenly. In a file shorter than one window they all start at 0, and the
    // rest of the window stays zero.
    const first = Math.floor((column * Math.max(0, frames - SIZE)) / COLUMNS);
    const re = new Float32Array(SIZE);
    const im = new Float32Array(SIZE);
    for (let i = 0; i < Math.min(SIZE, frames); i++) {
      const at = start + (first + i) * 6;
      const window = 0.5 - 0.5 * Math.cos((2 * Math.PI * i) / SIZE);
      re[i] = (window * (wav.readIntLE(at, 3) + wav.readIntLE(at + 3, 3))) / 2 ** 24;
    }
    fourier.forward(re, im);
    for (let row = 0; row < ROWS; row++) {
      // Row 0 is bin 683, at 8 kHz; the last row is bin 1.
      const bin = Math.round(((1 - row / ROWS) * HIGHEST_HZ * SIZE) / SAMPLE_RATE);
      // The small addend keeps silence at -180 dB instead of minus infinity.
      const db = 20 * Math.log10((4 * Math.hypot(re[bin], im[bin])) / SIZE + 1e-9);
      const share = (db - QUIETEST_DB) / (LOUDEST_DB - QUIETEST_DB);
      pixels[row * (COLUMNS + 1) + 1 + column] = 255 * Math.min(Math.max(share, 0), 1);
    }
  }
  const header = Buffer.alloc(13);
  header.writeUInt32BE(COLUMNS);
  header.writeUInt32BE(ROWS, 4);
  header[8] = 8;
  const signature = Buffer.from('\x89PNG\r\n\x1a\n', 'latin1');
  return Buffer.concat([
    signature,
    chunk('IHDR', header),
    chunk('IDAT', deflateSync(pixels)),
    chunk('IEND', new Uint8Array()),
  ]);
}
