/*
 * Gathers the names kept in the music engine's tables into one flat record of texts. A walk
 * through the nested tables picks out the pairs of wordings, and each pair then becomes one entry.
 */
import {
  BRIEF_GROUPS,
  DELIVERY_PRESETS,
  DRUM_NAMES,
  LYRIC_REMARKS,
  MUSIC_TOOL_LABELS,
  STAGE_NAMES,
} from '@lumivane/core/music';
import { FLOW_PATTERNS } from '../../packages/tessik-engine/src/singer/flow/patterns.ts';
import { OFFERED_EFFECTS, parametersOf } from '../../packages/tessik-engine/src/sound/effects/parameters.ts';
import { CONTROLLERS } from '../../packages/tessik-engine/src/sound/instruments/controllers.ts';
import { HANDBOOK } from '../../packages/tessik-engine/src/stages/handbook.ts';
import type { Texts } from './packs.ts';

type Pair = Record<'zh' | 'en', string>;

const isPair = (value: object): value is Pair => 'zh' in value && 'en' in value;

/** Whatever a table names in Chinese and English. */
const pairsIn = (value: unknown): Pair[] => {
  if (typeof value !== 'object' || value === null) return [];
  // A pair ends the descent, so nothing nested in it is looked at; plain strings and numbers give
  // nothing.
  return isPair(value) ? [value] : Object.values(value).flatMap(pairsIn);
};

/** The names and advice that the music engine gives in both languages, as `translated` looks them up. */
export function musicNames(): Texts {
  const effects = OFFERED_EFFECTS.map(({ node }) => parametersOf(node));
  const tables = [
    BRIEF_GROUPS,
    STAGE_NAMES,
    DELIVERY_PRESETS,
    MUSIC_TOOL_LABELS,
    DRUM_NAMES,
    FLOW_PATTERNS,
    LYRIC_REMARKS,
    HANDBOOK,
  ];
  const pairs = pairsIn([...tables, OFFERED_EFFECTS, effects, CONTROLLERS]);
  // With both wordings in the key, one Chinese name that has two English ones keeps two entries.
  // Names that are the same in both languages need no entry and are left out.
  return Object.fromEntries(pairs.filter(({ zh, en }) => zh !== en).map(({ zh, en }) => [`${zh}⟨${en}⟩`, en]));
}
