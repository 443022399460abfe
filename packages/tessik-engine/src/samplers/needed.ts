import { isOn, type Patch, type Region } from './region.ts';
import type { Tempo } from './slices.ts';

/** What a track asks of its instrument. */
export interface Use {
  /** Of its notes, in their order. */
  pitch: Uint8Array;
  velocity: Uint8Array;
  /** Numbers of the controllers that it moves. */
  moves: ReadonlySet<number>;
  /** For what follows the tempo. */
  tempo?: () => Tempo;
}

/** The samples that a track's notes may sound, in their order, and then those that only keys played by hand would. */
export function samplesFor({ regions, controllers }: Patch, use: Use): { needed: string[]; others: string[] } {
  const { pitch, velocity, moves } = use;
  const keys = new Set(pitch);
  const canSound = ({ controllers: ranges = [], switch: switched }: Region) =>
    isOn(
      ranges.filter(([cc]) => cc < 128 && !moves.has(cc)),
      (cc) => controllers[cc] ?? 0,
    ) &&
    (!switched || switched.key === switched.standard || keys.has(switched.key));
  const possible = regions.filter(canSound);
  const byKey = new Map(
    [...keys].map((key) => [key, possible.filter((one) => key >= one.lowKey && key <= one.highKey)]),
  );
  const needed = new Set<string>();
  for (const sound of new Set(Array.from(pitch, (key, index) => key * 128 + velocity[index]))) {
    const struck = sound & 127;
    for (const { path, lowVelocity = 0, highVelocity = 127 } of byKey.get(sound >> 7) ?? [])
      if (struck >= lowVelocity && struck <= highVelocity) needed.add(path);
  }
  // From the middle outwards, and those first that a key of the computer sounds.
  const distance = ({ lowKey, highKey, lowVelocity = 0, highVelocity = 127 }: Region) =>
    Math.abs((lowKey + highKey) / 2 - 60) + (lowVelocity <= 100 && highVelocity >= 100 ? 0 : 40);
  const others = new Set(possible.toSorted((a, b) => distance(a) - distance(b)).map(({ path }) => path));
  return { needed: [...needed], others: [...others.difference(needed)] };
}
