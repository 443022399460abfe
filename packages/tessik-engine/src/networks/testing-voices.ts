/*
 * Builds two tiny ONNX models whose output is easy to foretell. The encoder turns every 320th
 * sample into a frame of `FEATURES` zeros, so only the number of frames depends on the sound. The
 * voice stretches `pitchf` to samples, sums up the phase and takes its sine; the level is the
 * smaller of the pitch and 0.3, so a pitch of 0 is silent.
 */
import { constant, input, model, node, output, whole } from './testing.ts';

/** So many numbers a frame of the test voice has. */
export const FEATURES = 8;
/**
 * Samples in a second. A pitch of 400 Hz therefore makes a full turn in 100 samples.
 */
const VOICE_RATE = 40_000;
/**
 * Samples for which one pitch value lasts: 40,000 / 100 = 400, so 3 values give 1200 samples.
 */
const each = VOICE_RATE / 100;

/** Says nothing, 50 times a second. */
export const testEncoder = (): Buffer =>
  model(
    node('Slice', ['source', 'start', 'end', 'axis', 'step'], 'frames'),
    node('Reshape', ['frames', 'shape'], 'column'),
    node('Mul', ['column', 'nothing'], 'said'),
    constant('start', [1], whole(0)),
    constant('end', [1], whole(1e9)),
    constant('axis', [1], whole(2)),
    constant('step', [1], whole(320)),
    constant('shape', [3], whole(1, -1, 1)),
    constant('nothing', [1, 1, FEATURES], new Float32Array(FEATURES)),
    input('source', [1, 1, 'samples']),
    output('said', [1, 'frames', FEATURES]),
  );

/** Sounds a sine at the pitch that it is given. */
export const testVoice = (): Buffer =>
  model(
    node('Unsqueeze', ['pitchf', 'last'], 'column'),
    node('Expand', ['column', 'each'], 'rows'),
    node('Reshape', ['rows', 'flat'], 'hertz'),
    node('Mul', ['hertz', 'turn'], 'steps'),
    node('CumSum', ['steps', 'axis'], 'phase'),
    node('Sin', ['phase'], 'sine'),
    node('Min', ['hertz', 'loud'], 'level'),
    node('Mul', ['sine', 'level'], 'audio'),
    constant('last', [1], whole(2)),
    constant('each', [3], whole(1, 1, each)),
    constant('flat', [3], whole(1, 1, -1)),
    constant('turn', [1], Float32Array.of((2 * Math.PI) / VOICE_RATE)),
    constant('axis', [], whole(2)),
    constant('loud', [1], Float32Array.of(0.3)),
    input('phone', [1, 'steps', FEATURES]),
    input('phone_lengths', [1], 'int64'),
    input('pitch', [1, 'steps'], 'int64'),
    input('pitchf', [1, 'steps']),
    input('ds', [1], 'int64'),
    input('rnd', [1, 192, 'steps']),
    output('audio', [1, 1, 'samples']),
  );
