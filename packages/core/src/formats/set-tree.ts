import type { LibGroup, SetKey } from './lib-file.ts';

export interface SetTree {
  groups: Map<string, LibGroup>;
  /** Children in order; those of null are the top level. */
  children: Map<SetKey | null, SetKey[]>;
  parent: Map<SetKey, SetKey | null>;
}

/** One line of the set list. */
export interface SetTreeRow {
  key: SetKey;
  /** 0 for the top level. */
  depth: number;
  /** True for a set without child sets. */
  pick: boolean;
}
