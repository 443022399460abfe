/*
 * Turns the opcodes of one SFZ region, with what it inherits, into the fields of a `Region`.
 * `regionOf` is the way in: it reads single opcodes through `Values`, and goes to the plain record
 * where names form families, such as velocity curves, crossfades, controller ranges and numbered
 * LFOs. The helpers build one part each and mostly answer undefined where the region says nothing
 * about it, and the result passes through `withoutGaps`. Units change on the way: percent become
 * shares, semitones become cents, and inclusive ends become exclusive ones.
 */
import {
  type Fade,
  type Lfo,
  NOTE_CONTROLLERS,
  type Region,
  type RegionFilter,
  USUAL,
  type Value,
  type Wave,
} from '../region.ts';
import type { Opcodes } from './headers.ts';
import { keyIn, numberIn, type Values, withoutGaps } from './values.ts';

/** Opcodes of one region that begin alike: each velocity may have one. */
const MOST_ALIKE = 128;
/**
 * Counts the numbered ones before those without effect are dropped. The three simple LFOs come on
 * top.
 */
const MOST_LFOS = 24;
const MOST_EQUALISERS = 3;

/** Each controller is a factor of its own. */
function amplitudesOf(values: Values): Value[] {
  // In percent: 50 becomes the factor 0.5, while 100 changes nothing and is left out.
  const base = values.number('amplitude');
  const own = values.by('amplitude', 0.01);
  // A region that names controller 7 or 11 itself, for amplitude or volume, replaces the usual use
  // of it. With both, the controller would count twice.
  const isNamed = (cc: number) => [...own, ...values.by('volume')].some((one) => one.cc === cc);
  return [
    ...(base === undefined || base === 100 ? [] : [base / 100]),
    ...own.map((one) => ({ base: 0, by: [one] })),
    ...(isNamed(7) ? [] : [USUAL.volume]),
    ...(isNamed(11) ? [] : [USUAL.expression]),
  ];
}

/**
 * The usual pan controller stays in force beside the region's own pan, unless the region uses that
 * same controller. So `pan=-50` gives a base of -0.5 that the controller still moves. The cast
 * holds as long as `USUAL.pan` is an object with a controller in it.
 */
function panOf(values: Values): Value {
  const own = values.value('pan', { scale: 0.01 });
  if (own === undefined) return USUAL.pan;
  const { base, by } = typeof own === 'object' ? own : { base: own, by: [] };
  const [usual] = (USUAL.pan as Exclude<Value, number>).by;
  return by.some(({ cc }) => cc === usual.cc) ? own : { base, by: [...by, usual] };
}

/**
 * Decibels add up: `volume=-6` with `group_volume=-3` gives -9. A plain sum of 0 becomes
 * undefined, but a value with controllers is kept even when its base is 0.
 */
function gainOf(values: Values): Value | undefined {
  const own = values.value('volume', { alias: 'gain' }) ?? 0;
  const outer = ['group', 'master', 'global'].reduce((sum, name) => sum + (values.number(`${name}_volume`) ?? 0), 0);
  if (typeof own === 'object') return { ...own, base: own.base + outer };
  return own + outer || undefined;
}

/**
 * The limit counts what begins alike, before the callers check the full name, so names that don't
 * fit use up room too.
 */
const opcodesFrom = (region: Opcodes, start: string) =>
  Object.entries(region)
    .filter(([name]) => name.startsWith(start))
    .slice(0, MOST_ALIKE);

/**
 * Points by velocity, in rising order whatever the order of the opcodes. `amp_velcurve_64=0.8`
 * alone gives 0 at 0, 0.8 at 64 and 1 at 127.
 */
function curveOf(region: Opcodes): [number, number][] | undefined {
  const points = opcodesFrom(region, 'amp_velcurve_').flatMap(([name, text]): [number, number][] => {
    const velocity = /^amp_velcurve_(\d{1,3})$/.exec(name)?.[1];
    const gain = numberIn(text);
    return velocity === undefined || gain === undefined ? [] : [[Number(velocity), gain]];
  });
  if (points.length === 0) return undefined;
  // Later entries of a Map win, so a point given for 0 or 127 replaces the standard end.
  const all = new Map<number, number>([[0, 0], [127, 1], ...points]);
  return [...all].sort(([a], [b]) => a - b);
}

