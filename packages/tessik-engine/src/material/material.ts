import { closeSync, openSync, readSync } from 'node:fs';
import { mkdir, readFile, rename, rm, stat, utimes, writeFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import type { SampleLoop } from './sound-file.ts';

/** Decoded sound in the cache folder: interleaved 32-bit floats. */
export interface Material {
  file: string;
  channels: 1 | 2;
  frames: number;
  sampleRate: number;
  /** Of a sample at its own rate. */
  loop?: SampleLoop;
  /** Of what was sung from notes: its pitch each hundredth of a second, where 6000 is the middle C. */
  cents?: number[];
  /** Of a stretch of a recording: it reaches to the recording's own end. */
  isEnd?: true;
}

export const descriptionOf = (stem: string) => `${stem}.json`;

/** Notes that material is whole, so that a later start of the engine finds it. */
export const writeDescription = (stem: string, material: Material): Promise<void> =>
  writeFile(descriptionOf(stem), JSON.stringify(material));

/** Puts sound that is made in one piece into the cache. */
export async function storeSound(
  stem: string,
  samples: Float32Array,
  sampleRate: number,
  about: Pick<Material, 'cents'> = {},
): Promise<Material> {
  await mkdir(dirname(stem), { recursive: true });
  const material: Material = { ...about, file: `${stem}-1.f32`, channels: 1, frames: samples.length, sampleRate };
  const part = `${stem}.part`;
  try {
    await writeFile(part, new Uint8Array(samples.buffer, samples.byteOffset, samples.byteLength));
    await rename(part, material.file);
  } finally {
    await rm(part, { force: true });
  }
  await writeDescription(stem, material);
  return material;
}

/** The cache may be emptied at any time. */
export const isWhole = ({ file, frames, channels }: Material): Promise<boolean> =>
  stat(file).then(
    ({ size }) => size === frames * channels * 4,
    () => false,
  );

export async function readDescription(stem: string): Promise<Material | undefined> {
  try {
    const material = JSON.parse(await readFile(descriptionOf(stem), 'utf8')) as Material;
    if (!(await isWhole(material))) return undefined;
    const now = new Date();
    await utimes(descriptionOf(stem), now, now).catch(() => undefined);
    return material;
  } catch {
    return undefined;
  }
}

/** Reads material piece by piece, at any place, without keeping it in memory. */
export class MaterialReader {
  readonly material: Material;
  private readonly file: number;
  private readonly piece: Float32Array;
  private readonly bytes: Uint8Array;
  private start = 0;
  private filled = 0;

  constructor(material: Material, framesAtOnce = 4096) {
    this.material = material;
    this.file = openSync(material.file, 'r');
    this.piece = new Float32Array(framesAtOnce * material.channels);
    this.bytes = new Uint8Array(this.piece.buffer);
  }

  private load(frame: number): void {
    const { channels } = this.material;
    const read = readSync(this.file, this.bytes, 0, this.bytes.length, frame * channels * 4);
    this.start = frame;
    this.filled = Math.floor(read / 4 / channels);
  }

  /** Puts `count` frames from `frame` on at `at`; before and after the material lies silence. */
  read(frame: number, left: Float32Array, right: Float32Array, at: number, count: number): void {
    const { channels, frames } = this.material;
    const { piece } = this;
    for (let i = 0; i < count; i++) {
      const wanted = frame + i;
      if (wanted < 0 || wanted >= frames) {
        left[at + i] = 0;
        right[at + i] = 0;
        continue;
      }
      if (wanted < this.start || wanted >= this.start + this.filled) this.load(wanted);
      const index = (wanted - this.start) * channels;
      const found = wanted < this.start + this.filled;
      left[at + i] = found ? piece[index] : 0;
      right[at + i] = found ? piece[index + channels - 1] : 0;
    }
  }

  close(): void {
    closeSync(this.file);
  }
}

const FRAMES_AT_ONCE = 2 ** 20;

export function readAll(material: Material): [left: Float32Array, right: Float32Array] {
  const reader = new MaterialReader(material, Math.min(Math.max(material.frames, 1), FRAMES_AT_ONCE));
  const left = new Float32Array(material.frames);
  const right = new Float32Array(material.frames);
  reader.read(0, left, right, 0, material.frames);
  reader.close();
  return [left, right];
}
