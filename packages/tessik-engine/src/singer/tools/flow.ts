/*
 * Lays rapped syllables on the rhythm of a pattern, or analyses the rhythm that is there. For
 * apply, the notes of the range are split into words, breaths and melody, the pattern is turned
 * into places, and those that collide with staying notes are dropped. Words and places are then
 * paired by index, so both have to be in time order. The result becomes one list of commands in a
 * single transaction, which a dry run leaves out.
 */
import {
  type BarNote,
  barAt,
  barStartTick,
  type Command,
  type Issue,
  type Lyric,
  type NoteRow,
  type Texts,
} from '@lumivane/core/music';
import Type, { type Static } from 'typebox';
import { issueOf, oneOf, type Remark, refusal, type Song, type ToolCall, toolOf } from '../../engine/index.ts';
import { randomFrom } from '../../signal/index.ts';
import { analyseFlow } from '../flow/analyse.ts';
import { FLOW_PATTERNS, type FlowPattern, type Groove } from '../flow/patterns.ts';
import { type Placed, placeFlow } from '../flow/place.ts';
import { isBreath, vocalScore } from './score.ts';

const bar = Type.Integer({ minimum: 1 });
const fields = {
  action: oneOf('list', 'apply', 'analyze'),
  trackId: Type.Optional(Type.String()),
  startBar: Type.Optional(bar),
  endBar: Type.Optional(bar),
  patternId: Type.Optional(Type.String()),
  replace: Type.Optional(Type.Boolean()),
  dryRun: Type.Optional(Type.Boolean()),
  groove: Type.Optional(oneOf('grid', 'late', 'random')),
  swing: Type.Optional(Type.Number({ minimum: 0, maximum: 1 })),
  pocket: Type.Optional(Type.Integer({ minimum: -60, maximum: 60 })),
  jitter: Type.Optional(Type.Number({ minimum: 0, maximum: 60 })),
  seed: Type.Optional(Type.Integer({ minimum: 0 })),
};
/**
 * All but the action are optional here, so what apply and analyze need is checked when they run.
 */
type Args = Static<Type.TObject<typeof fields>>;

const STYLES: Record<NonNullable<Args['groove']>, Partial<Groove>> = {
  grid: {},
  late: { drag: 40 },
  random: { jitter: 20 },
};

function grooveOf(pattern: FlowPattern, { groove, swing, pocket, jitter }: Args): Groove {
  // A named groove replaces the pattern's own completely; grid therefore means no shift at all.
  const style = groove ? STYLES[groove] : pattern.groove;
  const given = {
    ...(swing !== undefined && { swing }),
    ...(pocket !== undefined && { pocket }),
    ...(jitter !== undefined && { jitter }),
  };
  // Later entries win. A late groove with swing 0.3 gives swing 0.3, drag 40 and zero for the
  // rest. Zeros that were passed count as given and override the style.
  return { swing: 0, pocket: 0, jitter: 0, drag: 0, ...style, ...given };
}

interface Range {
  trackId: string;
  startBar: number;
  endBar: number;
}

/** Also refuses tracks that nobody sings on. */
function rangeOf(song: Song, { trackId, startBar, endBar }: Args): Range {
  if (trackId === undefined || startBar === undefined || endBar === undefined)
    throw refusal('bad_request', '要给 trackId、startBar 和 endBar', 'trackId, startBar and endBar are needed');
  vocalScore(song, trackId);
  // A range that runs past the song is cut: in a song of 16 bars, 14 to 20 becomes 14 to 16. One
  // that starts at 17, or ends before it starts, is refused.
  const last = Math.min(endBar, song.bars.totalBars);
  if (startBar <= last) return { trackId, startBar, endBar: last };
  throw refusal('cmd.out_of_range', '这首歌没有这些小节', 'The song has no such bars', `bar:${startBar}`);
}

const tickOf = ({ bars }: Song, note: NoteRow) => barStartTick(bars, note.bar) + note.onsetTickInBar;

const notesOn = (song: Song, trackId: string): NoteRow[] =>
  song.rowsOf('clips', trackId).flatMap((clip) => song.rowsOf('notes', clip.id));

const notesIn = (song: Song, { trackId, startBar, endBar }: Range): NoteRow[] =>
  notesOn(song, trackId)
    .filter((note) => note.bar >= startBar && note.bar <= endBar)
    .sort((a, b) => tickOf(song, a) - tickOf(song, b));

type Bars = Pick<Range, 'startBar' | 'endBar'>;