/**
 * Gathers up to four ends for each thing that fades, then makes one fade of them. `xfin_lovel=20`
 * and `xfin_hivel=60` become `in: [20, 60]` by velocity.
 */
function fadesOf(region: Opcodes): Fade[] | undefined {
  const ends = new Map<string, Partial<Record<'inlo' | 'inhi' | 'outlo' | 'outhi', number>>>();
  for (const [name, text] of opcodesFrom(region, 'xf')) {
    const [, way, end, by] = /^xf(in|out)_(lo|hi)(key|vel|cc\d+)$/.exec(name) ?? [];
    // Keys may be written as names, such as c4; velocities and controllers are numbers.
    const value = by === 'key' ? keyIn(text) : numberIn(text);
    if (by === undefined || value === undefined) continue;
    ends.set(by, { ...ends.get(by), [`${way}${end}`]: value });
  }
  const fades = [...ends].map(([by, { inlo, inhi, outlo, outhi }]): Fade => {
    // Controller values run from 0 to 1 here, keys and velocities from 0 to 127. The standard ends
    // are scaled along with the given ones, so an open upper end is 1 for a controller.
    const scale = by.startsWith('cc') ? 1 / 127 : 1;
    const kind = by.startsWith('cc') ? 'cc' : by;
    return {
      by: by === 'key' ? 'key' : by === 'vel' ? 'velocity' : Number(by.slice(2)),
      ...((inlo ?? inhi) !== undefined && { in: [(inlo ?? 0) * scale, (inhi ?? 0) * scale] }),
      ...((outlo ?? outhi) !== undefined && { out: [(outlo ?? 127) * scale, (outhi ?? 127) * scale] }),
      ...(region[`xf_${kind}curve`] === 'gain' && { straight: true }),
    };
  });
  return fades.length > 0 ? fades : undefined;
}

/**
 * Ranges of controllers within which the region sounds, as shares from 0 to 1. An end that isn't
 * given stays at 0 or 1.
 */
function controllersOf(region: Opcodes): Region['controllers'] {
  const ranges = new Map<number, [low: number, high: number]>();
  for (const [name, text] of [...opcodesFrom(region, 'lo'), ...opcodesFrom(region, 'hi')]) {
    // The prefixes also bring in names such as `lokey` and `hivel`, which fall out here.
    const [, end, cc] = /^(lo|hi)(?:hd)?cc(\d+)$/.exec(name) ?? [];
    const value = numberIn(text);
    if (end === undefined || value === undefined) continue;
    const [low, high] = ranges.get(Number(cc)) ?? [0, 1];
    // Values between two steps belong to the lower one.
    const place = name.includes('hdcc') ? value : (end === 'lo' ? value : value + 0.999) / 127;
    // `hicc1=63` reaches to 63.999 / 127, just below step 64. The lower end gives way by a
    // millionth, so that rounding doesn't shut out a controller that stands exactly on it.
    ranges.set(Number(cc), end === 'lo' ? [place - 1e-6, high] : [low, place]);
  }
  return ranges.size > 0 ? [...ranges].map(([cc, [low, high]]) => [cc, low, high]) : undefined;
}

const FILTERS: Record<string, RegionFilter['kind']> = {
  lpf: 'lowPass',
  hpf: 'highPass',
  bpf: 'bandPass',
  brf: 'notch',
};

/**
 * The first filter's opcodes have no number and the second's have a 2, as in `cutoff2` and
 * `fil2_type`. Without a cutoff above 0 there is no filter, whatever else is said of it.
 */
