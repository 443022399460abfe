import { pitchOfName } from '@lumivane/core/music';
import { type Envelope, type Modulation, NOTE_CONTROLLERS, type Value } from '../region.ts';
import type { Opcodes } from './headers.ts';

const HIGHEST_CONTROLLER = 511;
/** Beyond it no opcode means anything, and sums of such numbers are none. */
const LARGEST = 1e7;

/** The number in a text, if there is one. */
export function numberIn(text: string | undefined): number | undefined {
  if (text === undefined || text === '') return undefined;
  const value = Number.parseFloat(text);
  return Math.abs(value) <= LARGEST ? value : undefined;
}

/** A key by its number or its name; c4 is 60. */
export const keyIn = (text: string | undefined): number | undefined => pitchOfName(text ?? '') ?? numberIn(text);

interface Named {
  name: string;
  cc?: number;
  is?: 'curve';
}

/** `lfo01_freq_oncc112` and the like. */
function namedBy(opcode: string): Named {
  const plain = opcode.replace(/^(lfo|eq|eg|fil)0+(?=\d)/, '$1');
  const found = /^(\w+?)_?(curve|smooth|step)?(?:on)?_?cc(\d+)$/.exec(plain);
  if (!found || /^(lo|hi|on_|start_|stop_|set_|xf)/.test(plain)) return { name: plain };
  const [, name, is, cc] = found;
  if (Number(cc) > HIGHEST_CONTROLLER || is === 'smooth' || is === 'step') return { name: '' };
  return { name, cc: Number(cc), ...(is === 'curve' && { is }) };
}

/** What each opcode says of itself, for all regions of a file. */
export type Names = Map<string, Named>;

const NONE: readonly Modulation[] = [];

/** The values of a region's opcodes, with what controllers add to them. */
export class Values {
  private readonly plain = new Map<string, string>();
  private readonly modulations = new Map<string, Modulation[]>();

  constructor(region: Opcodes, names: Names) {
    const curves = new Map<string, number>();
    for (const [opcode, text] of Object.entries(region)) {
      const named = names.get(opcode) ?? namedBy(opcode);
      names.set(opcode, named);
      const { name, cc, is } = named;
      const number = numberIn(text);
      if (cc === undefined) this.plain.set(name, text);
      else if (number === undefined) continue;
      else if (is) curves.set(`${name} ${cc}`, number);
      else this.modulations.set(name, [...(this.modulations.get(name) ?? []), { cc, depth: number }]);
    }
    for (const [name, own] of this.modulations)
      for (const one of own) {
        const curve = curves.get(`${name} ${one.cc}`);
        if (curve !== undefined) one.curve = curve;
      }
  }

  text(name: string, alias = name): string | undefined {
    return this.plain.get(name) ?? this.plain.get(alias);
  }

  number(name: string, alias?: string): number | undefined {
    return numberIn(this.text(name, alias));
  }

  key(name: string): number | undefined {
    return keyIn(this.plain.get(name));
  }

  /** What controllers add to an opcode, in the unit of which `scale` makes one. */
  by(name: string, scale = 1): readonly Modulation[] {
    const own = this.modulations.get(name);
    if (!own) return NONE;
    return own.filter(({ depth }) => depth !== 0).map((one) => ({ ...one, depth: one.depth * scale }));
  }

  /** Undefined when nothing is said of it. */
  value(name: string, { scale = 1, standard = 0, alias = '' } = {}): Value | undefined {
    const base = this.number(name, alias);
    const own = this.by(name, scale);
    const by = this.modulations.has(alias) ? [...own, ...this.by(alias, scale)] : own;
    if (by.length > 0) return { base: (base ?? standard) * scale, by };
    return base === undefined ? undefined : base * scale;
  }

  envelope(name: string): Envelope | undefined {
    const part = (stage: string, percent = false): Value | undefined => {
      const scale = percent ? 0.01 : 1;
      const own = this.value(`${name}_${stage}`, { scale, standard: stage === 'sustain' ? 100 : 0 });
      const depth = this.number(`${name}_vel2${stage}`, `${name}_vel_${stage}`);
      if (!depth) return own;
      const { base, by } = typeof own === 'object' ? own : { base: own ?? (stage === 'sustain' ? 1 : 0), by: [] };
      return { base, by: [...by, { cc: NOTE_CONTROLLERS.velocity, depth: depth * scale }] };
    };
    const found = {
      delay: part('delay'),
      start: part('start', true),
      attack: part('attack'),
      hold: part('hold'),
      decay: part('decay'),
      sustain: part('sustain', true),
      release: part('release'),
    };
    return withoutGaps(found);
  }
}

/** Without the fields that have no value; undefined when none has. */
export function withoutGaps<T extends object>(record: T): { [K in keyof T]?: Exclude<T[K], undefined> } | undefined {
  const own = Object.entries(record).filter(([, value]) => value !== undefined);
  return own.length > 0 ? (Object.fromEntries(own) as { [K in keyof T]?: Exclude<T[K], undefined> }) : undefined;
}