/** Every bar needs a clip to hold its notes; new ones reach as far as there is none. */
function clipsFor({ startBar, endBar }: Bars, clips: readonly Bars[]): Bars[] {
  const made: Bars[] = [];
  for (let at = startBar; at <= endBar; at++) {
    if (clips.some((clip) => clip.startBar <= at && at <= clip.endBar)) continue;
    const last = made.at(-1);
    // Neighbouring bars grow one clip. For bars 1 to 8 with a clip over 3 and 4, this makes clips
    // for 1 to 2 and 5 to 8.
    if (last?.endBar === at - 1) last.endBar = at;
    else made.push({ startBar: at, endBar: at });
  }
  return made;
}

/**
 * Needs at least one place, because the last one decides how far new clips reach.
 */
function write(song: Song, range: Range, words: readonly NoteRow[], placed: readonly Placed[]): Command[] {
  const { trackId, startBar } = range;
  const known = song.rowsOf('clips', trackId);
  const made = clipsFor({ startBar, endBar: placed.at(-1)!.bar }, known);
  const clips: (Bars & { id?: string })[] = [...known, ...made];
  const edits: Extract<Command, { cmd: 'setNotes' }>['edits'] = [];
  const moved: NoteRow[] = [];
  const added = new Map<number, BarNote[]>();
  placed.forEach((hit, index) => {
    // Undefined when the range had no words; the note is then written without a lyric.
    const word = words[index];
    const clip = clips.find((one) => one.startBar <= hit.bar && hit.bar <= one.endBar)!;
    const end = barStartTick(song.bars, clip.endBar + 1);
    // A hit pulled ahead of its slot is stored without the slot number, except in slot 0. With
    // slot 4, a nudge of -10 leaves it out and 10 keeps it.
    const isInSlot = hit.nudge >= 0 || hit.slot === 0;
    // Rebuilt from text and language alone, so a breath mark from the earlier rhythm goes and the
    // pattern sets its own.
    const lyric: Lyric | undefined = word?.lyric && {
      text: word.lyric.text,
      ...(word.lyric.lang && { lang: word.lyric.lang }),
      ...(hit.breathAfter && { breathAfter: true }),
    };
    // A note can't reach past its clip: 240 ticks that begin 120 before the clip's end are cut to
    // 120.
    const props = {
      durationTicks: Math.min(hit.durationTicks, end - hit.tick),
      vocalMode: 'rap' as const,
      flow: { stress: hit.stress, nudge: hit.nudge, sub: hit.sub, ...(isInSlot && { slot: hit.slot }) },
      ...(lyric && { lyric }),
    };
    // Within its clip a word is edited in place. New clips have no id yet, so words that land
    // there take the other way.
    if (word && clip.id === word.clipId) {
      edits.push({ noteId: word.id, tick: hit.tick, midiPitch: null, ...props });
      return;
    }
    // A word that changes clips is deleted and added again under its old id, with its velocity.
    if (word) moved.push(word);
    const { bar: barNumber, tickInBar } = barAt(song.bars, hit.tick);
    const note = { onsetTickInBar: tickInBar, ...(word && { id: word.id, velocity: word.velocity }), ...props };
    added.set(barNumber, [...(added.get(barNumber) ?? []), note]);
  });
  const written = [...added].map(([barNumber, notes]) => ({ barNumber, notes }));
  // The order matters. Clips come before the notes they hold, deletions before additions that
  // reuse the same ids, and phoneme overrides last, once their notes exist again.
  return [
    ...made.map((bars): Command => ({ cmd: 'writeBarClip', trackId, ...bars })),
    ...(edits.length > 0 ? [{ cmd: 'setNotes' as const, edits }] : []),
    ...(moved.length > 0 ? [{ cmd: 'deleteNotes' as const, noteIds: moved.map(({ id }) => id) }] : []),
    ...(written.length > 0 ? [{ cmd: 'addNotes' as const, ...range, bars: written }] : []),
    ...moved.flatMap(({ id: noteId, phonemes, phonemeOffsets: offsets }): Command[] =>
      phonemes ? [{ cmd: 'setPhonemeOverride', noteId, phonemes, ...(offsets && { offsets }) }] : [],
    ),
  ];
}