function filterOf(values: Values, number: '' | '2'): RegionFilter | undefined {
  const cutoffHz = values.number(`cutoff${number}`);
  if (cutoffHz === undefined || cutoffHz <= 0) return undefined;
  const fil = `fil${number}`;
  // Without a type it is a low pass with two poles. The pattern is open at its end, so `lpf_2p_sv`
  // counts as `lpf_2p`; a type that doesn't match gives no filter.
  const [, kind, poles] = /^([lhb][pr]f)_([1246])p/.exec(values.text(`${fil}_type`) ?? 'lpf_2p') ?? [];
  if (kind === undefined) return undefined;
  // A copy, since the random depth may be added to it below.
  const shift = [...values.by(`cutoff${number}`)];
  const random = values.number(`${fil}_random`);
  // Chance is handled as one more controller, so cutoff needs no separate field for it.
  if (random) shift.push({ cc: NOTE_CONTROLLERS.random, depth: random });
  return {
    kind: FILTERS[kind],
    poles: Number(poles) as RegionFilter['poles'],
    cutoffHz,
    shift: shift.length > 0 ? { base: 0, by: shift } : 0,
    resonanceDb: values.value(`resonance${number}`) ?? 0,
    ...withoutGaps({
      keyTrack: values.number(`${fil}_keytrack`),
      keyCenter: values.key(`${fil}_keycenter`),
      velocityTrack: values.number(`${fil}_veltrack`),
    }),
  };
}

/**
 * A band counts once it has a gain, or something that moves the gain; a frequency alone makes
 * none. `eq2_gain=3` by itself gives one band at 500 Hz, an octave wide. Gain by velocity joins
 * the other controllers.
 */
function equalisersOf(values: Values): Region['equalisers'] {
  const standard = [50, 500, 5000];
  const bands = standard.flatMap((hz, index) => {
    const eq = `eq${index + 1}`;
    const gainDb = values.value(`${eq}_gain`) ?? 0;
    const byVelocity = values.number(`${eq}_vel2gain`);
    const { base, by } = typeof gainDb === 'object' ? gainDb : { base: gainDb, by: [] };
    const all = byVelocity ? [...by, { cc: NOTE_CONTROLLERS.velocity, depth: byVelocity }] : by;
    if (base === 0 && all.length === 0) return [];
    return {
      hz: values.value(`${eq}_freq`, { standard: hz }) ?? hz,
      octaves: values.value(`${eq}_bw`, { standard: 1 }) ?? 1,
      gainDb: all.length > 0 ? { base, by: all } : base,
    };
  });
  return bands.length > 0 ? bands.slice(0, MOST_EQUALISERS) : undefined;
}

/**
 * Numbers that aren't listed are played as a sine.
 */
const WAVES: Record<number, Wave> = {
  0: 'triangle',
  1: 'sine',
  3: 'square',
  6: 'ramp',
  7: 'saw',
  12: 'random',
  [-1]: 'random',
};

