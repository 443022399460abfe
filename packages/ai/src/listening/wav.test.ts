/*
 * Checks the path from a WAV file to the clip that is sent: reading the samples, mixing to one
 * channel, changing the rate, cutting the length and writing the result. Generated tones test the
 * sound itself, and headers built by hand test what the reader accepts and refuses.
 */
import { expect, it } from 'vitest';
import { AUDIO_SR, encodeClip, readWav, toMono, wav16 } from './wav.ts';

const tone = (seconds: number, rate: number, hertz = 440) =>
  Float32Array.from({ length: seconds * rate }, (_, at) => Math.sin((2 * Math.PI * hertz * at) / rate));

/**
 * Counts upward passes through zero, one for each cycle, so over one second the count is close to
 * the pitch in hertz.
 */
function crossings(samples: Float32Array): number {
  return samples.reduce((sum, sample, at) => sum + Number(at > 0 && samples[at - 1]! < 0 && sample >= 0), 0);
}

it('mixes sound down to one slow channel without changing its pitch, and cuts it at 40 seconds', () => {
  const left = tone(1, 44_100);
  // Interleaved stereo: even places hold the tone, odd ones a silent right channel. The mean of
  // both halves the peak to 0.5.
  const data = Float32Array.from({ length: 88_200 }, (_, at) => (at % 2 === 0 ? left[at / 2]! : 0));
  const mono = toMono({ sampleRate: 44_100, channels: 2, frames: 44_100, data });
  expect(mono).toHaveLength(AUDIO_SR);
  expect(Math.abs(crossings(mono) - 440)).toBeLessThan(6);
  expect(Math.max(...mono)).toBeCloseTo(0.5, 1);

  // 8000 Hz lies below `AUDIO_SR`, so this also covers raising the rate: 320,000 samples kept
  // become 640,000.
  const clip = encodeClip(wav16(tone(50, 8000), 8000));
  expect(clip?.seconds).toBe(40);
  expect(readWav(clip!.wav)).toMatchObject({ channels: 1, sampleRate: AUDIO_SR, frames: 40 * AUDIO_SR });
});

/** A WAV file with an odd chunk before the samples, and the extensible form of the format. */
function oddWav(bits: number, tag: number, write: (view: DataView, at: number) => void, length: number): Uint8Array {
  const view = new DataView(new ArrayBuffer(12 + 12 + 48 + 8 + length));
  const names: [number, string][] = [
    [0, 'RIFF'],
    [8, 'WAVE'],
    [12, 'junk'],
    [24, 'fmt '],
    [72, 'data'],
  ];
  for (const [at, name] of names) for (let i = 0; i < 4; i++) view.setUint8(at + i, name.charCodeAt(i));
  // An odd size of 3 needs a padding byte, which puts the next chunk at 12 + 8 + 3 + 1 = 24.
  view.setUint32(16, 3, true);
  view.setUint32(28, 40, true);
  view.setUint16(32, 0xfffe, true);
  view.setUint16(34, 1, true);
  view.setUint32(36, 48_000, true);
  view.setUint16(46, bits, true);
  // The extensible form keeps the real format tag 24 bytes into the chunk's body, which starts at
  // 32.
  view.setUint16(56, tag, true);
  // A size beyond the file's end, as an interrupted writer leaves it.
  view.setUint32(76, 0xffffffff, true);
  write(view, 80);
  return new Uint8Array(view.buffer);
}

it('reads samples of every usual kind, and nothing that is none', () => {
  function writeFloats(view: DataView, at: number): void {
    view.setFloat32(at, 0.5, true);
    view.setFloat32(at + 4, -0.25, true);
  }
  expect([...readWav(oddWav(32, 3, writeFloats, 8))!.data]).toEqual([0.5, -0.25]);
  // Only the top byte is set: 0xC00000 as a signed number is -4,194,304, and divided by 8,388,608
  // gives -0.5.
  const writeDeep = (view: DataView, at: number) => view.setUint8(at + 2, 0xc0);
  expect([...readWav(oddWav(24, 1, writeDeep, 3))!.data]).toEqual([-0.5]);
  // Three refusals: bytes without a RIFF name, a valid file with no frames, and a sample width of
  // 12 bits that has no reader.
  expect(encodeClip(new Uint8Array(100))).toBeNull();
  expect(encodeClip(wav16(new Float32Array()))).toBeNull();
  expect(readWav(oddWav(12, 1, () => {}, 8))).toBeNull();
});
