/*
 * Names the ruler's item kinds, the section types and the scales in the user's language. The texts
 * sit in functions, so tx runs at each call and not once at import; the Record types make a
 * missing kind or section type a compile error.
 */
import { tx } from '@lumivane/core/i18n';
import type { SectionType } from '@lumivane/core/music';
import type { RulerItem } from './lists.ts';

export const KIND_LABELS: Record<RulerItem['kind'], () => string> = {
  tempo: () => tx('曲速'),
  meter: () => tx('拍号'),
  chord: () => tx('和弦'),
  section: () => tx('段落'),
};

export const SECTION_LABELS: Record<SectionType, () => string> = {
  intro: () => tx('前奏'),
  verse: () => tx('主歌'),
  prechorus: () => tx('导歌'),
  chorus: () => tx('副歌'),
  bridge: () => tx('桥段'),
  solo: () => tx('独奏段'),
  break: () => tx('间奏'),
  outro: () => tx('尾奏'),
};

/**
 * An unknown type is shown as it stands: 'riff' has no entry and gives 'riff'.
 */
export const sectionLabel = (type: string): string => SECTION_LABELS[type as SectionType]?.() ?? type;

export const SCALES = (): (readonly [string, string])[] => [
  ['major', tx('大调')],
  ['minor', tx('小调')],
  ['harmonic_minor', tx('和声小调')],
  ['melodic_minor', tx('旋律小调')],
  ['dorian', tx('多利亚')],
  ['phrygian', tx('弗里几亚')],
  ['lydian', tx('利底亚')],
  ['mixolydian', tx('混合利底亚')],
  ['locrian', tx('洛克利亚')],
];
