import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import {
  cast,
  constant,
  input,
  model,
  node,
  output,
  whole,
} from '../../packages/tessik-engine/src/networks/testing.ts';

/** The numbers of the sounds are also their lengths in frames, and how loud they are in hundredths. */
const SOUNDS = ['SP', 'AP', 'l', 'm', 'h', 'zh', ...Array(34).fill(''), 'a', 'i', 'ao'];
const HOP = 512;
const RATE = 44_100;

const count = ['one', 'n'];
const frames = ['one', 'frames'];

/** Hears each sound as its number, and how long it is or the stretch that it belongs to. */
export const linguistic = (length: 'word_dur' | 'ph_dur') =>
  model(
    cast('tokens', 'numbers', 'float32'),
    node('Unsqueeze', ['numbers', 'last'], 'encoder_out'),
    cast('tokens', 'x_masks', 'bool'),
    constant('last', [1], whole(2)),
    input('tokens', count, 'int64'),
    ...(length === 'word_dur' ? [input('word_div', ['one', 'w'], 'int64')] : []),
    input(length, ['one', 'w'], 'int64'),
    output('encoder_out', [...count, 1]),
    output('x_masks', count, 'bool'),
  );

const lengths = () =>
  model(
    node('Squeeze', ['encoder_out', 'last'], 'ph_dur_pred'),
    constant('last', [1], whole(2)),
    input('encoder_out', [...count, 1]),
    input('x_masks', count, 'bool'),
    input('ph_midi', count, 'int64'),
    output('ph_dur_pred', count),
  );

/** Sings what it is given higher by as many semitones as it is lively. */
const pitch = () =>
  model(
    node('Add', ['pitch', 'expr'], 'pitch_pred'),
    ...['note_midi', 'pitch', 'expr'].map((name) => input(name, name === 'note_midi' ? ['one', 'm'] : frames)),
    input('note_rest', ['one', 'm'], 'bool'),
    input('note_dur', ['one', 'm'], 'int64'),
    input('retake', frames, 'bool'),
    input('steps', [], 'int64'),
    output('pitch_pred', frames),
  );

/** Half as tense as a voice can be. */
const colour = () =>
  model(
    node('Add', ['tension', 'half'], 'tension_pred'),
    constant('half', [1], Float32Array.of(5)),
    ...['pitch', 'tension'].map((name) => input(name, frames)),
    input('retake', [...frames, 1], 'bool'),
    input('speedup', [], 'int64'),
    output('tension_pred', frames),
  );

/** Gives for each frame the number of its sound, times a tenth of the tension, as a spectrum of one band. */
const acoustic = () =>
  model(
    node('Sub', ['f0', 'f0'], 'nothing'),
    node('Add', ['nothing', 'half'], 'halves'),
    node('Add', ['nothing', 'all'], 'ones'),
    node('CumSum', ['ones', 'axis'], 'ends'),
    node('Sub', ['ends', 'halves'], 'middles'),
    node('Unsqueeze', ['middles', 'last'], 'moments'),
    cast('durations', 'long', 'float32'),
    node('CumSum', ['long', 'axis'], 'until'),
    node('Sub', ['until', 'long'], 'since'),
    node('Unsqueeze', ['until', 'second'], 'to'),
    node('Unsqueeze', ['since', 'second'], 'from'),
    node('Greater', ['moments', 'from'], 'after'),
    node('Less', ['moments', 'to'], 'before'),
    node('And', ['after', 'before'], 'during'),
    cast('during', 'mask', 'float32'),
    cast('tokens', 'numbers', 'float32'),
    node('Unsqueeze', ['numbers', 'last'], 'levels'),
    node('MatMul', ['mask', 'levels'], 'sounding'),
    node('Unsqueeze', ['tension', 'last'], 'tense'),
    node('Mul', ['tense', 'tenth'], 'tenseness'),
    node('Mul', ['sounding', 'tenseness'], 'mel'),
    constant('half', [1], Float32Array.of(0.5)),
    constant('tenth', [1], Float32Array.of(0.1)),
    constant('all', [1], Float32Array.of(1)),
    constant('axis', [], whole(1)),
    constant('last', [1], whole(2)),
    constant('second', [1], whole(1)),
    input('tokens', count, 'int64'),
    input('durations', count, 'int64'),
    input('f0', frames),
    input('tension', frames),
    input('spk_embed', [...frames, 4]),
    input('depth', [], 'int64'),
    input('speedup', [], 'int64'),
    output('mel', [...frames, 1]),
  );

