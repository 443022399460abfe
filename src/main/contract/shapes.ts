import { readFileSync, statSync } from 'node:fs';
import { tx } from '@lumivane/core/i18n';

/** What a value looks like. A number stands for a place in the contract's list, since types may hold themselves. */
type Shape =
  | number
  | 'any'
  | 'string'
  | 'number'
  | 'bytes'
  | 'none'
  | { is: unknown[] }
  | { or: Shape[] }
  | { list: Shape }
  | { tuple: Shape[] }
  | { fields: Record<string, Shape>; others?: Shape };

interface Contract {
  shapes: Shape[];
  /** The arguments of each request. */
  calls: Record<string, Shape[]>;
}

/** Made by `scripts/contract.mjs`, after an update while the application already runs. */
const FILE = new URL('../../../dist/contract.json', import.meta.url);

let contract: Contract | undefined;
let readAt = 0;

function load(): Contract {
  const made = statSync(FILE, { throwIfNoEntry: false })?.mtimeMs;
  if (made === undefined) throw new Error(tx('电脑上的 Lumivane 还在准备手机要用的部分，请过一分钟再试'));
  if (!contract || made !== readAt) contract = JSON.parse(readFileSync(FILE, 'utf8')) as Contract;
  readAt = made;
  return contract;
}

const misfit = Symbol('misfit');

const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value) && !ArrayBuffer.isView(value);

/** The value, without what a null stands for that the type leaves out. */
function shaped(shape: Shape, value: unknown): unknown {
  if (typeof shape === 'number') return shaped(contract?.shapes[shape] as Shape, value);
  if (shape === 'any') return value;
  if (shape === 'none') return value === undefined || value === null ? undefined : misfit;
  if (shape === 'bytes') return value instanceof Uint8Array ? value : misfit;
  if (typeof shape === 'string') return typeof value === shape ? value : misfit;
  if ('is' in shape) return shape.is.includes(value) ? value : misfit;
  if ('or' in shape) return shapedByOne(shape.or, value);
  if ('fields' in shape) return isRecord(value) ? shapedFields(shape, value) : misfit;
  if (!Array.isArray(value)) return misfit;
  const items = 'list' in shape ? value.map((item) => shaped(shape.list, item)) : shapedTuple(shape.tuple, value);
  if (items.includes(misfit)) return misfit;
  return items.every((item, at) => Object.is(item, value[at])) ? value : items;
}

const shapedTuple = (shapes: Shape[], values: unknown[]) => shapes.map((shape, at) => shaped(shape, values[at]));

function shapedByOne(shapes: Shape[], value: unknown): unknown {
  for (const shape of shapes) {
    const part = shaped(shape, value);
    if (part !== misfit) return part;
  }
  return misfit;
}

/** Fields that the type does not know pass as they are. */
function shapedFields(
  { fields, others }: Extract<Shape, { fields: unknown }>,
  record: Record<string, unknown>,
): unknown {
  const changes = new Map<string, unknown>();
  for (const name of new Set([...Object.keys(fields), ...(others ? Object.keys(record) : [])])) {
    const value = Object.hasOwn(record, name) ? record[name] : undefined;
    const part = shaped((Object.hasOwn(fields, name) ? fields[name] : others) as Shape, value);
    if (part === misfit) return misfit;
    if (!Object.is(part, value)) changes.set(name, part);
  }
  if (changes.size === 0) return record;
  const kept = Object.entries(record).filter(([name]) => !changes.has(name) || changes.get(name) !== undefined);
  return Object.fromEntries(kept.map(([name, value]) => [name, changes.get(name) ?? value]));
}

export type Fitted = { args: unknown[] } | { misfit: number };

/**
 * The arguments of a request as its type has them, or the place of the first that is of another type, counted from 1.
 * JSON turns what is missing into null: where the type allows no null, it is left out again. Arguments too many are
 * left out as well.
 */
export function fitArguments(channel: string, args: readonly unknown[]): Fitted {
  const { calls } = load();
  const shapes = Object.hasOwn(calls, channel) ? calls[channel] : undefined;
  if (!shapes) return { misfit: 1 };
  const fitted = shapedTuple(shapes, args as unknown[]);
  const at = fitted.indexOf(misfit);
  return at < 0 ? { args: fitted } : { misfit: at + 1 };
}
