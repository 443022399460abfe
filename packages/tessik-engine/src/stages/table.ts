/*
 * Lays down the stages of a song's production in their order, each with its texts, its tools and
 * the checks that decide whether it may end. The checks take facts read from the song, its record
 * and what was found out by listening, and return items with messages in both languages; they keep
 * no state of their own. Production walks the array from front to back, passes over stages whose
 * isNeeded says no, and pairs it by position with STAGES, so the order of entries is part of the
 * logic.
 */
import { type SectionRow, STAGE_NAMES, type StageName, type Texts } from '@lumivane/core/music';
import { goalsIn, VOCAL_TOLERANCE_LU } from '../delivery/index.ts';
import { oneLine } from '../engine/index.ts';
import { type Facts, loudestSection, silentSections } from './facts.ts';
import type { StageRecord } from './record.ts';
import { monotonousVoices } from './singing.ts';
import { vocalChecks } from './vocal-checks.ts';
import type { HeardVoice, WordCheck } from './voices.ts';

/** What was last heard of the mix, at which version of the song. */
export interface Heard {
  /**
   * Compared with the song's present version, so that any difference makes the listening out of
   * date.
   */
  version: number;
  /**
   * The number of clipped samples; mixing accepts nothing but 0.
   */
  clipped: number;
  /**
   * Absent when the probe reported no level, in which case the level check passes.
   */
  vocalRelLu?: number;
}

/** What was found out about a song, beside what its rows say. */
export interface Findings {
  /**
   * Undefined until the whole song has been probed, since Production keeps no probe of single
   * bars.
   */
  mix: Heard | undefined;
  words: WordCheck;
  voices: ReadonlyMap<string, HeardVoice>;
}

/**
 * The result of one check. Its message is worded for failure but is built in either case, so it
 * may make no sense while ok is true; Production.itemsOf empties it then.
 */
export interface Check {
  /**
   * Also a key for other code: Production.conclude looks for vocal_synth.heard, so renaming a code
   * means looking for its readers.
   */
  code: string;
  ok: boolean;
  /** The stage may end without it. */
  warn?: boolean;
  message: Texts;
  fixHint?: Texts;
}

/**
 * Stages are plain data with functions that take what they need as arguments, so a stage can be
 * checked before the song has a record of its own.
 */
export interface Stage {
  name: StageName;
  title: Texts;
  goal: Texts;
  /** Its own tools, which are described in full; all others in a sentence. */
  tools: readonly string[];
  /** Full auto may not pass it unfinished: without it there is no song to go on with. */
  essential?: true;
  /** A song that has nothing for it goes on to the next by itself. */
  isNeeded?(facts: Facts): boolean;
  /**
   * The stage may end when no item fails, apart from those that warn. An empty list therefore
   * never holds a song up.
   */
  checks(facts: Facts, record: StageRecord, findings: Findings): Check[];
}

/**
 * Turned into a single line because it is put in the middle of messages, for example "chorus
 * 9–16".
 */
const place = ({ type, startBar, endBar }: SectionRow) => oneLine(`${type} ${startBar}–${endBar}`);
const places = (sections: readonly SectionRow[]) => sections.map(place).join(', ');
/**
 * Serves as isNeeded for the three stages that deal with voices, so an instrumental song goes from
 * composition straight to arrangement and from there to mixing.
 */
const hasVocals = ({ vocals }: Facts) => vocals.length > 0;

/** Three tracks at once are the least that sounds like a band. */
const LEAST_TRACKS = 3;

/**
 * A new stage has to go in at the same position here and in STAGES. Its place also decides what
 * happens when a song is sent back, since positions tell which stages have to be passed again.
 */