/** A sine at the pitch that it is given, as loud as the spectrum says in hundredths. */
const vocoder = () => {
  const stretched = (from: string, to: string) => [
    node('Expand', [from, 'long'], `${to}-frames`),
    node('Reshape', [`${to}-frames`, 'flat'], to),
  ];
  return model(
    node('Unsqueeze', ['f0', 'last'], 'hertz'),
    ...stretched('hertz', 'pitch'),
    ...stretched('mel', 'loud'),
    node('Mul', ['pitch', 'turn'], 'steps'),
    node('CumSum', ['steps', 'axis'], 'phase'),
    node('Sin', ['phase'], 'sine'),
    node('Mul', ['sine', 'loud'], 'much'),
    node('Mul', ['much', 'hundredth'], 'waveform'),
    constant('turn', [1], Float32Array.of((2 * Math.PI) / RATE)),
    constant('hundredth', [1], Float32Array.of(0.01)),
    constant('axis', [], whole(1)),
    constant('last', [1], whole(2)),
    constant('long', [3], whole(1, 1, HOP)),
    constant('flat', [2], whole(1, -1)),
    input('mel', [...frames, 1]),
    input('f0', frames),
    output('waveform', ['one', 'samples']),
  );
};

const DICTIONARY = `
symbols:
  - {symbol: a, type: vowel}
  - {symbol: i, type: vowel}
  - {symbol: ao, type: vowel}
  - {symbol: l, type: liquid}
entries:
  - {grapheme: la, phonemes: [l, a]}
  - {grapheme: mi, phonemes: [m, i]}
  - {grapheme: hao, phonemes: [h, ao]}
`;

const config = (more = '') => `phonemes: ${more ? '../' : ''}phonemes.txt\nhidden_size: 4\n${more}`;

const FILES = {
  'character.txt': 'name=Mira\nauthor=Somebody',
  'character.yaml':
    'singer_type: diffsinger\nsubbanks:\n  - {color: Soft, suffix: soft}\n  - {color: Loud, suffix: loud}',
  'readme.txt': 'CC BY-NC 4.0',
  'phonemes.txt': SOUNDS.join('\n'),
  'dsconfig.yaml': `${config()}acoustic: acoustic.onnx\nvocoder: sine\nspeakers: [embeds/soft, embeds/loud]\nuse_tension_embed: true`,
  'acoustic.onnx': acoustic(),
  'embeds/soft.emb': new Uint8Array(16),
  'embeds/loud.emb': new Uint8Array(16),
  'dsdur/dsconfig.yaml': config('linguistic: words.onnx\ndur: dur.onnx'),
  'dsdur/dsdict.yaml': DICTIONARY,
  'dsdur/words.onnx': linguistic('word_dur'),
  'dsdur/dur.onnx': lengths(),
  'dspitch/dsconfig.yaml': config('linguistic: words.onnx\npitch: pitch.onnx'),
  'dspitch/words.onnx': linguistic('ph_dur'),
  'dspitch/pitch.onnx': pitch(),
  'dsvariance/dsconfig.yaml': config('linguistic: words.onnx\nvariance: colour.onnx'),
  'dsvariance/words.onnx': linguistic('ph_dur'),
  'dsvariance/colour.onnx': colour(),
  'dsvocoder/vocoder.yaml': 'name: sine\nmodel: sine.onnx',
  'dsvocoder/sine.onnx': vocoder(),
} satisfies Record<string, string | Uint8Array>;

/**
 * Writes a singer of small networks into a folder, who sings a sine a semitone higher than it is written. `changes` has
 * other files, and null for those that are to be missing.
 */
export function writeSinger(folder: string, changes: Record<string, string | Uint8Array | null> = {}): string {
  for (const [name, content] of Object.entries({ ...FILES, ...changes })) {
    if (content === null) continue;
    const file = join(folder, name);
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, content);
  }
  return folder;
}
