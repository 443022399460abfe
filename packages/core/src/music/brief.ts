/*
 * Describes a production brief as plain data: which fields it may hold, their names in Chinese and
 * English, their kinds, and the bounds or choices that go with them. Small builder functions turn
 * short argument lists into `BriefField` records, and `BRIEF_GROUPS` calls them while the module
 * loads. `BRIEF_FIELDS` is then flattened from those groups, so the builders must stand above the
 * table, and the table above the flat list. No brief is read or checked here; the bounds are only
 * stated for code that does so.
 */
import type { Texts } from './requests.ts';
import type { StageName } from './stages.ts';

/**
 * A finding about one field. Unlike `Issue` in errors.ts it carries no code, so findings differ
 * only by field, severity and wording.
 */
export interface BriefIssue {
  /** The dotted path of the field. */
  field: string;
  severity: 'error' | 'warn';
  message: string;
}

/**
 * The kind decides which optional members of a `BriefField` are filled: `number` and `whole` come
 * with `min` and `max`, `choice` with `choices`, `records` with `of`, and the rest with none. The
 * types do not tie these together; the builders below keep the pairing, so a new kind with extra
 * data wants a builder too.
 */
export type BriefKind =
  | 'text'
  /** A list of texts. */
  | 'texts'
  | 'number'
  | 'whole'
  | 'flag'
  | 'choice'
  /** A note's name, such as `A3`. */
  | 'pitch'
  /** The type of one of the song's sections. */
  | 'section'
  /** A singing voice by its name, or one of its speakers. */
  | 'voicebank'
  | 'speaker'
  /** A list of records, each with the fields of `of`. */
  | 'records';

export interface BriefChoice {
  /**
   * A string even where it looks like a number: the subdivision `'8'` is not equal to 8 under
   * `===`.
   */
  value: string;
  name: Texts;
}

/** One field of the production brief. */
export interface BriefField {
  /** Within nested records, such as `vocal.voicebank.assetId`; of a record in a list only its own name. */
  path: string;
  name: Texts;
  kind: BriefKind;
  /**
   * Zero is a real bound, as in every `share`, so test for undefined and not for truthiness.
   */
  min?: number;
  max?: number;
  choices?: readonly BriefChoice[];
  /**
   * Filled for `records` only. Paths in here start anew: `bar` within `rhythm.tempoChanges` means
   * the `bar` of one record of that list, so a full place also needs the record's index.
   */
  of?: readonly BriefField[];
}

export interface BriefGroup {
  /**
   * Also the first part of the path of each field in the group, except in `basics`, whose fields
   * such as `title` lie at the top of the brief.
   */
  id: string;
  name: Texts;
  /** The stages whose agents read it. */
  stages: readonly StageName[];
  fields: readonly BriefField[];
}

/**
 * All three are strings, so the compiler cannot notice Chinese and English being swapped; the
 * order must be kept by hand.
 */
type Named = [path: string, zh: string, en: string];
type Range = [min: number, max: number];

/**
 * The base of all the builders. It takes the name as one tuple because the others collect theirs
 * with a rest parameter; `voicebank` and `speaker` have no builder and call it directly with an
 * array.
 */
const named = ([path, zh, en]: Named, kind: BriefKind): BriefField => ({ path, name: { zh, en }, kind });
/**
 * The rest parameter has a tuple type, so callers write three separate strings and a missing one
 * fails to compile. `text('title', '标题', 'Title')` gives the path `title`, both names and the kind
 * `text`.
 */
const text = (...name: Named) => named(name, 'text');
const texts = (...name: Named) => named(name, 'texts');
const flag = (...name: Named) => named(name, 'flag');
const pitch = (...name: Named) => named(name, 'pitch');
const section = (...name: Named) => named(name, 'section');
/**
 * The range comes first because a rest parameter must be last. `number([20, 400], 'rhythm.bpm',
 * '速度', 'Tempo')` gives a `number` field with `min` 20 and `max` 400.
 */
