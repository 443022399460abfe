/*
 * Declares the typebox schemas that describe the values in a song, from single numbers up to whole
 * instruments and effect nodes. Bounded scalars come first, then small helpers that wrap a schema,
 * then objects put together from both, so a constant must stand above those that use it. Objects
 * built with `record` refuse fields they don't list. Some exports are plain maps of fields and
 * become a schema only once they are wrapped. Each bound looks at one value alone, so relations
 * such as `startBar` before `endBar` aren't expressed here.
 */
import { LEVEL_DB, METER_KINDS, PAN } from '@lumivane/core/music';
import Type, { type TSchema } from 'typebox';
import { oneOf } from '../engine/index.ts';

export { oneOf, pair } from '../engine/index.ts';

/** Ids stand in keys and places of the form `track:ID/note:ID`, so they hold no slash. */
export const id = Type.String({ minLength: 1, maxLength: 200, pattern: '^(?!__proto__$)[^/\\u0000-\\u001f]+$' });
/** Lane keys read `insert.ID.PARAM`. */
export const insertId = Type.String({ minLength: 1, maxLength: 100, pattern: '^(?!__proto__$)[^/.\\u0000-\\u001f]+$' });
/**
 * An empty list fails, but the same id twice passes, so users of the list have to cope with
 * duplicates.
 */
export const ids = Type.Array(id, { minItems: 1 });
export const text = Type.String({ maxLength: 2000 });
export const path = Type.String({ minLength: 1, maxLength: 4096 });
export const flag = Type.Boolean();
/**
 * A position, so 0 is allowed; a length takes `ticks`, which begins at 1.
 */
export const tick = Type.Integer({ minimum: 0, maximum: 1e9 });
/**
 * As wide as `tick` in both directions, so a move from one end of the range to the other still
 * fits.
 */
export const deltaTicks = Type.Integer({ minimum: -1e9, maximum: 1e9 });
export const ticks = Type.Integer({ minimum: 1, maximum: 1e9 });
/** More bars than any song has, and few enough to keep a table of them. */
export const MAX_BARS = 100_000;
/**
 * Bars count from 1. `fitLength` in settle.ts holds a growing song to the same upper limit.
 */
export const bar = Type.Integer({ minimum: 1, maximum: MAX_BARS });
export const pitch = Type.Integer({ minimum: 0, maximum: 127 });
/**
 * Begins at 1 because a MIDI note-on with velocity 0 means note-off.
 */
export const velocity = Type.Integer({ minimum: 1, maximum: 127 });
export const levelDb = Type.Number(LEVEL_DB);
export const pan = Type.Number(PAN);
/**
 * Takes an object with whatever keys and values; nothing inside is checked.
 */
export const any = Type.Record(Type.String(), Type.Unknown());

/**
 * The key may be missing, but null still fails; `erasable` is the one that takes null.
 */
export const optional = <T extends TSchema>(schema: T) => Type.Optional(schema);
/** A field that a command can also take away. */
export const erasable = <T extends TSchema>(schema: T) => Type.Optional(Type.Union([schema, Type.Null()]));
export const list = <T extends TSchema>(schema: T, options?: Type.TArrayOptions) => Type.Array(schema, options);
/**
 * Closed objects make a misspelt field an error instead of something that is silently ignored.
 */
export const record = <T extends Record<string, TSchema>>(fields: T) =>
  Type.Object(fields, { additionalProperties: false });

/**
 * Wraps each schema in a map and keeps the names: `each({ name: text }, optional)` gives `{ name:
 * optional(text) }`. The result is typed as a loose record, so the static types of the single
 * fields are lost.
 */
export const each = (fields: Record<string, TSchema>, make: (schema: TSchema) => TSchema): Record<string, TSchema> =>
  Object.fromEntries(Object.entries(fields).map(([name, schema]) => [name, make(schema)]));