function apply(song: Song, args: Args, { actor, label }: ToolCall, lang: keyof Texts) {
  const pattern = FLOW_PATTERNS.find(({ id }) => id === args.patternId);
  if (!pattern) throw refusal('flow.unknown_pattern', '没有这个律动模板', 'There is no such flow pattern');
  const range = rangeOf(song, args);
  const found = notesIn(song, range);
  // Without replace, only rapped notes are taken up; with it, all notes in the range are.
  const rapped = found.filter(({ vocalMode }) => args.replace || vocalMode === 'rap');
  const words = rapped.filter((note) => !isBreath({ note }));
  // The pattern says where to breathe.
  const breaths = rapped.filter((note) => isBreath({ note })).map(({ id }) => id);
  const melody = found.filter((note) => !rapped.includes(note));
  // One from before the range may reach into it.
  const staying = notesOn(song, range.trackId).filter((note) => !rapped.includes(note));
  // Touching is allowed: a place that ends at tick 480 is free beside a note that starts there.
  const isFree = ({ tick, durationTicks }: Placed) =>
    staying.every((note) => {
      const start = tickOf(song, note);
      return start >= tick + durationTicks || start + note.durationTicks <= tick;
    });
  // The same seed is used when none is given, so a dry run and the call after it start from the
  // same random state.
  const random = randomFrom(args.seed ?? 1);
  const all = placeFlow(pattern, song.bars, { ...range, groove: grooveOf(pattern, args), random }).filter(isFree);
  if (words.length > all.length)
    throw refusal(
      'flow.no_room',
      `这个范围里有 ${words.length} 个音节，模板只放得下 ${all.length} 个：多选几小节，或者换密一点的模板`,
      `There are ${words.length} syllables here, and the pattern has room for ${all.length}: take more bars, or a denser pattern`,
    );
  // Nobody wants syllables without words behind the last word.
  const placed = words.length > 0 ? all.slice(0, words.length) : all;
  const remarks: Remark[] = [];
  if (melody.length > 0)
    remarks.push({
      code: 'flow.melody_kept',
      severity: 'warn',
      message: {
        zh: `范围里有 ${melody.length} 个有旋律的音，它们没有动`,
        en: `${melody.length} notes with a melody stay as they are`,
      },
      fixHint: {
        zh: '要一起改成说唱，就勾上“覆盖范围里的旋律”',
        en: 'To rap them too, replace the melody in the range',
      },
    });
  const without: Command[] = breaths.length > 0 ? [{ cmd: 'deleteNotes', noteIds: breaths }] : [];
  // Old breaths are deleted only along with new notes, so a range with no free place keeps them.
  const commands = args.dryRun || placed.length === 0 ? [] : [...without, ...write(song, range, words, placed)];
  const done = commands.length > 0 ? song.transact(commands, { actor, label }) : undefined;
  // Counts notes that are off the grid in either direction. The zero in the maximum below covers
  // the case of none.
  const nudges = placed.map(({ nudge }) => Math.abs(nudge)).filter((ticks) => ticks > 0);
  return {
    ok: true,
    notes: placed.length,
    micro: { count: nudges.length, max: Math.max(0, ...nudges) },
    ...(args.dryRun && {
      planned: placed.map(({ bar: at, slot, stress, sub }, index) => {
        const text = words[index]?.lyric?.text;
        return { bar: at, slot, stress, sub, ...(text !== undefined && { text }) };
      }),
    }),
    issues: [...remarks.map((one): Issue => issueOf(one, lang)), ...(done?.commit?.issues ?? [])],
  };
}

/** Rhythms for spoken words. */
export const flowPatternTool = (lang: () => keyof Texts) =>
  toolOf({
    name: 'tessik_flow_pattern',
    category: 'edit',
    description: {
      zh: '说唱的律动。list 列出模板；apply 把模板的节奏套给一段小节里的说唱音节（没有音节就写出空的，之后再填词），replace 连有旋律的音一起改，dryRun 只看会放在哪儿；analyze 数音节密度、气口和重音。',
      en: 'Rhythms for rap. list gives the patterns; apply lays the rapped syllables of some bars on a pattern (where there are none it writes empty ones, to be given words), replace takes notes with a melody too, dryRun only tells where they would go; analyze counts syllables, breaths and stresses.',
    },
    fields,
    // Only apply writes. list needs no track or bars, and analyze looks at the words without the
    // breath notes.
    run(song, args, call) {
      if (args.action === 'list') return { patterns: FLOW_PATTERNS };
      if (args.action === 'apply') return apply(song, args, call, lang());
      const range = rangeOf(song, args);
      const words = notesIn(song, range).filter((note) => !isBreath({ note }));
      return analyseFlow(song, range, words, lang());
    },
  });
