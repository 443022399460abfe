import type { SectionType } from './rows.ts';

/** Sounds that lead from one part of a song to the next. Several at once are joined by `+`. */
export const TRANSITION_STYLES = ['riser', 'reverse', 'impact', 'sweep', 'drop'] as const;
export type TransitionStyle = (typeof TRANSITION_STYLES)[number];

/** What leads into each type of section when nobody has chosen, in the order in which the types are listed. */
export const DEFAULT_TRANSITIONS: Record<SectionType, string> = {
  intro: 'reverse',
  verse: 'sweep',
  prechorus: 'reverse',
  chorus: 'riser+impact',
  bridge: 'sweep',
  solo: 'riser',
  break: 'drop',
  outro: 'reverse',
};
