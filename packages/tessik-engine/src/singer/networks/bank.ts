import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { listOf } from '@lumivane/core/formats';
import type { Texts } from '@lumivane/core/music';
import { BankFault } from './fault.ts';
import { fileIn, numberIn, readSettings, readText, type Settings } from './settings.ts';

const CONFIG = 'dsconfig.yaml';
const VOCODER = 'vocoder.yaml';
const MOST_TOKENS = 100_000;

/** Whether a folder is a singer of trained networks. */
export const isNetworkBank = (path: string): boolean => existsSync(join(path, CONFIG));

/** Whether it has networks for the pitch; else that is ours. */
export const findsPitch = (path: string): boolean => isNetworkBank(path) && isNetworkBank(join(path, 'dspitch'));

/** What some of a singer's networks share: they may have been trained apart, each with numbers of its own. */
export interface Part {
  settings: Settings;
  /** Samples a second, and from one frame to the next. */
  rate: number;
  hop: number;
  /** Numbers that tell a speaker. */
  width: number;
  /** The numbers of the sounds, and those of the languages. */
  tokens: ReadonlyMap<string, number>;
  languages: ReadonlyMap<string, number>;
  /** The file of a network. */
  network(name: string): string;
  /** The numbers of a speaker; those of the first for one that nobody knows. */
  speaker(name: string | undefined): Promise<Float32Array | undefined>;
}

export interface NetworkBank {
  sound: Part;
  lengths?: Part;
  pitch?: Part;
  colour?: Part;
  vocoder: { file: string; scale: number };
}

/** What a speaker is called by songs: its file's name, wherever that lies. */
export const speakerName = (named: string): string => basename(named.replaceAll('\\', '/')).replace(/\.emb$/i, '');

export const speakersIn = ({ speakers }: Settings): string[] =>
  listOf(speakers).filter((name) => typeof name === 'string' && name !== '') as string[];

function numbersOf(entries: Iterable<readonly [string, unknown]>, file: string): Map<string, number> {
  const numbers = new Map<string, number>();
  for (const [name, number] of entries) {
    const isFine = Number.isInteger(number) && (number as number) >= 0 && (number as number) < MOST_TOKENS;
    if (!isFine) throw new BankFault(`${basename(file)} 是坏的`, `${basename(file)} is damaged`);
    numbers.set(name, number as number);
  }
  return numbers;
}

/** The number of each sound: that of its line, or as the file says. */
async function readTokens(file: string): Promise<Map<string, number>> {
  if (/\.json$/i.test(file)) return numbersOf(Object.entries(await readSettings(file)), file);
  const lines = (await readText(file)).trimEnd().split(/\r?\n/);
  return numbersOf(
    lines.map((line, index) => [line.trim(), index] as const),
    file,
  );
}

export async function readPart(bank: string, name: string): Promise<Part | undefined> {
  const folder = join(bank, name);
  const config = join(folder, CONFIG);
  if (!existsSync(config)) return undefined;
  const settings = await readSettings(config);
  const width = numberIn(settings, 'hidden_size', [1, 4096], 256);
  const tokens = fileIn(bank, folder, settings.phonemes, 'phonemes');
  const languages = settings.languages ? fileIn(bank, folder, settings.languages, 'languages') : undefined;
  const speakers = speakersIn(settings);
  return {
    settings,
    rate: numberIn(settings, 'sample_rate', [8000, 192_000], 44_100),
    hop: numberIn(settings, 'hop_size', [64, 4096], 512),
    width,
    tokens: await readTokens(tokens),
    languages: languages ? await readTokens(languages) : new Map(),
    network: (what) => fileIn(bank, folder, settings[what], what),
    async speaker(wanted) {
      const found = speakers.find((one) => speakerName(one) === wanted) ?? speakers[0];
      if (found === undefined) return undefined;
      const file = fileIn(bank, folder, /\.emb$/i.test(found) ? found : `${found}.emb`, 'speakers');
      const bytes = await readFile(file);
      const named = basename(file);
      if (bytes.length !== width * 4) throw new BankFault(`${named} 是坏的`, `${named} is damaged`);
      return new Float32Array(Uint8Array.from(bytes).buffer);
    },
  };
}

/**
 * The folder of what makes sound of a singer's spectra: its own, or one that several share, beside the folder in which
 * singers lie.
 */
function vocoderFolder(bank: string, named: unknown): { folder: string; within: string } {
  const own = join(bank, 'dsvocoder');
  if (existsSync(join(own, VOCODER))) return { folder: own, within: bank };
  const name = typeof named === 'string' ? named : '';
  const isPlain = /^[^\\/:]+$/.test(name) && !/^\.+$/.test(name);
  const shared = [dirname(bank), dirname(dirname(bank))].map((above) => join(above, 'Dependencies', name));
  const found = isPlain && shared.find((folder) => existsSync(join(folder, VOCODER)));
  if (found) return { folder: found, within: found };
  throw new BankFault(
    `还缺声码器${name && `“${name}”`}：把它的文件（${VOCODER} 和模型）放进 ${own}`,
    `Its vocoder ${name && `“${name}” `}is missing: put its files (${VOCODER} and the model) into ${own}`,
  );
}

/** Spectra are logarithms, of one base or the other. An old file doesn't say which: it is 10. */
const isNatural = ({ mel_base: base = '10' }: Settings) => String(base) === 'e';

async function readVocoder(bank: string, sound: Part): Promise<NetworkBank['vocoder']> {
  const { folder, within } = vocoderFolder(bank, sound.settings.vocoder);
  const settings = await readSettings(join(folder, VOCODER));
  const rate = numberIn(settings, 'sample_rate', [8000, 192_000], 44_100);
  const hop = numberIn(settings, 'hop_size', [64, 4096], 512);
  if (rate !== sound.rate || hop !== sound.hop)
    throw new BankFault('声码器和歌手对不上', 'The vocoder doesn’t fit the singer');
  const [from, to] = [isNatural(sound.settings), isNatural(settings)];
  const scale = from === to ? 1 : to ? Math.LN10 : Math.LOG10E;
  return { file: fileIn(within, folder, settings.model, 'model'), scale };
}

export async function readNetworkBank(path: string): Promise<NetworkBank> {
  const sound = await readPart(path, '.');
  if (!sound) throw new BankFault(`缺了文件 ${CONFIG}`, `The file ${CONFIG} is missing`);
  const [lengths, pitch, colour] = [
    await readPart(path, 'dsdur'),
    await readPart(path, 'dspitch'),
    await readPart(path, 'dsvariance'),
  ];
  return {
    sound,
    ...(lengths && { lengths }),
    ...(pitch && { pitch }),
    ...(colour && { colour }),
    vocoder: await readVocoder(path, sound),
  };
}

/** Why a singer can't sing yet, as far as its files tell without being run. */
export async function lackOfSinger(path: string): Promise<Texts | undefined> {
  try {
    const bank = await readNetworkBank(path);
    bank.sound.network('acoustic');
    return undefined;
  } catch (error) {
    if (error instanceof BankFault) return error.texts;
    throw error;
  }
}