export const lyric = record({ text, lang: optional(text), breathAfter: optional(flag) });
export const flow = record({
  stress: optional(Type.Number()),
  nudge: optional(Type.Number()),
  sub: optional(Type.Number()),
  slot: optional(Type.Number()),
  tie: optional(flag),
});
export const vocalMode = oneOf('normal', 'rap', 'growl', 'whisper');
/**
 * Onsets count from the start of their own bar, not of the song, and aren't compared with the
 * bar's length here. The note's own `tie` is text while the one in `flow` is a boolean, so the two
 * can't be swapped.
 */
export const bars = list(
  record({
    barNumber: bar,
    notes: list(
      record({
        id: optional(id),
        onsetTickInBar: tick,
        durationTicks: ticks,
        midiPitch: optional(pitch),
        velocity: optional(velocity),
        lyric: optional(lyric),
        vocalMode: optional(vocalMode),
        flow: optional(flow),
        tie: optional(text),
      }),
    ),
  }),
);

/**
 * `op` tells the variants apart, and each takes only its own fields. `rhythmic_scale` knows
 * exactly two factors: 0.5 and 2 pass, 1.5 fails.
 */
export const transforms = list(
  Type.Union([
    record({ op: Type.Literal('transpose_diatonic'), steps: Type.Integer({ minimum: -70, maximum: 70 }) }),
    record({ op: Type.Literal('invert'), pivotDegree: Type.Integer({ minimum: -70, maximum: 70 }) }),
    record({ op: Type.Literal('rhythmic_scale'), factor: Type.Union([Type.Literal(0.5), Type.Literal(2)]) }),
    record({
      op: Type.Literal('apply_groove'),
      grooveId: text,
      strength: optional(Type.Number({ minimum: 0, maximum: 1 })),
    }),
    record({ op: Type.Literal('answer'), endDegree: Type.Integer({ minimum: -70, maximum: 70 }) }),
    record({ op: Type.Literal('tension'), steps: Type.Integer({ minimum: -70, maximum: 70 }) }),
  ]),
  { maxItems: 32 },
);
export const groove = record({
  swingPercent: Type.Number({ minimum: 40, maximum: 75 }),
  offsets: list(Type.Number({ minimum: -120, maximum: 120 }), { maxItems: 64 }),
});
export const motifRef = record({ motifId: id, transforms: optional(transforms) });

/**
 * A map of fields to be wrapped by its user. `endBar` is the last bar covered, not the one after
 * it: settle.ts counts a clip that starts in bar 4 as overlapping one that ends in bar 4. `bars`
 * and `motifRef` may both be given or both be missing as far as this goes.
 */
export const barClip = {
  trackId: id,
  startBar: bar,
  endBar: bar,
  bars: optional(bars),
  motifRef: optional(motifRef),
  clipId: optional(id),
};

/** A pack is a folder right in the sound library. */
const packId = Type.String({ minLength: 1, maxLength: 255, pattern: '^(?!\\.\\.?$)[^/\\\\\\u0000-\\u001f]+$' });
export const asset = record({ packId: optional(packId), path });
/**
 * `engine` isn't tied to the other fields, so a `sampler` block passes beside each engine. Once
 * that block is there it needs `zones`, though the list may be empty. `bank` is a 14-bit MIDI
 * number: 127 * 128 + 127 = 16383.
 */
