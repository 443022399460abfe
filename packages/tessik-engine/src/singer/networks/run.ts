import { basename } from 'node:path';
import { Refusal } from '../../engine/index.ts';
import { keptNetwork, type Network } from '../../networks/index.ts';
import type { Part } from './bank.ts';
import { BankFault } from './fault.ts';
import type { Frames } from './frames.ts';
import type { Sound, Stretch } from './layout.ts';

export interface Values {
  data: ArrayLike<number>;
  shape: number[];
}
export type Feeds = Record<string, Values>;

export const row = (data: ArrayLike<number>): Values => ({ data, shape: [1, data.length] });
export const single = (value: number): Values => ({ data: [value], shape: [] });
export const filled = (length: number, value: number): Values => row(new Float32Array(length).fill(value));

/** A network of a singer. `use` keeps it open until another one does the same. */
export async function openFor(use: string, file: string): Promise<Network> {
  return named(file, () => keptNetwork(file, 'cpu', use));
}

/** The runtime's own words, with the file that it is about. Where the computer is to blame, they stay as they are. */
async function named<T>(file: string, work: () => Promise<T>): Promise<T> {
  try {
    return await work();
  } catch (error) {
    const { message } = error as Error;
    if (error instanceof Refusal || /alloc|memory/i.test(message)) throw error;
    const reason = message.slice(0, 200);
    throw new BankFault(`${basename(file)} 用不了：${reason}`, `${basename(file)} can’t be used: ${reason}`);
  }
}

/** What a network makes of some values, by the names of its outputs. */
export async function run(use: string, file: string, feeds: Feeds): Promise<Record<string, Float32Array>> {
  const network = await openFor(use, file);
  const results = await named(file, () => network.run(feeds));
  return Object.fromEntries(network.outputs.map(({ name }, index) => [name, results[index]]));
}

/** The result of that name, which has to be as long as it should be, and hold numbers only. */
export function resultOf(results: Record<string, Float32Array>, name: string, length: number): Float32Array {
  const found = Object.hasOwn(results, name) ? results[name] : undefined;
  if (found?.length === length && found.every(Number.isFinite)) return found;
  throw new BankFault(`模型没有给出能用的 ${name}`, `The model gives no ${name} that could be used`);
}

function tokensOf({ tokens, languages }: Part, names: readonly string[]): Feeds {
  const numbers = names.map((name) => {
    // Few singers learned to breathe.
    const number = tokens.get(name) ?? (name === 'AP' ? tokens.get('SP') : undefined);
    if (number === undefined) throw new BankFault(`音素表里没有 ${name}`, `Its list of sounds lacks ${name}`);
    return number;
  });
  const ofLanguage = names.map((name) => languages.get(name.split('/')[0]) ?? 0);
  return { tokens: row(numbers), languages: row(ofLanguage) };
}

/** The numbers of a speaker, once for each sound or frame. */
export async function speakerFor(part: Part, name: string | undefined, count: number): Promise<Feeds> {
  const own = await part.speaker(name);
  if (!own) return {};
  const data = new Float32Array(count * own.length);
  for (let at = 0; at < data.length; at += own.length) data.set(own, at);
  return { spk_embed: { data, shape: [1, count, own.length] } };
}

export const soundsFor = (part: Part, sounds: readonly Sound[]): Feeds =>
  tokensOf(
    part,
    sounds.map(({ name }) => name),
  );

/** What a part's networks hear of the words. */
async function encoded(use: string, part: Part, count: number, feeds: Feeds): Promise<Feeds> {
  const results = await run(`${use} words`, part.network('linguistic'), feeds);
  const { encoder_out: heard = new Float32Array() } = results;
  const out = resultOf(results, 'encoder_out', Math.max(1, Math.floor(heard.length / count)) * count);
  const { x_masks: masks = new Float32Array(count) } = results;
  return { encoder_out: { data: out, shape: [1, count, out.length / count] }, x_masks: row(masks) };
}

/** Some networks hear how long each sound is, others only how long the stretches are. */
export function wordsFor(use: string, part: Part, sounds: readonly Sound[], { lengths }: Frames): Promise<Feeds> {
  const stretches: { count: number; frames: number }[] = [];
  for (const [index, { isFirst }] of sounds.entries()) {
    if (isFirst) stretches.push({ count: 0, frames: 0 });
    const last = stretches.at(-1)!;
    last.count++;
    last.frames += lengths[index];
  }
  return encoded(use, part, sounds.length, {
    ...soundsFor(part, sounds),
    ph_dur: row(lengths),
    word_div: row(stretches.map(({ count }) => count)),
    word_dur: row(stretches.map(({ frames }) => frames)),
  });
}

/** How long each sound would be, in seconds. */
export async function guessLengths(
  part: Part,
  speaker: string | undefined,
  stretches: readonly Stretch[],
): Promise<number[]> {
  const frame = part.hop / part.rate;
  const names = stretches.flatMap(({ sounds }) => sounds);
  const words = await encoded('lengths', part, names.length, {
    ...tokensOf(part, names),
    word_div: row(stretches.map(({ sounds }) => sounds.length)),
    word_dur: row(stretches.map(({ seconds }) => Math.max(1, Math.round(seconds / frame)))),
  });
  const results = await run('lengths', part.network('dur'), {
    ...words,
    ph_midi: row(stretches.flatMap(({ pitches }) => pitches.map(Math.round))),
    ...(await speakerFor(part, speaker, names.length)),
  });
  return [...resultOf(results, 'ph_dur_pred', names.length)].map((length) => length * frame);
}
