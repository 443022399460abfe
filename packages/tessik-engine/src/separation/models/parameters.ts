import { readFile } from 'node:fs/promises';
import { basename } from 'node:path';
import { isRecord } from '@lumivane/core/formats';
import { KNOWN_MODELS } from './known.ts';

/** What a model was trained with, and its own file doesn't tell. */
export interface Parameters {
  bins: number;
  frames: number;
  /** Of the transform. */
  size: number;
  compensate: number;
  stem: string;
  /** It parts the lead voice from the choir. */
  isLead: boolean;
}

/** Tables of parameters, by the digest of a model's end, and of names, by that of its file. */
export interface Tables {
  parameters: Map<string, Parameters>;
  names: Map<string, string>;
}

/** In the form in which UVR writes them. Undefined for the entry of another kind of model. */
export function parametersIn(entry: unknown): Parameters | undefined {
  if (!isRecord(entry)) return undefined;
  const { mdx_dim_f_set: bins, mdx_dim_t_set: power, mdx_n_fft_scale_set: size, primary_stem: stem } = entry;
  const { compensate = 1, is_karaoke: isLead } = entry;
  const numbers = [bins, power, size, compensate].map(Number);
  if (!numbers.every((value) => value > 0 && value <= 2 ** 16) || typeof stem !== 'string') return undefined;
  const [binCount, power2, transform, factor] = numbers;
  return { bins: binCount, frames: 2 ** power2, size: transform, compensate: factor, stem, isLead: isLead === true };
}

function builtIn(): [string, Parameters][] {
  return KNOWN_MODELS.trim()
    .split('\n')
    .map((line) => {
      const [, digest, bins, power, size, compensate, stem, lead] =
        /^ *(\w+) (\d+) (\d+) (\d+) ([\d.]+) (.+?)( \(lead\))?$/.exec(line)!;
      const [binCount, power2, transform, factor] = [bins, power, size, compensate].map(Number);
      const numbers = { bins: binCount, frames: 2 ** power2, size: transform, compensate: factor };
      return [digest, { ...numbers, stem, isLead: lead !== undefined }];
    });
}

export async function readJson(path: string): Promise<unknown> {
  try {
    return JSON.parse(await readFile(path, 'utf8'));
  } catch {
    return undefined;
  }
}

/** The user's own tables count before the built-in one, and the first before the others. */
export async function readTables(files: readonly string[]): Promise<Tables & { unreadable: string[] }> {
  const parameters = new Map<string, Parameters>();
  const names = new Map<string, string>();
  const unreadable: string[] = [];
  for (const file of files) {
    const table = await readJson(file);
    if (!isRecord(table)) unreadable.push(file);
    for (const [key, value] of Object.entries(isRecord(table) ? table : {})) {
      const found = parametersIn(value);
      if (found && !parameters.has(key)) parameters.set(key, found);
      if (typeof value === 'string' && !names.has(key)) names.set(key, value);
    }
  }
  for (const [digest, known] of builtIn()) if (!parameters.has(digest)) parameters.set(digest, known);
  return { parameters, names, unreadable };
}

const OPPOSITES: Record<string, string> = {
  Vocals: 'Instrumental',
  Instrumental: 'Vocals',
};

/** The stem that remains when a model has found its own. */
export const counterpartOf = (stem: string): string =>
  OPPOSITES[stem] ?? (/^No /.test(stem) ? stem.slice(3) : `No ${stem}`);

export const plainName = (path: string): string => basename(path).replace(/\.[^.]+$/, '');