function lfosOf(region: Opcodes, values: Values): Lfo[] | undefined {
  // A Set, since one LFO has several opcodes. Zeros in front are dropped, so `lfo01_freq` and
  // `lfo1_pitch` belong to the same number.
  const numbers = new Set(opcodesFrom(region, 'lfo').flatMap(([name]) => /^lfo0*(\d+)_/.exec(name)?.[1] ?? []));
  const rate = (lfo: string) => ({
    hz: values.value(`${lfo}_freq`) ?? 0,
    ...withoutGaps({ delay: values.value(`${lfo}_delay`), fade: values.value(`${lfo}_fade`) }),
  });
  const own = [...numbers].slice(0, MOST_LFOS).map((number): Lfo => {
    const lfo = `lfo${number}`;
    const equaliser = withoutGaps({ gainDb: values.value(`${lfo}_eq1gain`), hz: values.value(`${lfo}_eq1freq`) });
    return {
      wave: WAVES[values.number(`${lfo}_wave`) ?? 1] ?? 'sine',
      ...rate(lfo),
      ...withoutGaps({
        phase: values.number(`${lfo}_phase`),
        pitch: values.value(`${lfo}_pitch`),
        gainDb: values.value(`${lfo}_volume`),
        pan: values.value(`${lfo}_pan`, { scale: 0.01 }),
        cutoff: values.value(`${lfo}_cutoff`),
        equaliser,
      }),
    };
  });
  // The older LFOs have a fixed target each: `amplfo_depth=3` becomes a sine that moves the gain
  // by 3 dB.
  const simple = (['pitch', 'amp', 'fil'] as const).map((name): Lfo => {
    const target = ({ pitch: 'pitch', amp: 'gainDb', fil: 'cutoff' } as const)[name];
    const depth = values.value(`${name}lfo_depth`);
    return { wave: 'sine', ...rate(`${name}lfo`), ...(depth !== undefined && { [target]: depth }) };
  });
  // The simple LFOs are built for any region, so those without a depth, or with a depth of 0, have
  // to go here.
  const moves = ({ pitch, gainDb, pan, cutoff, equaliser }: Lfo) =>
    [pitch, gainDb, pan, cutoff, equaliser].some((depth) => depth !== undefined && depth !== 0);
  const found = [...own, ...simple].filter(moves);
  return found.length > 0 ? found : undefined;
}

/**
 * The flag is added even where the region describes no envelope, as spreading undefined gives
 * nothing.
 */
function envelopeOf(values: Values): Region['envelope'] {
  const envelope = values.envelope('ampeg');
  return values.number('ampeg_dynamic') ? { ...envelope, follows: true } : envelope;
}

/**
 * `attack` has no entry: it gives undefined, and the field is left out.
 */
const TRIGGERS: Record<string, Region['trigger']> = {
  first: 'first',
  legato: 'legato',
  release: 'release',
  release_key: 'releaseKey',
};

/** How a group's sounds end each other. */
function endingOf(values: Values): Pick<Region, 'off'> {
  // `off_mode=normal` wins over any `off_time`. `fast` ignores the time as well, and then nothing
  // is said, so `off_time=0.5` counts with another mode or with none.
  const mode = values.text('off_mode');
  const seconds = values.number('off_time');
  if (mode === 'normal') return { off: 'release' };
  return seconds !== undefined && mode !== 'fast' ? { off: seconds } : {};
}

function switchOf(values: Values, first: number | undefined): Region['switch'] {
  const key = values.key('sw_last');
  if (key === undefined) return undefined;
  // Without `sw_default`, the first switch that the file names is the one in force at the start.
  const standard = values.key('sw_default') ?? first;
  return { key, ...(standard !== undefined && { standard }) };
}

/** Pairs that reach from one end to the other say nothing. */
const pair = (
  low: number | undefined,
  high: number | undefined,
  from: number,
  to: number,
): [number, number] | undefined =>
  (low ?? from) <= from && (high ?? to) >= to ? undefined : [low ?? from, high ?? to];

