/** A set id, or `g:` and the id of a group. */
export type SetKey = string;

/** The older form of grouping; version 2 keeps none. */
export interface LibGroup {
  id: string;
  name: string;
  items: SetKey[];
  created: string;
}

/** The order and nesting of the sets. */
export interface LibDoc {
  v?: number;
  order: SetKey[];
  /** Child sets by parent set id; made without a prototype, so every id is an ordinary key. */
  kids: Record<string, SetKey[]>;
  groups: LibGroup[];
  /** Top-level keys that this version does not know. */
  extra?: Record<string, unknown>;
}

/** Lies at the library root. */
export const LIB_FILE = '.library.json';
