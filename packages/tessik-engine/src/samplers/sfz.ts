import { readFileSync, statSync } from 'node:fs';
import { dirname, resolve } from 'node:path';
import type { ZoneSource } from './zones.ts';

type Opcodes = Record<string, string>;

const HEADERS = ['control', 'global', 'master', 'group', 'region'] as const;
type Header = (typeof HEADERS)[number];

const MOST_BYTES = 4 * 1024 * 1024;
const MOST_REGIONS = 4096;
const DEEPEST_INCLUDE = 8;

/** The text with everything that it includes, and without comments. */
function textOf(path: string, root: string, depth = 0): string {
  if (depth > DEEPEST_INCLUDE || statSync(path).size > MOST_BYTES) return '';
  const text = readFileSync(path, 'utf8')
    .replace(/\/\*[\s\S]*?\*\//g, ' ')
    .replace(/\/\/[^\n]*/g, ' ');
  return text.replace(/^\s*#include\s+"([^"\n]+)"/gm, (_, name: string) => {
    try {
      return textOf(resolve(root, name.replaceAll('\\', '/')), root, depth + 1);
    } catch {
      return '';
    }
  });
}

function withDefinitions(text: string): string {
  const known = new Map<string, string>();
  const rest = text.replace(/#define\s+(\$\w+)\s+(\S+)/g, (_, name: string, value: string) => {
    known.set(name, value);
    return '';
  });
  // The longest first, since one name may begin another.
  const names = [...known.keys()].sort((a, b) => b.length - a.length);
  return names.reduce((done, name) => done.replaceAll(name, known.get(name)!), rest);
}

/** The regions with all that they inherit. */
function regionsOf(text: string): { region: Opcodes; control: Opcodes }[] {
  const scopes: Record<Header, Opcodes> = { control: {}, global: {}, master: {}, group: {}, region: {} };
  const regions: { region: Opcodes; control: Opcodes }[] = [];
  for (const [, name, body] of text.matchAll(/<(\w+)>([^<]*)/g)) {
    const header = HEADERS.find((one) => one === name);
    if (!header || regions.length >= MOST_REGIONS) continue;
    const opcodes: Opcodes = {};
    // A value reaches to the next opcode, since file names may have spaces.
    for (const [, key, value] of body.matchAll(/(\w+)=(.*?)(?=\s+\w+=|\s*[\r\n]|\s*$)/g)) opcodes[key] = value.trim();
    if (header === 'control') {
      scopes.control = { ...scopes.control, ...opcodes };
      continue;
    }
    scopes[header] = opcodes;
    for (const inner of HEADERS.slice(HEADERS.indexOf(header) + 1)) scopes[inner] = {};
    const { control, global, master, group, region } = scopes;
    if (header === 'region') regions.push({ region: { ...global, ...master, ...group, ...region }, control });
  }
  return regions;
}

const STEPS: Record<string, number> = { c: 0, d: 2, e: 4, f: 5, g: 7, a: 9, b: 11 };

/** A key by its number or its name; c4 is 60. */
function keyOf(value: string | undefined): number | undefined {
  if (value === undefined) return undefined;
  const named = /^([a-g])([#b]?)(-?\d)$/i.exec(value);
  if (!named) return Number.isFinite(Number(value)) ? Number(value) : undefined;
  const [, letter, sign, octave] = named;
  return STEPS[letter.toLowerCase()] + (sign === '#' ? 1 : sign === 'b' ? -1 : 0) + 12 * (Number(octave) + 1);
}

/** Regions that only a pedal, a key switch or a later turn would sound are left out: there is one sound for each note. */
function sounds(region: Opcodes): boolean {
  const { trigger = 'attack', seq_position = '1', lorand = '0', sw_last, sw_default, sample = '' } = region;
  if (!['attack', 'first'].includes(trigger) || Number(seq_position) > 1 || Number(lorand) > 0) return false;
  if (sw_last !== undefined && keyOf(sw_last) !== keyOf(sw_default ?? sw_last)) return false;
  if (Object.entries(region).some(([name, value]) => /^(lo|on_lo)cc\d+$/.test(name) && Number(value) > 0)) return false;
  return sample !== '' && !sample.startsWith('*');
}

/** The samples of an SFZ instrument. Throws when the file can't be read. */
export function readSfz(path: string): ZoneSource[] {
  const root = dirname(path);
  const regions = regionsOf(withDefinitions(textOf(path, root)));
  return regions
    .filter(({ region }) => sounds(region))
    .map(({ region, control }): ZoneSource => {
      const number = (name: string): number | undefined => {
        const value = Number(region[name] ?? Number.NaN);
        return Number.isFinite(value) ? value : undefined;
      };
      const shift = (Number(control.note_offset) || 0) + 12 * (Number(control.octave_offset) || 0);
      const key = keyOf(region.key);
      const at = (name: string, standard: number) => (keyOf(region[name]) ?? key ?? standard) + shift;
      const mode = region.loop_mode ?? region.loopmode;
      const loopStart = number('loop_start') ?? number('loopstart');
      const loopEnd = number('loop_end') ?? number('loopend');
      const loops = mode?.startsWith('loop_') || (mode === undefined && loopStart !== undefined);
      const file = `${control.default_path ?? ''}${region.sample}`.replaceAll('\\', '/');
      const group = number('group');
      const sustain = number('ampeg_sustain');
      const end = number('end');
      const optional = {
        tune: (number('tune') ?? number('pitch') ?? 0) + 100 * (number('transpose') ?? 0),
        lowVelocity: number('lovel'),
        highVelocity: number('hivel'),
        start: number('offset'),
        end: end === undefined ? undefined : end + 1,
        loop: loops
          ? {
              start: loopStart ?? 0,
              end: loopEnd === undefined ? Number.POSITIVE_INFINITY : loopEnd + 1,
              untilRelease: mode === 'loop_sustain',
            }
          : undefined,
        oneShot: mode === 'one_shot',
        gainDb: number('volume'),
        pan: (number('pan') ?? 0) / 100,
        attack: number('ampeg_attack'),
        hold: number('ampeg_hold'),
        decay: number('ampeg_decay'),
        sustain: sustain === undefined ? undefined : sustain / 100,
        release: number('ampeg_release'),
        choke: group !== undefined && number('off_by') === group ? group : undefined,
      };
      return {
        path: resolve(root, file),
        rootKey: at('pitch_keycenter', 60),
        lowKey: at('lokey', 0),
        highKey: at('hikey', 127),
        unit: 'frames',
        ...(Object.fromEntries(
          Object.entries(optional).filter(([, value]) => value !== undefined),
        ) as Partial<ZoneSource>),
      };
    });
}
