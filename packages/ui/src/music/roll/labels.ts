import type { Issue } from '@lumivane/core/music';
import { EXTENSION_MARKS, HYPHEN_MARKS, NOTE_FLAGS, type NoteColumns } from './columns.ts';

/** What a note's label is made from. */
export interface LabelScene {
  cols: NoteColumns;
  keyH: number;
  /** Texts shown while lyrics are typed. */
  preview: ReadonlyMap<string, string>;
  /** The note under the lyric box. */
  lyricAt: string | null;
  mainLang: string;
  issuesOf(note: string): readonly Issue[] | undefined;
}

export interface NoteLabel {
  text: string;
  ext: boolean;
  hyphen: boolean;
  breath: boolean;
  lang: string;
  issues: readonly Issue[];
  wavy: boolean;
}

const MIN_LABEL = 14;
const MIN_LANGUAGE = 26;
const TEXT_ROW = 11;

/** How a remark concerns the stress of a syllable: its code ends with its strength, and may name the place before it. */
export function stressOf({ code }: Pick<Issue, 'code'>): { strong: boolean; position?: string } | null {
  const [, position, strength] = /(?:^|\.)stress\.(?:(.+)\.)?(strong|weak)$/.exec(code) ?? [];
  return strength ? { strong: strength === 'strong', ...(position && { position }) } : null;
}

export function noteLabel(scene: LabelScene, i: number, width: number): NoteLabel {
  const { cols, keyH, preview, lyricAt, mainLang, issuesOf } = scene;
  const id = cols.id[i];
  const lyric = cols.lyric[i];
  const effective = preview.get(id) ?? lyric?.text ?? '';
  const isExtension = EXTENSION_MARKS.has(effective);
  const isHyphen = HYPHEN_MARKS.has(effective);
  const isWord = effective !== '' && !isExtension && !isHyphen;
  const tall = keyH >= TEXT_ROW;
  const shown = isWord && width >= MIN_LABEL && tall && id !== lyricAt;
  const foreign = lyric?.lang !== undefined && (mainLang === 'mixed' || mainLang !== lyric.lang);
  const issues = issuesOf(id) ?? [];
  return {
    text: shown ? effective : '',
    ext: isExtension || (shown && (cols.flags[i] & NOTE_FLAGS.extension) !== 0),
    hyphen: isHyphen,
    breath: lyric?.breathAfter === true,
    lang: foreign && isWord && width >= MIN_LANGUAGE && tall ? (lyric.lang ?? '').slice(0, 2).toUpperCase() : '',
    issues,
    wavy: issues.some((issue) => stressOf(issue)?.strong),
  };
}

export interface RapMarks {
  stress: number;
  /** Ticks from the note's start to its place in the pattern. */
  slot: number | null;
  nudge: number;
}

export function rapMarksOf(cols: NoteColumns, i: number): RapMarks | null {
  const flow = cols.flow[i];
  if (!flow) return null;
  const { stress = 0, nudge = 0, slot } = flow;
  if (stress === 0 && nudge === 0 && slot === undefined) return null;
  return { stress, nudge, slot: slot === undefined ? null : -nudge };
}