export const instrument = record({
  engine: oneOf('synth', 'sf2', 'sfz', 'one_shot', 'sampler'),
  preset: optional(text),
  asset: optional(asset),
  program: optional(Type.Integer({ minimum: 0, maximum: 127 })),
  bank: optional(Type.Integer({ minimum: 0, maximum: 16383 })),
  sampler: optional(
    record({
      zones: list(
        record({
          path,
          startSeconds: Type.Number({ minimum: 0 }),
          endSeconds: Type.Number({ minimum: 0 }),
          rootKey: pitch,
          lowKey: pitch,
          highKey: pitch,
          oneShot: optional(flag),
          beats: optional(Type.Number({ exclusiveMinimum: 0, maximum: 10_000 })),
          fadeMs: optional(Type.Number({ minimum: 0, maximum: 1000 })),
          loop: optional(
            record({ startSeconds: Type.Number({ minimum: 0 }), endSeconds: Type.Number({ minimum: 0 }) }),
          ),
        }),
        { maxItems: 256 },
      ),
      attackMs: optional(Type.Number({ minimum: 0 })),
      decayMs: optional(Type.Number({ minimum: 0 })),
      sustain: optional(Type.Number({ minimum: 0, maximum: 1 })),
      releaseMs: optional(Type.Number({ minimum: 0 })),
      gainDb: optional(levelDb),
      tuneCents: optional(Type.Number({ minimum: -1200, maximum: 1200 })),
      pitchTrack: optional(flag),
      cutoffHz: optional(Type.Number({ minimum: 20, maximum: 20_000 })),
      resonanceDb: optional(Type.Number({ minimum: 0, maximum: 40 })),
    }),
  ),
});

/**
 * No field is optional by itself; whoever needs a partial track has to wrap them, as `each` can.
 * `vocal` is made with `Type.Object` and not `record`, so it lets unknown keys through.
 */
export const trackFields = {
  name: text,
  role: text,
  kind: oneOf('audio', 'instrument', 'vocal'),
  voicing: oneOf('mono', 'poly'),
  colorSlot: Type.Integer({ minimum: 0, maximum: 1000 }),
  instrument,
  vocalBackend: text,
  vocal: Type.Object({ voicebank: optional(Type.Object({ packId: optional(packId), path: optional(path) })) }),
  voiceConversion: any,
};
/**
 * `monitor` matters to undo: song.ts takes a missing value as `off` and won't let undo or redo
 * switch it on.
 */
export const trackRecord = {
  armed: flag,
  monitor: oneOf('off', 'direct', 'fx'),
  inputDevice: text,
  inputChannels: list(Type.Integer({ minimum: 0, maximum: 1000 }), { maxItems: 64 }),
};

/**
 * The reverb below uses this by shorthand, so the constant's name is also the name of the field in
 * the data.
 */
const seconds = Type.Number({ minimum: 0, maximum: 60 });
const hertz = Type.Number({ minimum: 1, maximum: 96_000 });
const share = Type.Number({ minimum: 0, maximum: 1 });
const ampLevel = Type.Number({ minimum: -24, maximum: 24 });
/**
 * `type` picks the variant, except for the two `custom` ones, which differ by `kind`: one needs
 * `irPath`, the other `assetPath`, and a mix of the two matches neither. Delay feedback stops at
 * 0.99 so that repeats die away: after 100 of them about 0.37 of the level is left.
 */
export const effectNode = Type.Union([
  record({
    type: Type.Literal('filter'),
    kind: oneOf('highPass', 'lowPass', 'peak', 'lowShelf', 'highShelf'),
    freq: hertz,
    q: optional(Type.Number({ minimum: 0.01, maximum: 100 })),
    gainDb: optional(Type.Number({ minimum: -60, maximum: 60 })),
  }),
  record({
    type: Type.Literal('delay'),
    samples: Type.Integer({ minimum: 0, maximum: 10_000_000 }),
    feedback: optional(Type.Number({ minimum: 0, maximum: 0.99 })),
    mix: optional(share),
  }),
  record({
    type: Type.Literal('dynamics'),
    kind: oneOf('compressor', 'limiter', 'gate'),
    thresholdDb: Type.Number({ minimum: -120, maximum: 24 }),
    ratio: optional(Type.Number({ minimum: 1, maximum: 1000 })),
    attackMs: optional(Type.Number({ minimum: 0, maximum: 10_000 })),
    releaseMs: optional(Type.Number({ minimum: 0, maximum: 60_000 })),
    makeupDb: optional(Type.Number({ minimum: -60, maximum: 60 })),
  }),
  record({
    type: Type.Literal('bassMono'),
    freq: hertz,
    slopeDbPerOct: optional(Type.Union([Type.Literal(12), Type.Literal(24)])),
  }),
  record({ type: Type.Literal('reverb'), seconds, damping: optional(share), mix: optional(share) }),
  record({
    type: Type.Literal('custom'),
    kind: oneOf('hal.convolutionReverb', 'tessik.cabSim'),
    irPath: path,
    mix: optional(share),
  }),
  record({
    type: Type.Literal('custom'),
    kind: Type.Literal('tessik.nam'),
    assetPath: path,
    inputDb: optional(ampLevel),
    outputDb: optional(ampLevel),
  }),
]);