/** How a region sounds; where its file lies is said elsewhere. */
export function regionOf(
  region: Opcodes,
  values: Values,
  { shift, firstSwitch }: { shift: number; firstSwitch: number | undefined },
): Omit<Region, 'path'> {
  const key = values.key('key');
  // `key` stands in for root, low and high key at once, and an opcode of their own goes before it.
  // With `key=60` and `note_offset=12` all three are 72: the root moves along, so the sample keeps
  // its pitch on the moved key.
  const at = (name: string, standard: number) => (values.key(name) ?? key ?? standard) + shift;
  const mode = values.text('loop_mode', 'loopmode');
  const loopStart = values.number('loop_start', 'loopstart');
  // An end that isn't given becomes `Number.MAX_SAFE_INTEGER` below. It has to be finite, since
  // patches are passed on as JSON, which turns Infinity into null.
  const loopEnd = values.number('loop_end', 'loopend');
  // A loop start is enough when no mode is given, but `no_loop` and `one_shot` win over it. Where
  // looping is allowed and no start is given, `ownLoop` is set too.
  const loops = mode?.startsWith('loop_') || (mode === undefined && loopStart !== undefined);
  // SFZ counts the last frame in, so one is added below: `end=999` plays 1000 frames. The end of a
  // loop is treated alike.
  const end = values.number('end');
  const length = values.number('seq_length') ?? 1;
  const tune = values.value('tune', { alias: 'pitch' }) ?? 0;
  // Semitones to cents, added to the tuning: `transpose=2` with `tune=-20` gives 180.
  const steps = 100 * (values.number('transpose') ?? 0);
  const bend: [number, number] = [values.number('bend_up') ?? 200, values.number('bend_down') ?? -200];
  // With a depth of 0 or none, the envelope is left out, whatever its times are. The filter
  // envelope follows the same rule.
  const pitchDepth = values.value('pitcheg_depth');
  const filterDepth = values.value('fileg_depth');
  const velocityTrack = values.value('amp_veltrack', { scale: 0.01, standard: 100 });
  const keyDb = values.number('amp_keytrack');
  // Missing filters are taken out, so a second one alone comes first in the list.
  const filters = [filterOf(values, ''), filterOf(values, '2')].flatMap((filter) => filter ?? []);
  const optional = {
    lowVelocity: values.number('lovel'),
    highVelocity: values.number('hivel'),
    trigger: TRIGGERS[values.text('trigger') ?? ''],
    controllers: controllersOf(region),
    turn: length > 1 ? { position: values.number('seq_position') ?? 1, length } : undefined,
    chance: pair(values.number('lorand'), values.number('hirand'), 0, 1),
    switch: switchOf(values, firstSwitch),
    start: values.value('offset'),
    startRandom: values.number('offset_random'),
    end: end === undefined ? undefined : end + 1,
    loop: loops
      ? {
          start: loopStart ?? 0,
          end: loopEnd === undefined ? Number.MAX_SAFE_INTEGER : loopEnd + 1,
          untilRelease: mode === 'loop_sustain',
        }
      : undefined,
    ownLoop: loopStart === undefined && (mode === undefined || loops) ? true : undefined,
    oneShot: mode === 'one_shot' ? true : undefined,
    delay: values.value('delay'),
    tune: typeof tune === 'object' ? { ...tune, base: tune.base + steps } : tune + steps || undefined,
    keyCents: values.number('pitch_keytrack'),
    velocityCents: values.number('pitch_veltrack'),
    randomCents: values.number('pitch_random'),
    bend: bend[0] === 200 && bend[1] === -200 ? undefined : bend,
    pitchEnvelope: pitchDepth ? { ...values.envelope('pitcheg'), cents: pitchDepth } : undefined,
    gainDb: gainOf(values),
    amplitudes: amplitudesOf(values),
    velocityTrack,
    velocityCurve: curveOf(region),
    fades: fadesOf(region),
    randomDb: values.number('amp_random'),
    keyDb: keyDb ? { center: values.key('amp_keycenter') ?? 60, perKey: keyDb } : undefined,
    releaseDecay: values.number('rt_decay'),
    pan: panOf(values),
    width: values.value('width', { scale: 0.01, standard: 100 }),
    envelope: envelopeOf(values),
    filters: filters.length > 0 ? filters : undefined,
    filterEnvelope: filterDepth ? { ...values.envelope('fileg'), cents: filterDepth } : undefined,
    equalisers: equalisersOf(values),
    lfos: lfosOf(region, values),
    group: values.number('group'),
    offBy: values.number('off_by', 'offby'),
    polyphony: values.number('polyphony'),
    keyPolyphony: values.number('note_polyphony'),
    pedal: values.number('sustain_cc'),
    ...endingOf(values),
  };
  // These stand outside `optional` because they have a value in any case: root 60 and the keys
  // from 0 to 127 before the shift. Offset, end and loop are counted in frames of the file.
  return {
    rootKey: at('pitch_keycenter', 60),
    lowKey: at('lokey', 0),
    highKey: at('hikey', 127),
    unit: 'frames',
    ...withoutGaps(optional),
  };
}
