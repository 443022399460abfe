/** What a controller adds to a value at its upper end. */
export interface Modulation {
  /** From 128 on not the player's own: see `NOTE_CONTROLLERS`. */
  cc: number;
  depth: number;
  /** One of the instrument's own curves, or of those that every instrument has; straight when there is none. */
  curve?: number;
}

/** A value, or one that controllers move. */
export type Value = number | { base: number; by: readonly Modulation[] };

/** Numbers by which a value can follow the note itself. */
export const NOTE_CONTROLLERS = { velocity: 131, key: 133, random: 135, randomAround: 136, alternate: 137 } as const;

/** Times in seconds; levels from 0 to 1. */
export interface Envelope {
  delay?: Value;
  start?: Value;
  attack?: Value;
  hold?: Value;
  decay?: Value;
  sustain?: Value;
  release?: Value;
  /** Controllers move the release while it lasts: so a pedal holds notes more or less. */
  follows?: true;
}

export interface RegionFilter {
  kind: 'lowPass' | 'highPass' | 'bandPass' | 'notch';
  /** Falls by 6, 12, 24 or 36 dB in each octave. */
  poles: 1 | 2 | 4 | 6;
  cutoffHz: number;
  /** Cents by which it moves. */
  shift: Value;
  resonanceDb: Value;
  /** Cents for each key above `keyCenter`, and at full velocity. */
  keyTrack?: number;
  keyCenter?: number;
  velocityTrack?: number;
}

export interface Equaliser {
  hz: Value;
  octaves: Value;
  gainDb: Value;
}

export type Wave = 'triangle' | 'sine' | 'square' | 'saw' | 'ramp' | 'random';

export interface Lfo {
  wave: Wave;
  hz: Value;
  /** Where in its first turn it begins, from 0 to 1. */
  phase?: number;
  delay?: Value;
  /** Seconds in which it grows. */
  fade?: Value;
  /** Cents. */
  pitch?: Value;
  gainDb?: Value;
  /** -1 to 1 */
  pan?: Value;
  cutoff?: Value;
  /** Decibels and hertz of the first equaliser. */
  equaliser?: { gainDb?: Value; hz?: Value };
}

/** Sounds in full between its ends, and fades towards them. */
export interface Fade {
  /** The number of a controller, or what it follows. */
  by: 'key' | 'velocity' | number;
  in?: [low: number, high: number];
  out?: [low: number, high: number];
  /** With constant power (the standard) or in a straight line. */
  straight?: true;
}

/** A sample with the keys and the conditions under which it sounds, and how. All that is absent is as usual. */
export interface Region {
  path: string;
  /** What the sample is called where keys are named. */
  name?: string;

  lowKey: number;
  highKey: number;
  lowVelocity?: number;
  highVelocity?: number;
  /** When a key is let go, or only while no other key sounds, or only while one does. */
  trigger?: 'release' | 'releaseKey' | 'first' | 'legato';
  /** Sounds only while controllers are in these ranges. */
  controllers?: [cc: number, low: number, high: number][];
  /** Sounds at each `length`-th note of its keys. */
  turn?: { position: number; length: number };
  /** Sounds when a random number from 0 to 1 falls between them. */
  chance?: [low: number, high: number];
  /** Sounds when `key` was the last of all keys that switch; at first it is `standard`. */
  switch?: { key: number; standard?: number };

  /** Places in the sample, in its frames or in seconds. */
  unit: 'frames' | 'seconds';
  start?: Value;
  /** So much later at most. */
  startRandom?: number;
  end?: number;
  loop?: { start: number; end: number; untilRelease?: boolean };
  /** The loop that stands in the sample's own file goes before `loop`. */
  ownLoop?: boolean;
  /** Seconds in which it fades after its end. */
  tail?: number;
  /** Sounds to its end, however short the note is. */
  oneShot?: boolean;
  delay?: Value;
  /** The controller that holds it after its key is let go, in place of the pedal. */
  pedal?: number;

  rootKey: number;
  /** Cents. */
  tune?: Value;
  /** Cents from one key to the next. */
  keyCents?: number;
  velocityCents?: number;
  randomCents?: number;
  /** Cents at the upper and the lower end of the pitch wheel. */
  bend?: [up: number, down: number];
  pitchEnvelope?: Envelope & { cents: Value };

  gainDb?: Value;
  /** Factors that all apply. */
  amplitudes?: Value[];
  /** How much the velocity counts, from -1 to 1. */
  velocityTrack?: Value;
  /** Gains between which others lie on straight lines. */
  velocityCurve?: [velocity: number, gain: number][];
  fades?: Fade[];
  randomDb?: number;
  keyDb?: { center: number; perKey: number };
  /** Decibels that it loses for each second that its note has sounded. */
  releaseDecay?: number;
  /** -1 to 1 */
  pan?: Value;
  /** 1 as recorded, 0 mono, -1 with its sides exchanged. */
  width?: Value;
  envelope?: Envelope;

  filters?: RegionFilter[];
  filterEnvelope?: Envelope & { cents: Value };
  equalisers?: Equaliser[];
  lfos?: Lfo[];

  group?: number;
  /** Ends with the next sound of this group. */
  offBy?: number;
  /** Seconds in which it then fades; `release` as when its key is let go. */
  off?: number | 'release';
  /** So many notes of the group, and of the group on one key, sound at once. */
  polyphony?: number;
  keyPolyphony?: number;
}

/** An instrument made of samples, as its file tells of it. */
export interface Patch {
  regions: Region[];
  /** Where controllers stand at first, from 0 to 1; 0 when they aren't named. */
  controllers: Record<number, number>;
  /** Places between which values lie on straight lines, by their number. */
  curves?: Record<number, [at: number, value: number][]>;
}

/** The curve of a square. */
const SQUARE = 4;
/** From -1 to 1. */
const AROUND = 1;

/** What these controllers do on every instrument whose file says nothing of them. The volume's usual place changes nothing. */
export const USUAL: Record<'volume' | 'expression' | 'pan', Value> = {
  volume: { base: 0, by: [{ cc: 7, depth: (127 / 100) ** 2, curve: SQUARE }] },
  expression: { base: 0, by: [{ cc: 11, depth: 1, curve: SQUARE }] },
  pan: { base: 0, by: [{ cc: 10, depth: 1, curve: AROUND }] },
};

const START: Record<number, number> = { 7: 100 / 127, 10: 0.5, 11: 1 };

/** Where the controllers of an instrument stand that says nothing else. */
export const usualControllers = (): Record<number, number> => ({ ...START });

/** Whether controllers stand where a region wants them. */
export const isOn = (ranges: Region['controllers'], at: (cc: number) => number): boolean =>
  (ranges ?? []).every(([cc, low, high]) => {
    const value = at(cc);
    return value >= low && value <= high;
  });