const number = ([min, max]: Range, ...name: Named): BriefField => ({ ...named(name, 'number'), min, max });
/**
 * Differs from `number` in its kind alone. Whole numbers may be negative: `melody.chorusLift` runs
 * from -12 to 24.
 */
const whole = ([min, max]: Range, ...name: Named): BriefField => ({ ...named(name, 'whole'), min, max });
/**
 * A fraction, not a percentage: 30 % is 0.3. The result has the plain kind `number`, so only its
 * bounds tell it apart, while `delivery.tolerancePercent` runs from 0 to 100.
 */
const share = (...name: Named) => number([0, 1], ...name);
const records = (of: readonly BriefField[], ...name: Named): BriefField => ({ ...named(name, 'records'), of });
/**
 * The keys become the values and the pairs their names. `Object.entries` lists integer-like keys
 * first, in rising order, and then the others as written: `8`, `16`, `triplet` stay so, but a
 * `triplet` written first would still come after the numbers.
 */
const choice = (choices: Record<string, [zh: string, en: string]>, ...name: Named): BriefField => ({
  ...named(name, 'choice'),
  choices: Object.entries(choices).map(([value, [zh, en]]) => ({ value, name: { zh, en } })),
});

/**
 * The keys are the values of `mix.vocalPlace`. Left to plain inference each pair would widen to
 * `string[]`, which `choice` does not accept, as it asks for tuples of two.
 */
const LOUD = {
  forward: ['靠前', 'Forward'],
  balanced: ['平衡', 'Balanced'],
  back: ['靠后', 'Back'],
} as const satisfies Record<string, [string, string]>;

/**
 * Spread into the stages of `instruments` only. Other groups spell out the same two stages
 * themselves, so a change here does not reach them.
 */
const WRITING: StageName[] = ['blueprint', 'composition'];
/**
 * Used by the `vocal` group as it is, not copied, so changing this array in place would change the
 * group.
 */
const SINGING: StageName[] = ['composition', 'lyric', 'vocal_synth', 'vocal_surgery'];

