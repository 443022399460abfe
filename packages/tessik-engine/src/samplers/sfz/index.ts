import { dirname } from 'node:path';
import { type Patch, type Region, usualControllers } from '../region.ts';
import { type Opcodes, sectionsOf } from './headers.ts';
import { regionOf } from './region.ts';
import { locatorIn, textOf } from './text.ts';
import { keyIn, type Names, numberIn, Values } from './values.ts';

/** Of those that can sound. */
const MOST_REGIONS = 2 ** 14;

/** The places of the first numbers between 0 and 127, as shares of the way. */
function curveOf(opcodes: Opcodes): [at: number, value: number][] {
  const points = Object.entries(opcodes).flatMap(([name, text]): [number, number][] => {
    const at = /^v(\d{3})$/.exec(name)?.[1];
    const value = numberIn(text);
    return at === undefined || value === undefined || Number(at) > 127 ? [] : [[Number(at) / 127, value]];
  });
  return [...new Map<number, number>([[0, 0], [1, 1], ...points])].sort(([a], [b]) => a - b);
}

function controllersOf(control: Opcodes): Record<number, number> {
  const found = usualControllers();
  for (const [name, text] of Object.entries(control)) {
    const [, fine, cc] = /^set_(hd)?cc(\d{1,3})$/.exec(name) ?? [];
    const value = numberIn(text);
    if (cc !== undefined && value !== undefined)
      found[Number(cc)] = Math.min(Math.max(fine ? value : value / 127, 0), 1);
  }
  return found;
}

/** Left out is what only a pedal or a held switch would sound, what another program has, and what is switched off. */
function sounds(region: Opcodes): boolean {
  const { trigger = 'attack', sample = '', sw_down, loprog = '0' } = region;
  if (!['attack', 'first', 'legato', 'release', 'release_key'].includes(trigger) || sw_down !== undefined) return false;
  if (Number(loprog) > 0 || Object.keys(region).some((name) => /^(on|start)_(lo|hi)(hd)?cc\d+$/.test(name)))
    return false;
  if (Number(region.seq_position ?? 1) > Number(region.seq_length ?? 1)) return false;
  if (Number(region.hikey) < 0 || Number(region.end) < 0) return false;
  return sample !== '' && !sample.startsWith('*');
}

/** An SFZ instrument. Throws when the file can't be read. */
export function readSfz(path: string): Patch {
  const locate = locatorIn(dirname(path));
  const sections = sectionsOf(textOf(path, locate));
  const names: Names = new Map();
  const firstSwitch = keyIn(sections.regions.find(({ region }) => region.sw_last !== undefined)?.region.sw_last);
  const regions = sections.regions
    .filter(({ region }) => sounds(region))
    .slice(0, MOST_REGIONS)
    .map(({ region, control }): Region => {
      const shift = (numberIn(control.note_offset) ?? 0) + 12 * (numberIn(control.octave_offset) ?? 0);
      const sound = regionOf(region, new Values(region, names), { shift, firstSwitch });
      return { path: locate(`${control.default_path ?? ''}${region.sample}`), ...sound };
    });
  const curves = sections.curves.map((curve, index): [number, Opcodes] => [
    numberIn(curve.curve_index) ?? index,
    curve,
  ]);
  return {
    regions,
    controllers: controllersOf(sections.control),
    ...(curves.length > 0 && { curves: Object.fromEntries(curves.map(([index, own]) => [index, curveOf(own)])) }),
  };
}

/**
 * Sounds that a file wants made rather than read, such as `*sine`. Nothing here makes them, so their regions are silent.
 * None for a file that can't be read.
 */
export function unmadeSounds(path: string): string[] {
  let text: string;
  try {
    text = textOf(path, locatorIn(dirname(path)));
  } catch {
    return [];
  }
  const names = sectionsOf(text).regions.flatMap(({ region }) => region.sample?.match(/^\*\w+/) ?? []);
  return [...new Set(names)].filter((name) => name !== '*silence');
}
