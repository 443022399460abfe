import type { Port } from '../../networks/index.ts';

/** What a model's inputs and outputs say of it, whatever its file is called. */
export type Form =
  | { family: 'mdx'; bins: number /** Free where the file leaves it open. */; frames?: number }
  | { family: 'demucs'; length: number; stems: number };

const SPECTRUM = '4,2048,336';
/** In samples, where the model leaves it open. */
const SEGMENT = 343_980;

/** The numbers after the first, which is how many pieces go in at once. */
const sizesOf = ({ shape }: Port) => shape.slice(1).map((size) => (typeof size === 'number' && size > 0 ? size : 0));
const endsLike = (port: Port, end: string) => sizesOf(port).join().endsWith(end);

function demucsIn(inputs: readonly Port[], outputs: readonly Port[]): Form | undefined {
  const wave = inputs.find((port) => port.shape.length === 3 && sizesOf(port)[0] === 2);
  const stemsOut = outputs.find((port) => port.shape.length === 4 && sizesOf(port)[1] === 2);
  const isWhole = inputs.length === 1 && outputs.length === 1;
  const isCore =
    inputs.length === 2 &&
    outputs.length === 2 &&
    inputs.some((port) => endsLike(port, SPECTRUM)) &&
    outputs.some((port) => port !== stemsOut && endsLike(port, SPECTRUM.slice(2)));
  if (!wave || !stemsOut || !(isWhole || isCore)) return undefined;
  const [stems] = sizesOf(stemsOut);
  const length = sizesOf(wave)[1] || SEGMENT;
  return stems === 4 || stems === 6 ? { family: 'demucs', length, stems } : undefined;
}

export function formOf(inputs: readonly Port[], outputs: readonly Port[]): Form | undefined {
  const [input] = inputs;
  const [output] = outputs;
  if (inputs.length === 1 && outputs.length === 1 && input.shape.length === 4 && output.shape.length === 4) {
    const [channels, bins, frames] = sizesOf(input);
    const [channelsOut, binsOut] = sizesOf(output);
    if (channels === 4 && bins > 0 && (channelsOut || 4) === 4 && (binsOut || bins) === bins)
      return { family: 'mdx', bins, ...(frames > 0 && { frames }) };
  }
  return demucsIn(inputs, outputs);
}

export const shapesOf = (ports: readonly Port[]): string =>
  ports.map(({ name, shape }) => `${name} [${shape.join(', ')}]`).join(', ');