export const tap = oneOf('post', 'pre');
/**
 * `strip` is the one listened to, so sound runs from it to the strip that owns the insert;
 * `flowOf` in settle.ts relies on that direction.
 */
export const sidechain = record({ strip: id, tap });
/**
 * Either the bare string or an object; settle.ts tells them apart by `typeof`.
 */
export const output = Type.Union([Type.Literal('master'), record({ bus: id })]);
export const meterKind = oneOf(...METER_KINDS);

const stripParam = oneOf('fader_db', 'pan', 'mute');
/**
 * Variants name their owner by `trackId` or by `stripId`, and `trackTouchedBy` in settle.ts looks
 * for the `trackId` key itself. A new variant has to pick its key with that in mind.
 */
export const target = Type.Union([
  record({ kind: Type.Literal('strip'), stripId: id, param: stripParam }),
  record({ kind: oneOf('send', 'sendPan', 'sendMute'), stripId: id, bus: id }),
  record({ kind: Type.Literal('insert'), stripId: id, insertId, param: text }),
  record({ kind: Type.Literal('expression'), trackId: id, param: text }),
  record({ kind: Type.Literal('controller'), trackId: id, controller: text }),
]);
/**
 * Points may come in whatever order and share a tick; neither is checked here.
 */
export const points = list(record({ tick, value: Type.Number(), interp: oneOf('gap', 'step', 'linear', 'smooth') }), {
  maxItems: 100_000,
});

export const tempo = Type.Number({ minimum: 20, maximum: 400 });
export const tempoPoint = record({
  position: record({ bar, tickInBar: optional(tick) }),
  bpm: tempo,
  curve: optional(oneOf('linear', 'step')),
});
/**
 * The denominator must be a power of two up to 64: 7/8 passes, 7/6 fails.
 */
export const meterChange = record({
  bar,
  numerator: Type.Integer({ minimum: 1, maximum: 64 }),
  denominator: Type.Enum([1, 2, 4, 8, 16, 32, 64], { type: 'integer' }),
});
export const chords = list(record({ bar, onsetTickInBar: tick, durationTicks: ticks, roman: text, symbol: text }), {
  maxItems: 10_000,
});
export const sectionFields = {
  type: oneOf('intro', 'verse', 'prechorus', 'chorus', 'bridge', 'solo', 'break', 'outro'),
  startBar: bar,
  endBar: bar,
  keySignature: record({ root: text, scale: text }),
  targetEnergy: share,
  chordProgression: chords,
};
/**
 * `offsetTicks` counts from the start of the motif. At least one event is needed, and an offset
 * isn't held against `lengthTicks` here.
 */
export const motifFields = {
  role: optional(text),
  events: list(
    record({
      offsetTicks: tick,
      durationTicks: ticks,
      scaleDegree: optional(Type.Integer({ minimum: -100, maximum: 100 })),
      chromaticAlter: optional(Type.Integer({ minimum: -12, maximum: 12 })),
      accentWeight: optional(share),
    }),
    { minItems: 1, maxItems: 10_000 },
  ),
  lengthTicks: ticks,
  baseOctave: optional(Type.Integer({ minimum: -2, maximum: 10 })),
  transforms: optional(transforms),
};
