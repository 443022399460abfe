/*
 * Sends a decaying beat that is loudest at frame 0 through the piecewise work, with a network that
 * changes nothing, and expects the same samples back.
 */
import { expect, it } from 'vitest';
import type { Network } from '../../networks/index.ts';
import { demucsWork } from './demucs.ts';
import { workThrough } from './pieces.ts';
import { RATE, type SoundReader } from './sound.ts';

it('keeps the beat with which a song begins', async () => {
  const length = 40 * 1024;
  // The last dimension but one tells the ports apart: 2 marks the wave, 2048 the spectrum.
  const ports = [
    { name: 'wave', type: 'float32', shape: [1, 2, length] },
    { name: 'spectrum', type: 'float32', shape: [1, 4, 2048, 40] },
  ];
  const network: Network = {
    inputs: ports,
    outputs: ports,
    backend: 'cpu',
    // The wave comes back silent, so whatever is heard has gone through the spectrum and back.
    run: async ({ spectrum }) => [new Float32Array(2 * length), Float32Array.from(spectrum!.data)],
    close: async () => undefined,
  };
  // Pieces begin before the song, where silence must be read.
  const beat = (frame: number) =>
    frame < 0 ? 0 : 0.8 * Math.cos((2 * Math.PI * 60 * frame) / RATE) * Math.exp(-frame / 8000);
  const read = (from: number, count: number) => {
    const sound = Float32Array.from({ length: count }, (_, i) => beat(from + i));
    return [sound, sound] as const;
  };
  const found: number[] = [];
  await workThrough(
    { frames: 2 * RATE, read } as unknown as SoundReader,
    1,
    demucsWork(network, { length, stems: 1 }),
    (_, [left]) => void found.push(...left),
    () => undefined,
  );
  expect(Math.max(...found.map((value, frame) => Math.abs(value - beat(frame))))).toBeLessThan(0.001);
});
