import { preference } from '../../../kit/preferences/index.ts';

/** The font lists of subtitles by their face; the empty name is the usual one. */
export const SUBTITLE_FACES = {
  '': 'var(--font)',
  serif: '"Songti SC", "Noto Serif CJK SC", "Source Han Serif SC", SimSun, serif',
  kai: '"Kaiti SC", KaiTi, "LXGW WenKai", "AR PL UKai CN", serif',
  round: '"Yuanti SC", YouYuan, ui-rounded, sans-serif',
  mono: 'var(--mono)',
};

export type SubtitleFace = keyof typeof SUBTITLE_FACES;

function percent(name: string, min: number, max: number) {
  const check = (stored: unknown) => (typeof stored === 'number' ? Math.min(max, Math.max(min, stored)) : undefined);
  return { ...preference(name, 100, check), min, max };
}

/** The size of the text and of its box, in percent. */
export const trSubFont = percent('tr-sub-font', 60, 200);
export const trSubBox = percent('tr-sub-box', 60, 150);
export const trSubFace = preference<SubtitleFace>('tr-sub-face', '', (stored) =>
  typeof stored === 'string' && Object.hasOwn(SUBTITLE_FACES, stored) ? (stored as SubtitleFace) : undefined,
);
