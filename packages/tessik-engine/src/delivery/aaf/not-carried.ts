/*
 * Collects the messages about what an export drops or changes, in one language. Those about the
 * song as a whole come first, each with its own condition. Those about tracks follow and appear
 * only when there are names to list, found by the marks on the carried tracks or handed in as
 * finished lists.
 */
import { MASTER, type StripRow, type Tables, type Texts } from '@lumivane/core/music';
import { overlapsOf } from './sequence.ts';
import type { Gathered } from './tracks.ts';
import type { Way } from './ways.ts';

type Language = keyof Texts;

export const listed = (names: readonly (string | Texts)[], lang: Language): string =>
  names.map((name) => (typeof name === 'string' ? name : name[lang])).join({ zh: '、', en: ', ' }[lang]);

const hasEffects = ({ inserts = [] }: StripRow) => inserts.some(({ bypass }) => !bypass);

/**
 * The test of `why` has to come first: `overlapsOf` gives undefined for overlaps that can't become
 * crossfades, and the `!` relies on tracks that keep their recordings having none of those. Clips
 * at 0 and 90, each 100 long, overlap by 10 and count.
 */
const isCrossfaded = ({ why, clips }: Way) => why.length === 0 && overlapsOf(clips)!.some((overlap) => overlap > 0);

/** What whoever opens the file won't find there, or finds changed. */
export function notCarried(
  tables: Tables,
  { carried, silent, clipping }: Gathered,
  leftOut: readonly string[],
  lang: Language,
): string[] {
  // Strips without a track are buses, the master among them. As every song may have a master, it
  // is reported only when it has an insert that isn't bypassed.
  const buses = Object.values(tables.strips).filter(({ id }) => !tables.tracks[id]);
  const namesOf = (fits: (way: Way) => boolean) => carried.filter(fits).map(({ name }) => name);
  const ofSong: [applies: boolean, zh: string, en: string][] = [
    [true, '速度和拍号', 'Tempo and meters'],
    [Object.keys(tables.sections).length > 0, '段落标记', 'Section markers'],
    [
      buses.some((bus) => bus.id !== MASTER || hasEffects(bus)),
      '发送、总线和它们的效果',
      'Sends, buses and their effects',
    ],
  ];
  const ofTracks: [names: readonly string[], zh: string, en: string][] = [
    [namesOf(({ hasNotes }) => hasNotes), 'MIDI 音符，只带了声音', 'MIDI notes, only their sound'],
    [
      namesOf(({ isAutomated }) => isAutomated),
      '自动化曲线，已经写进声音',
      'Automation, which is part of the sound now',
    ],
    [namesOf(({ losesEffects }) => losesEffects), '插入效果', 'Insert effects'],
    [
      namesOf(isCrossfaded),
      '同时响的重叠片段，改成了交叉淡化',
      'Overlapping clips that sound together: they crossfade now',
    ],
    [
      clipping,
      '超过满刻度的峰值，被削掉了（选 32 bit float 就不会）',
      'Peaks above full scale, which were cut off (not with 32-bit float)',
    ],
    [silent, '没有声音的轨', 'Tracks without sound'],
    [leftOut, '静音或被独奏盖掉的轨', 'Tracks that are muted or left out by a solo'],
  ];
  const text = (zh: string, en: string) => ({ zh, en })[lang];
  return [
    ...ofSong.flatMap(([applies, zh, en]) => (applies ? text(zh, en) : [])),
    ...ofTracks.flatMap(([names, zh, en]) =>
      names.length > 0 ? text(`${zh}：${listed(names, 'zh')}`, `${en}: ${listed(names, 'en')}`) : [],
    ),
  ];
}
