import { tx } from '../i18n/index.ts';

export interface RelationKind {
  /** What the other card is to this one. */
  label: () => string;
  /** The same relation seen from the other card. */
  inverse: string;
  /** Whether the other card can't stand without this one. */
  dependent?: boolean;
}

/** The built-in kinds by the code that a link holds: one capital letter. */
const KINDS: Record<string, RelationKind> = {
  F: { label: () => tx('父母'), inverse: 'C' },
  C: { label: () => tx('子女'), inverse: 'F' },
  E: { label: () => tx('本质'), inverse: 'X' },
  X: { label: () => tx('表象'), inverse: 'E' },
  D: { label: () => tx('主人'), inverse: 'S', dependent: true },
  S: { label: () => tx('仆人'), inverse: 'D', dependent: true },
  W: { label: () => tx('剩余的来处'), inverse: 'R' },
  R: { label: () => tx('剩余'), inverse: 'W' },
  O: { label: () => tx('镜像的原型'), inverse: 'M' },
  M: { label: () => tx('镜像'), inverse: 'O', dependent: true },
  L: { label: () => tx('恋人'), inverse: 'L' },
  Y: { label: () => tx('朋友'), inverse: 'Y' },
};

export const RELATION_KINDS: ReadonlyMap<string, RelationKind> = new Map(Object.entries(KINDS));

export const inverseKind = (kind: string): string => RELATION_KINDS.get(kind)?.inverse ?? kind;