export const STAGE_TABLE: readonly Stage[] = [
  {
    name: 'blueprint',
    title: STAGE_NAMES.blueprint,
    goal: {
      zh: '先用 tessik_stage 的 set_brief 写下制作方案（至少风格、情绪和乐器）。再定下歌的骨架：速度、拍号、调、总小节数、段落（每段的能量和和弦）和要用的轨道。乐器轨要有 instrument。',
      en: 'First write down the production brief with set_brief in tessik_stage (at least styles, mood and instruments). Then outline the song: tempo, meter, key, length, sections (each with its energy and chords) and the tracks it needs. Instrument tracks need an instrument.',
    },
    tools: ['tessik_set_blueprint', 'tessik_edit', 'tessik_list_assets'],
    essential: true,
    // Sections and tracks have to be there for the stage to end; bars outside the sections only
    // warn.
    checks: ({ sections, tracks, song }) => {
      // The bar numbers that sections cover, with both ends included, hence the + 1. Being a set,
      // it counts overlaps once: sections 1–8 and 5–12 cover 12 bars, not 16.
      const covered = new Set(
        sections.flatMap(({ startBar, endBar }) =>
          Array.from({ length: endBar - startBar + 1 }, (_, index) => startBar + index),
        ),
      );
      // For the gaps only the number of covered bars is compared with the length: 12 covered out
      // of 16 gives the warning. This takes for granted that sections lie within the song.
      return [
        {
          code: 'blueprint.sections',
          ok: sections.length > 0,
          message: { zh: '还没有段落', en: 'There are no sections yet' },
          fixHint: { zh: '用 tessik_set_blueprint 加段落', en: 'Add them with tessik_set_blueprint' },
        },
        {
          code: 'blueprint.tracks',
          ok: tracks.length > 0,
          message: { zh: '还没有轨道', en: 'There are no tracks yet' },
          fixHint: {
            zh: '用 tessik_edit 的 addTrack 加轨道和音色',
            en: 'Add them and their sounds with addTrack in tessik_edit',
          },
        },
        {
          code: 'blueprint.gaps',
          ok: covered.size >= song.bars.totalBars,
          warn: true,
          message: { zh: '有些小节不属于任何段落', en: 'Some bars belong to no section' },
        },
      ];
    },
  },
  {
    name: 'composition',
    title: STAGE_NAMES.composition,
    goal: {
      zh: '写旋律、和声与低音，每个段落都要有。同一段落再次出现时在原来的材料上变化，不要每次从头写。',
      en: 'Write melody, harmony and bass for every section. When a section returns, vary what is there instead of starting anew.',
    },
    tools: ['tessik_edit', 'tessik_write_bar_clip', 'tessik_get_ir_view'],
    essential: true,
    // Silent sections and monotonous voices block the stage, while missing chord symbols only
    // warn.
    checks: (facts) => {
      const silent = silentSections(facts);
      const monotonous = monotonousVoices(facts);
      // A progression that is absent and one that is empty are treated alike.
      const bare = facts.sections.filter(({ chordProgression }) => !chordProgression?.length);
      // Having sections is asked for separately, because without any there would be no silent one
      // to report and the check would pass on an empty song.
      return [
        {
          code: 'composition.notes',
          ok: facts.sections.length > 0 && silent.length === 0,
          message: {
            zh: facts.sections.length === 0 ? '歌里没有段落' : `还没有旋律的段落：${places(silent)}`,
            en:
              facts.sections.length === 0
                ? 'The song has no sections'
                : `Sections without pitched notes: ${places(silent)}`,
          },
        },
        {
          code: 'composition.rhythm',
          ok: monotonous.length === 0,
          message: {
            zh: `人声的音几乎都一样长：${monotonous.map(({ name }) => oneLine(name)).join('、')}`,
            en: `Nearly all notes of a voice are equally long: ${monotonous.map(({ name }) => oneLine(name)).join(', ')}`,
          },
          fixHint: {
            zh: '长短音交替，句尾留长音',
            en: 'Mix short and long notes, and end phrases on long ones',
          },
        },
        {
          code: 'composition.chords',
          ok: bare.length === 0,
          warn: true,
          message: { zh: `没有标和弦的段落：${places(bare)}`, en: `Sections without chord symbols: ${places(bare)}` },
        },
      ];
    },
  },
  {
    name: 'lyric',
    title: STAGE_NAMES.lyric,
    goal: {
      zh: '给人声轨的每个音符写上歌词（setNotes 的 lyric）。一个字唱好几个音时，后面的音写“-”。',
      en: 'Give every note of the vocal tracks its syllable (lyric in setNotes). Where a syllable goes on over several notes, the later ones get "-".',
    },
    tools: ['tessik_edit', 'tessik_get_ir_view'],
    isNeeded: hasVocals,
    // notesOf is taken off the facts and handed to flatMap as it is, so it has to work without its
    // object and take no harm from the index passed as second argument.
    checks: ({ vocals, notesOf }) => {
      // A missing lyric and one of mere spaces both count as mute. The "-" of a held syllable is
      // text and passes.
      const mute = vocals.flatMap(notesOf).filter(({ lyric }) => !lyric?.text.trim());
      // Sorted by number, as the default sort would put bar 10 before bar 2. The message names 12
      // bars at most but counts all the notes: mute notes in bars 10, 2 and 2 read as 3 notes in
      // bars 2, 10.
      const bars = [...new Set(mute.map(({ bar }) => bar))].sort((a, b) => a - b).slice(0, 12);
      return [
        {
          code: 'lyric.words',
          ok: mute.length === 0,
          message: {
            zh: `${mute.length} 个人声音符没有歌词，在第 ${bars.join('、')} 小节`,
            en: `${mute.length} vocal notes have no words, in bars ${bars.join(', ')}`,
          },
        },
      ];
    },
  },
  {
    name: 'arrangement',
    title: STAGE_NAMES.arrangement,
    goal: {
      zh: '给每个段落配器：鼓、低音、和声垫底，让能量跟着段落走；段落之间加过渡。最响的段落至少有三条轨道在响。',
      en: 'Arrange every section: drums, bass and chords, so that the energy follows the form, with transitions in between. In the loudest section at least three tracks sound.',
    },
    tools: [
      'tessik_edit',
      'tessik_write_bar_clip',
      'tessik_get_ir_view',
      'tessik_list_assets',
      'tessik_mount_asset',
      'tessik_place_transitions',
      'tessik_humanize',
    ],
    // Only the loudest section is looked at; how many tracks sound elsewhere doesn't matter here.
    checks: (facts) => {
      const loudest = loudestSection(facts);
      // Without a loudest section the count is 0, so the check fails instead of throwing.
      const count = loudest ? facts.soundingIn(loudest).length : 0;
      const where = loudest ? place(loudest) : '';
      return [
        {
          code: 'arrangement.layers',
          ok: count >= LEAST_TRACKS,
          message: {
            zh: `最响的段落（${where}）只有 ${count} 条轨道在响，至少要 ${LEAST_TRACKS} 条`,
            en: `Only ${count} tracks sound in the loudest section (${where}); it needs ${LEAST_TRACKS}`,
          },
        },
      ];
    },
  },
  {
    name: 'vocal_synth',
    title: STAGE_NAMES.vocal_synth,
    goal: {
      zh: '让人声唱得好听：音域合适，句子之间有换气（tessik_insert_breaths），重要的长音用 tessik_sculpt_vocal 画颤音，句首画滑音，句尾收住（tail）；响度、张力这些车道用 tessik_edit 写。每条人声轨用 tessik_list_blobs 听一遍，看回复里的 quality；改完再听，最后用 tessik_stage 的 conclude 下结论。',
      en: 'Make the voices sing well: a fitting range, breaths between phrases (tessik_insert_breaths), vibrato on the long notes that matter, slides at the heads of phrases and tails at their ends with tessik_sculpt_vocal; write lanes such as loudness and tension with tessik_edit. Listen to each vocal track with tessik_list_blobs and read the quality in its reply; after changes listen again, and in the end conclude with conclude in tessik_stage.',
    },
    tools: [
      'tessik_list_blobs',
      'tessik_sculpt_vocal',
      'tessik_insert_breaths',
      'tessik_set_phonemes',
      'tessik_edit',
      'tessik_list_assets',
      'tessik_mount_asset',
    ],
    isNeeded: hasVocals,
    checks: vocalChecks,
  },
  {
    name: 'vocal_surgery',
    title: STAGE_NAMES.vocal_surgery,
    goal: {
      zh: '如果有录好的人声，可以修音高；没有就进入下一阶段。',
      en: 'If there is a recorded voice, its pitch can be corrected; otherwise go on to the next stage.',
    },
    tools: ['tessik_list_blobs', 'tessik_surgery_vocal', 'tessik_correct_pitch', 'tessik_align_harmony'],
    isNeeded: hasVocals,
    // With nothing to fail, advance passes this stage at once, and start never chooses it as the
    // place to begin.
    checks: () => [],
  },
  {
    name: 'mixing',
    title: STAGE_NAMES.mixing,
    goal: {
      zh: '调电平、声像、均衡和混响，让每条轨道听得清。最后用 tessik_bounce_and_probe 听整首（不给小节）：不能削波。之后再改了歌就要重听。',
      en: 'Set levels, panning, equalizers and reverb so that every track has its place. At the end listen to the whole song with tessik_bounce_and_probe (without bars): nothing may clip. After another change, listen again.',
    },
    tools: ['tessik_edit', 'tessik_bounce_and_probe', 'tessik_set_vocal_level', 'tessik_compare_reference'],
    // Relies on the last full probe, which Production hands over as mix, and on the goals kept
    // with the song.
    checks: ({ song }, _, { mix: heard }) => {
      // Also false when nothing has been heard, since undefined equals no version.
      const current = heard?.version === song.version;
      const { vocalRelLu: wanted } = goalsIn(song);
      // A level from an older version is ignored, so that it can't warn about a mix that has
      // changed since.
      const level = current ? heard?.vocalRelLu : undefined;
      // The distance counts in both directions: −5 and −1 are both 2 LU away from a goal of −3.
      // Exactly at the tolerance still passes, and so does a song without a goal or a measured
      // level.
      const isOff = wanted !== undefined && level !== undefined && Math.abs(level - wanted) > VOCAL_TOLERANCE_LU;
      // Until this version has been heard only the probe check fails; clipping and level pass,
      // because there is nothing valid to judge them by. Once it is heard, a single clipped sample
      // blocks the stage.
      return [
        {
          code: 'mixing.probe',
          ok: current,
          message: { zh: '这一版还没有听过', en: 'This version has not been listened to yet' },
          fixHint: { zh: '运行 tessik_bounce_and_probe，不给小节', en: 'Run tessik_bounce_and_probe without bars' },
        },
        {
          code: 'mixing.clipping',
          ok: !current || heard?.clipped === 0,
          message: {
            zh: `混音削波了（${heard?.clipped ?? 0} 个采样）`,
            en: `The mix clips (${heard?.clipped ?? 0} samples)`,
          },
          fixHint: { zh: '调低推子，或在主输出上放限制器', en: 'Lower the faders, or put a limiter on the master' },
        },
        {
          code: 'mixing.vocal_level',
          ok: !isOff,
          warn: true,
          message: {
            zh: `人声是 ${level} LU，参考目标是 ${wanted} LU`,
            en: `The voice is at ${level} LU, the goal is ${wanted} LU`,
          },
        },
      ];
    },
  },
  {
    name: 'mastering',
    title: STAGE_NAMES.mastering,
    goal: {
      zh: '用 tessik_mix_tool 放母带链，再用 tessik_export_master 导出母带。',
      en: 'Put the mastering chain on the master with tessik_mix_tool, then write the master with tessik_export_master.',
    },
    tools: ['tessik_mix_tool', 'tessik_export_master', 'tessik_bounce_and_probe', 'tessik_edit'],
    essential: true,
    // Looks at the record alone: noteRun sets mastered when an export has written files, and
    // takeOver clears it.
    checks: (_, { mastered }) => [
      {
        code: 'mastering.export',
        ok: mastered,
        message: { zh: '母带还没有导出', en: 'No master has been exported yet' },
        fixHint: { zh: '运行 tessik_export_master', en: 'Run tessik_export_master' },
      },
    ],
  },
];
