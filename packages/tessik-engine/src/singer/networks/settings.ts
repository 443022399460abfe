import { existsSync } from 'node:fs';
import { readFile, stat } from 'node:fs/promises';
import { basename, relative } from 'node:path';
import { isRecord, type JsonRecord } from '@lumivane/core/formats';
import { decodeText } from '@lumivane/core/text';
import { parse } from 'yaml';
import { leadsInto, placeNamed } from '../../engine/index.ts';
import { BankFault } from './fault.ts';

/** What a file of a singer says. It comes from strangers: nothing in it is sure to be what it should be. */
export type Settings = JsonRecord;

const LARGEST_TEXT = 10 * 2 ** 20;
/** What says which files there are is short. */
const LARGEST_SETTINGS = 2 ** 17;

export async function readText(file: string, most = LARGEST_TEXT): Promise<string> {
  const { size } = await stat(file);
  const name = basename(file);
  if (size > most) throw new BankFault(`${name} 太大了`, `${name} is too large`);
  return decodeText(await readFile(file));
}

/** Reads YAML or JSON. */
export async function readSettings(file: string, most = LARGEST_SETTINGS): Promise<Settings> {
  const isJson = /\.json$/i.test(file);
  const text = await readText(file, isJson ? LARGEST_TEXT : most);
  let settings: unknown;
  try {
    settings = isJson ? JSON.parse(text) : parse(text, { logLevel: 'error', uniqueKeys: false });
  } catch {
    // What it says of the place is of no use to a user.
  }
  const name = basename(file);
  if (!isRecord(settings)) throw new BankFault(`${name} 是坏的`, `${name} is damaged`);
  return settings;
}

/** A number within bounds. `usual` is that of files that don't say. */
export function numberIn(settings: Settings, name: string, [least, most]: [number, number], usual: number): number {
  const value = settings[name] ?? usual;
  if (typeof value === 'number' && value >= least && value <= most) return value;
  throw new BankFault(`${name} 不能是 ${String(value)}`, `${name} can’t be ${String(value)}`);
}

/** The file that a singer's file names. It lies in the singer's own folder, wherever links lead. */
export function fileIn(bank: string, folder: string, named: unknown, what: string): string {
  if (typeof named !== 'string' || named.trim() === '')
    throw new BankFault(`没有写明 ${what} 是哪个文件`, `No file is named for ${what}`);
  const place = placeNamed(folder, named.replaceAll('\\', '/'));
  if (!leadsInto(bank, place))
    throw new BankFault(`${named} 在歌手的文件夹外面`, `${named} lies outside of the singer’s folder`);
  const shown = relative(bank, place);
  if (!existsSync(place)) throw new BankFault(`缺了文件 ${shown}`, `The file ${shown} is missing`);
  return place;
}
