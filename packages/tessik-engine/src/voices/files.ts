import type { Port } from '../networks/index.ts';

/** What a file is, by what it asks for and gives. */
export type VoiceFile =
  | { kind: 'voice'; names: VoiceNames; features: number; hasPitch: boolean; hasSeed: boolean }
  /** `features` is null where the file doesn't say how many numbers a frame has. */
  | { kind: 'encoder'; features: number | null };

/** How exports call what a voice hears. */
export interface VoiceNames {
  features: string;
  count: string;
}

const NAMES: readonly VoiceNames[] = [
  { features: 'phone', count: 'phone_lengths' },
  { features: 'feats', count: 'p_len' },
];

/** Undefined for a network of another kind. */
export function voiceFileOf(inputs: readonly Port[], outputs: readonly Port[]): VoiceFile | undefined {
  const find = (name: string) => inputs.find((port) => port.name === name);
  if (inputs.length === 1 && find('source') && outputs.length > 0) {
    const size = outputs[0].shape.at(-1);
    return { kind: 'encoder', features: typeof size === 'number' ? size : null };
  }
  const names = NAMES.find(({ features, count }) => find(features) && find(count));
  const features = names && find(names.features)!.shape.at(-1);
  if (!names || typeof features !== 'number') return undefined;
  return { kind: 'voice', names, features, hasPitch: !!find('pitchf'), hasSeed: !!find('rnd') };
}

/** The encoder for a voice, as people know its file. */
export const encoderNameFor = (features: number): string =>
  features === 256 ? 'vec-256-layer-9.onnx' : `vec-${features}-layer-12.onnx`;
