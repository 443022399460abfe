import { NOTE_CONTROLLERS, type Patch, type Value } from '../../samplers/index.ts';

/** The note for which a value is asked. */
export interface Struck {
  key: number;
  /** From 0 to 1. */
  velocity: number;
  random: number;
  /** How many there were before it. */
  number: number;
}

/** Curves that every instrument has, beside the straight one. */
const CURVES: Record<number, (x: number) => number> = {
  1: (x) => 2 * x - 1,
  2: (x) => 1 - x,
  3: (x) => 1 - 2 * x,
  4: (x) => x * x,
  5: (x) => Math.sqrt(x),
  6: (x) => Math.sqrt(1 - x),
};

/** On straight lines between points, and level beyond them. */
export function between(points: readonly (readonly [at: number, value: number])[], x: number): number {
  const next = points.findIndex(([at]) => at >= x);
  if (next < 0) return points.at(-1)![1];
  const [at, value] = points[next];
  if (next === 0 || at === x) return value;
  const [before, from] = points[next - 1];
  return from + ((value - from) * (x - before)) / (at - before);
}

/** Where an instrument's controllers stand, and what its values come to by them. */
export class Controls {
  /** Grows with each change. */
  version = 0;
  /** The pitch wheel, from -1 to 1. */
  private wheel = 0;
  private readonly patch: Patch;
  private readonly moved = new Map<number, number>();

  constructor(patch: Patch) {
    this.patch = patch;
  }

  get bend(): number {
    return this.wheel;
  }

  set bend(value: number) {
    if (value === this.wheel) return;
    this.wheel = value;
    this.version++;
  }

  /** From 0 to 1; without a value it goes back to where the instrument has it. */
  set(cc: number, value: number | undefined): void {
    if (this.moved.get(cc) === value) return;
    if (value === undefined) this.moved.delete(cc);
    else this.moved.set(cc, value);
    this.version++;
  }

  at(cc: number, note?: Struck): number {
    if (note && cc > 130) {
      if (cc === NOTE_CONTROLLERS.velocity) return note.velocity;
      if (cc === NOTE_CONTROLLERS.key) return note.key / 127;
      if (cc === NOTE_CONTROLLERS.random) return note.random;
      if (cc === NOTE_CONTROLLERS.randomAround) return 2 * note.random - 1;
      if (cc === NOTE_CONTROLLERS.alternate) return note.number % 2;
    }
    return this.moved.get(cc) ?? this.patch.controllers[cc] ?? 0;
  }

  private curved(curve: number | undefined, x: number): number {
    if (curve === undefined) return x;
    const own = this.patch.curves?.[curve];
    return own ? between(own, x) : (CURVES[curve]?.(x) ?? x);
  }

  valueOf(value: Value | undefined, note: Struck, standard = 0): number {
    if (typeof value !== 'object') return value ?? standard;
    let sum = value.base;
    for (const { cc, depth, curve } of value.by) sum += depth * this.curved(curve, this.at(cc, note));
    return sum;
  }
}
