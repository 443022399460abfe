/*
 * Judges a shell's version against a table of minimum, tested and broken versions. The shipped
 * compat.json is validated while the module loads and starts the store; a later table passes the
 * same validation and replaces the active one whole. `compatOf` turns one entry and a version into
 * a verdict, and the comparisons go through `cmpVersion`.
 */
import { isRecord } from '@lumivane/core/formats';
import shipped from './compat.json' with { type: 'json' };

export interface CompatEntry {
  min?: string;
  tested?: string;
  /** How many leading parts of a version are compared with `tested`. */
  depth: number;
  /** `atMost` counts the versions below `tested` too. */
  testedMode?: 'exact' | 'atMost';
  /** The one version for which writing session files was tested. */
  transferTested?: string;
  /** Versions, and closed ranges such as `1.0.0-1.0.4`. */
  broken?: string[];
  recommended?: string;
}

export interface CompatTable {
  version: 1;
  shells: Record<string, CompatEntry>;
}

/**
 * `broken` and `recommended` are left out when they don't apply, never set to false or an empty
 * text.
 */
export interface CompatVerdict {
  state: 'ok' | 'old';
  tested: boolean;
  broken?: true;
  recommended?: string;
}

/**
 * Takes the first three-part number in a program's output: `v2.1.330 (beta)` gives `2.1.330`. The
 * lookbehind lets a match begin only at the start of a run of digits.
 */
export const parseVersion = (output: string): string | undefined => /(?<!\d)\d+\.\d+\.\d+/.exec(output)?.[0];

/**
 * A part that is missing or no number counts as 0, so `2.1` equals `2.1.0`. With depth 2,
 * `0.171.4` equals `0.171.0`; with depth 3 it is greater.
 */
export function cmpVersion(a: string, b: string, depth = 3): number {
  const part = (version: string, at: number) => Number.parseInt(version.split('.')[at] ?? '', 10) || 0;
  for (let at = 0; at < depth; at++) if (part(a, at) !== part(b, at)) return Math.sign(part(a, at) - part(b, at));
  return 0;
}

const isVersion = (value: unknown): value is string => typeof value === 'string' && /^\d+\.\d+\.\d+$/.test(value);

function isRange(value: unknown): boolean {
  // A single version is a range from itself to itself. `1.0.0-` fails, because its end is an empty
  // text and not undefined.
  const [from, to = from, ...more] = typeof value === 'string' ? value.split('-') : [];
  return isVersion(from) && isVersion(to) && more.length === 0 && cmpVersion(from, to) <= 0;
}

function isEntry(value: unknown): value is CompatEntry {
  if (!isRecord(value)) return false;
  // The rest collects keys that an entry may not have, so a misspelt one refuses the table instead
  // of being ignored.
  const { depth, min, tested, transferTested, recommended, testedMode = 'exact', broken = [], ...unknown } = value;
  return (
    Object.keys(unknown).length === 0 &&
    [1, 2, 3].includes(depth as number) &&
    [min, tested, transferTested, recommended].every((version) => version === undefined || isVersion(version)) &&
    (testedMode === 'exact' || testedMode === 'atMost') &&
    Array.isArray(broken) &&
    broken.length <= 200 &&
    broken.every(isRange) &&
    !(isVersion(min) && isVersion(tested) && cmpVersion(tested, min) < 0)
  );
}

/** Whole or not at all. It may list shells that this version does not know. */
export function parseCompatTable(value: unknown): CompatTable | undefined {
  if (!isRecord(value) || value.version !== 1 || !isRecord(value.shells)) return undefined;
  const shells: CompatTable['shells'] = {};
  for (const [id, entry] of Object.entries(value.shells)) {
    // The pattern keeps out `__proto__`, which would set the prototype in the assignment below. It
    // lets `constructor` through, hence `Object.hasOwn` in the store's `get`.
    if (!/^[a-z][a-z\d-]{0,31}$/.test(id) || !isEntry(entry)) return undefined;
    const { broken, ...rest } = entry;
    // The list is copied, so later changes to the input don't reach it, and an empty one is
    // dropped.
    shells[id] = { ...rest, ...(broken?.length && { broken: [...broken] }) };
  }
  return { version: 1, shells };
}

export function createCompatStore(initial: CompatTable) {
  let active = initial;
  return {
    get: (id: string): CompatEntry | undefined => (Object.hasOwn(active.shells, id) ? active.shells[id] : undefined),
    table: (): CompatTable => active,
    update(value: unknown): boolean {
      const table = parseCompatTable(value);
      active = table ?? active;
      return table !== undefined;
    },
  };
}

function checked(value: unknown): CompatTable {
  const table = parseCompatTable(value);
  if (!table) throw new Error('compat.json invalid');
  return table;
}

const BUILTIN_COMPAT = checked(shipped);

export const compatStore = createCompatStore(BUILTIN_COMPAT);

/**
 * Reads the shipped table, not the store. An updated entry comes in through `compatEntryOf` in
 * index.ts, which falls back on this one.
 */
export function builtinCompat(id: string): CompatEntry {
  const entry = BUILTIN_COMPAT.shells[id];
  if (!entry) throw new Error(`compat.json missing ${id}`);
  return entry;
}

export const isBrokenVersion = (version: string, broken: string[] = []): boolean =>
  isVersion(version) &&
  broken.some((entry) => {
    const [from = '', to] = entry.split('-');
    return to ? cmpVersion(version, from) >= 0 && cmpVersion(version, to) <= 0 : from === version;
  });

export function compatOf(entry: CompatEntry, version: string): CompatVerdict {
  const { min, tested, depth, testedMode, recommended } = entry;
  const broken = isBrokenVersion(version, entry.broken);
  // A broken version gets the recommendation even when that is lower: `2.1.9` in the range
  // `2.1.1-2.1.9` is sent back to `2.1.0`.
  const marks = {
    ...(broken && { broken }),
    ...(recommended && (broken || cmpVersion(version, recommended) < 0) && { recommended }),
  };
  if (min && cmpVersion(version, min) < 0) return { state: 'old', tested: false, ...marks };
  // With `tested` at `0.171.0` and depth 2, `0.171.4` counts as tested. `0.169.0` does so only
  // under `atMost`.
  const isTested =
    tested !== undefined &&
    (cmpVersion(version, tested, depth) === 0 || (testedMode === 'atMost' && cmpVersion(version, tested) <= 0));
  return { state: 'ok', tested: isTested, ...marks };
}
