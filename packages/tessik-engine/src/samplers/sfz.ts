import { existsSync, readdirSync, readFileSync, statSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { decodeText } from '@lumivane/core/text';
import { placeNamed } from '../engine/index.ts';
import type { ZoneSource } from './zones.ts';

type Opcodes = Record<string, string>;

const HEADERS = ['control', 'global', 'master', 'group', 'region'] as const;
type Header = (typeof HEADERS)[number];

const MOST_BYTES = 4 * 1024 * 1024;
/** For what variables stand, all uses together. */
const MOST_FILLED = 4 * MOST_BYTES;
const LONGEST_VARIABLE = 100;
/** What each inclusion counts for beside the file's size: an empty one may be included again and again. */
const INCLUDE_BYTES = 256;
/** In the file, and of those what sounds: large instruments have many turns and layers for each key. */
const MOST_READ = 2 ** 16;
const MOST_REGIONS = 4096;
const DEEPEST_INCLUDE = 8;

type Locate = (name: string) => string;

/** Finds the files that an instrument names. Many were made where upper and lower case are one. */
function locatorIn(root: string): Locate {
  const folders = new Map<string, Map<string, string>>();
  const plain = (name: string) => name.normalize('NFC').toLowerCase();
  function namesIn(folder: string): Map<string, string> {
    let names = folders.get(folder);
    if (!names) {
      const listed = existsSync(folder) ? readdirSync(folder) : [];
      names = new Map(listed.map((name) => [plain(name), name]));
      folders.set(folder, names);
    }
    return names;
  }
  function existing(path: string): string {
    const folder = dirname(path);
    if (folder === path || existsSync(path)) return path;
    const place = existing(folder);
    return join(place, namesIn(place).get(plain(basename(path))) ?? basename(path));
  }
  return (name) => existing(placeNamed(root, name.replaceAll('\\', '/')));
}

function withoutComments(text: string): string {
  const kept: string[] = [];
  for (let at = 0; ; ) {
    const start = text.indexOf('/*', at);
    const end = start < 0 ? -1 : text.indexOf('*/', start + 2);
    if (end < 0) return [...kept, text.slice(at)].join(' ').replace(/\/\/[^\n]*/g, ' ');
    kept.push(text.slice(at, start));
    at = end + 2;
  }
}

const DIRECTIVE = /#define[ \t]+(\$\w+)[ \t]+(\S+)|#include\s+"([^"\n]+)"|\$\w+/g;

/** The text with everything that it includes, without comments, and with what its variables stand for at each place. */
function textOf(path: string, locate: Locate): string {
  const variables = new Map<string, string>();
  let left = MOST_BYTES;
  let room = MOST_FILLED;

  /** One name may begin another, and text may follow a name at once: the longest that is known counts. */
  function standsFor(written: string): string {
    for (let end = Math.min(written.length, LONGEST_VARIABLE); end > 1; end--) {
      const value = variables.get(written.slice(0, end));
      if (value === undefined) continue;
      room -= value.length;
      return room < 0 ? '' : value + written.slice(end);
    }
    return written;
  }
  const filled = (text: string) => text.replace(/\$\w+/g, standsFor);

  function read(file: string, depth: number): string {
    const found = statSync(file);
    // A device has no size and no end.
    if (depth > DEEPEST_INCLUDE || !found.isFile() || found.size === 0 || found.size > left) return '';
    const bytes = readFileSync(file);
    left -= bytes.length;
    return withoutComments(decodeText(bytes)).replace(
      DIRECTIVE,
      (found, name?: string, value?: string, included?: string) => {
        if (name !== undefined && value !== undefined) {
          variables.set(name, filled(value));
          return '';
        }
        if (included === undefined) return standsFor(found);
        left -= INCLUDE_BYTES;
        if (left < 0) return '';
        try {
          return read(locate(filled(included)), depth + 1);
        } catch {
          return '';
        }
      },
    );
  }
  return read(path, 0);
}

/** A value reaches to the next opcode or the line's end, since file names may have spaces. */
function opcodesIn(text: string): Opcodes {
  const found = [...text.matchAll(/(?<!\S)(\w+)=/g)];
  return Object.fromEntries(
    found.map(({ 0: { length }, 1: name, index }, at) => {
      const [value] = text.slice(index + length, found[at + 1]?.index).split(/[\r\n]/, 1);
      return [name, value.trim()];
    }),
  );
}

/** The regions with all that they inherit. */
function regionsOf(text: string): { region: Opcodes; control: Opcodes }[] {
  const scopes: Record<Header, Opcodes> = { control: {}, global: {}, master: {}, group: {}, region: {} };
  const regions: { region: Opcodes; control: Opcodes }[] = [];
  for (const [, name, body] of text.matchAll(/<(\w+)>([^<]*)/g)) {
    const header = HEADERS.find((one) => one === name);
    if (!header || regions.length >= MOST_READ) continue;
    const opcodes = opcodesIn(body);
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
function sounds(region: Opcodes, firstSwitch: string | undefined): boolean {
  const { trigger = 'attack', seq_position = '1', lorand = '0', sw_last, sw_default, sample = '' } = region;
  if (!['attack', 'first'].includes(trigger) || Number(seq_position) > 1 || Number(lorand) > 0) return false;
  if (sw_last !== undefined && keyOf(sw_last) !== keyOf(sw_default ?? firstSwitch)) return false;
  if (Object.entries(region).some(([name, value]) => /^(lo|on_lo)cc\d+$/.test(name) && Number(value) > 0)) return false;
  // What has no key, and what ends before it begins, is switched off.
  if (Number(region.hikey) < 0 || Number(region.end) < 0) return false;
  return sample !== '' && !sample.startsWith('*');
}

/** The samples of an SFZ instrument. Throws when the file can't be read. */
export function readSfz(path: string): ZoneSource[] {
  const locate = locatorIn(dirname(path));
  const regions = regionsOf(textOf(path, locate));
  const firstSwitch = regions.find(({ region }) => region.sw_last !== undefined)?.region.sw_last;
  return regions
    .filter(({ region }) => sounds(region, firstSwitch))
    .slice(0, MOST_REGIONS)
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
        ownLoop: loopStart === undefined && (mode === undefined || loops) ? true : undefined,
        fixedPitch: number('pitch_keytrack') === 0 ? true : undefined,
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
        path: locate(`${control.default_path ?? ''}${region.sample}`),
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