/** All that a production brief can say. Every field may be left open. */
export const BRIEF_GROUPS: readonly BriefGroup[] = [
  {
    id: 'basics',
    name: { zh: '基本', en: 'Basics' },
    stages: ['blueprint', 'composition', 'lyric', 'arrangement', 'mixing', 'mastering'],
    fields: [
      text('title', '标题', 'Title'),
      text('summary', '一句话理解', 'In one sentence'),
      text('language', '歌词语言', 'Language of the lyrics'),
      texts('styleTags', '风格标签', 'Styles'),
      texts('mood', '情绪', 'Mood'),
    ],
  },
  {
    id: 'rhythm',
    name: { zh: '节奏与律动', en: 'Rhythm and groove' },
    stages: ['blueprint', 'composition', 'arrangement'],
    fields: [
      number([20, 400], 'rhythm.bpm', '速度', 'Tempo'),
      whole([1, 32], 'rhythm.numerator', '分子', 'Beats per bar'),
      whole([1, 32], 'rhythm.denominator', '分母', 'Beat value'),
      records(
        [whole([1, 9999], 'bar', '小节', 'Bar'), number([20, 400], 'bpm', '速度', 'Tempo')],
        'rhythm.tempoChanges',
        '变速点',
        'Tempo changes',
      ),
      choice(
        { '8': ['八分', 'Eighths'], '16': ['十六分', 'Sixteenths'], triplet: ['三连音', 'Triplets'] },
        'rhythm.subdivision',
        '细分',
        'Subdivision',
      ),
      number([0.5, 0.75], 'rhythm.swing', '摇摆比', 'Swing ratio'),
    ],
  },
  {
    id: 'harmony',
    name: { zh: '调性与和声', en: 'Key and harmony' },
    stages: ['blueprint', 'composition', 'arrangement'],
    fields: [
      text('harmony.root', '主音', 'Root'),
      text('harmony.scale', '调式', 'Scale'),
      records(
        [section('section', '段落', 'Section'), text('root', '主音', 'Root'), text('scale', '调式', 'Scale')],
        'harmony.keyChanges',
        '转调',
        'Key changes',
      ),
      number([0.25, 8], 'harmony.chordsPerBar', '和声节奏', 'Chords per bar'),
      text('harmony.vocabulary', '和声语汇', 'Vocabulary'),
      text('harmony.finalCadence', '结尾终止式', 'Final cadence'),
    ],
  },
  {
    id: 'vocal',
    name: { zh: '人声设定', en: 'Voice' },
    stages: SINGING,
    fields: [
      text('vocal.age', '年龄感', 'Age'),
      pitch('vocal.lowest', '最低音', 'Lowest note'),
      pitch('vocal.highest', '最高音', 'Highest note'),
      pitch('vocal.passaggio', '换声点', 'Register break'),
      pitch('vocal.comfortLow', '舒适区低', 'Comfortable from'),
      pitch('vocal.comfortHigh', '舒适区高', 'Comfortable to'),
      text('vocal.register', '声区', 'Register'),
      share('vocal.falsetto', '假声占比', 'Share of falsetto'),
      named(['vocal.voicebank.assetId', '声库', 'Singing voice'], 'voicebank'),
      named(['vocal.voicebank.speaker', '歌手', 'Speaker'], 'speaker'),
      text('vocal.backing', '和声 / 伴唱', 'Harmonies and backing'),
      text('vocal.delivery', '演唱方式', 'Delivery'),
      text('vocal.tuning', '修音风格', 'Tuning'),
    ],
  },
  {
    id: 'melody',
    name: { zh: '旋律写法', en: 'Melody' },
    stages: ['composition', 'lyric'],
    fields: [
      number([0, 64], 'melody.verseNotesPerBar', '主歌每小节音符数', 'Notes per bar in verses'),
      number([0, 64], 'melody.chorusNotesPerBar', '副歌每小节音符数', 'Notes per bar in choruses'),
      share('melody.syncopation', '切分比例', 'Share of syncopation'),
      share('melody.melisma', '拖腔占比', 'Share of melisma'),
      share('melody.stepwise', '级进占比', 'Share of steps'),
      whole([1, 32], 'melody.phraseBars', '乐句小节数', 'Bars per phrase'),
      records(
        [section('section', '段落', 'Section'), text('direction', '走向', 'Direction')],
        'melody.contour',
        '旋律线',
        'Contour',
      ),
      whole([-12, 24], 'melody.chorusLift', '副歌抬升（半音）', 'Lift of the chorus (semitones)'),
    ],
  },
  {
    id: 'hook',
    name: { zh: 'Hook', en: 'Hook' },
    stages: ['blueprint', 'composition', 'lyric'],
    fields: [
      text('hook.device', 'hook 手法', 'Device'),
      section('hook.firstSection', 'hook 首次出现段落', 'First heard in'),
      number([0, 600], 'hook.latestSeconds', 'hook 最晚（秒）', 'Heard by (seconds)'),
      whole([1, 32], 'hook.bars', 'hook 长度（小节）', 'Length (bars)'),
      whole([1, 16], 'hook.chorusRepeats', '副歌重复次数', 'Repeats in the chorus'),
      flag('hook.hasTitle', '标题入 hook', 'Holds the title'),
    ],
  },
  {
    id: 'lyrics',
    name: { zh: '歌词', en: 'Lyrics' },
    stages: ['lyric'],
    fields: [
      text('lyrics.theme', '主题', 'Theme'),
      texts('lyrics.imagery', '意象', 'Imagery'),
      text('lyrics.person', '人称', 'Person'),
      text('lyrics.tone', '语气', 'Tone'),
      text('lyrics.rhymeScheme', '韵式', 'Rhyme scheme'),
      text('lyrics.rhymeGroup', '韵部', 'Rhyme sounds'),
      flag('lyrics.innerRhyme', '句内韵', 'Rhymes within lines'),
      whole([1, 60], 'lyrics.verseSyllables', '主歌每句字数', 'Syllables per line in verses'),
      whole([1, 60], 'lyrics.chorusSyllables', '副歌每句字数', 'Syllables per line in choruses'),
      text('lyrics.secondLanguage', '第二语言', 'Second language'),
      share('lyrics.secondShare', '第二语言占比', 'Share of the second language'),
      text('lyrics.titlePlace', '标题位置', 'Place of the title'),
    ],
  },
  {
    id: 'instruments',
    name: { zh: '乐器', en: 'Instruments' },
    stages: [...WRITING, 'arrangement', 'mixing'],
    fields: [
      records(
        [
          text('family', '乐器族', 'Family'),
          section('enters', '进入段落', 'Enters in'),
          section('leaves', '退出段落', 'Leaves in'),
          text('sound', '音色提示', 'Sound'),
          text('layer', '分层', 'Layer'),
        ],
        'instruments.parts',
        '乐器',
        'Parts',
      ),
      records(
        [text('sound', '音色提示', 'Sound'), text('purpose', '作用', 'Purpose')],
        'instruments.signature',
        '标志性声音',
        'Signature sounds',
      ),
      text('instruments.drums', '鼓风格', 'Drums'),
      text('instruments.bass', '贝斯风格', 'Bass'),
      records(
        [section('boundary', '边界', 'Before'), text('style', '过渡', 'Transition')],
        'instruments.transitions',
        '段落过渡',
        'Transitions',
      ),
      text('instruments.material', '素材来源', 'Material'),
    ],
  },
  {
    id: 'production',
    name: { zh: '制作风格', en: 'Production' },
    stages: ['arrangement', 'mixing', 'mastering'],
    fields: [
      share('production.realism', '写实度', 'Realism'),
      share('production.vintage', '复古度', 'Vintage'),
      records(
        [text('aspect', '方面', 'Aspect'), share('weight', '权重', 'Weight')],
        'production.references',
        '参考',
        'What the reference counts for',
      ),
      texts('production.avoid', '避免', 'Avoid'),
      share('production.originality', '原创度', 'Originality'),
    ],
  },
  {
    id: 'mix',
    name: { zh: '混音母带', en: 'Mix and master' },
    stages: ['mixing', 'mastering'],
    fields: [
      choice(LOUD, 'mix.vocalPlace', '人声位置', 'Place of the voice'),
      number([-24, 12], 'mix.vocalRelLu', '人声电平目标（LU）', 'Level of the voice (LU)'),
      number([0, 12], 'mix.vocalToleranceLu', '人声电平容差', 'Tolerance of that level'),
      number([0, 500], 'mix.monoBelowHz', '低频单声道（Hz）', 'Mono below (Hz)'),
      number([0, 40], 'mix.rangeLu', '动态范围目标（LU）', 'Loudness range (LU)'),
      number([-12, 6], 'mix.tiltDbPerOct', '频谱斜率（dB/oct）', 'Spectral tilt (dB/oct)'),
      text('mix.reverb', '混响性格', 'Reverb'),
      text('mix.delay', '延迟风格', 'Delay'),
    ],
  },
  {
    id: 'delivery',
    name: { zh: '交付', en: 'Delivery' },
    stages: ['blueprint', 'mastering'],
    fields: [
      number([1, 3600], 'delivery.seconds', '目标时长（秒）', 'Length (seconds)'),
      number([0, 100], 'delivery.tolerancePercent', '时长容差（%）', 'Tolerance of the length (%)'),
      flag('delivery.stems', '同时导出分轨', 'Stems too'),
    ],
  },
];

/**
 * Flattens one level: `rhythm.tempoChanges` is a single entry, and the `bar` and `bpm` of its
 * records are reached through `of`. The entries are the same objects as in the groups, in the same
 * order. Their paths are unique and can serve as keys, which those within records cannot, since
 * `section` and `sound` recur in several lists.
 */
export const BRIEF_FIELDS: readonly BriefField[] = BRIEF_GROUPS.flatMap(({ fields }) => fields);
