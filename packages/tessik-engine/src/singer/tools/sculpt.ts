/*
 * Draws gestures on the notes of a vocal track and changes its way of singing. The notes are
 * chosen from one score; gestures then collect their changes in lanes held in memory, and a change
 * of mode becomes a command on the notes themselves. Nothing reaches the song until all commands
 * go out in a single transaction, so a refusal on the way leaves the song untouched.
 */
import {
  type Command,
  DEFAULT_PPQ,
  MOST_SLOPE,
  type PitchGesture,
  PROJECT_ROW,
  type VocalMode,
} from '@lumivane/core/music';
import Type from 'typebox';
import { oneOf, refusal, type Song, toolOf } from '../../engine/index.ts';
import { ExpressionLane, gesture, PitchLane } from './gestures.ts';
import { expressionPoints, type ScoreNote, type VocalScore, vocalScore } from './score.ts';
import { chooseNotes, namesOf, noteSelection } from './select.ts';

/**
 * What a change of mode adds to the transaction, and to the tool's reply.
 */
type Edited = { commands: Parameters<Song['transact']>[0]; reply: object };

/** Words that are spoken have no pitch: it comes back from whoever kept it, or is given. */
function inMode(
  song: Song,
  noteIds: readonly string[],
  mode: VocalMode,
  midiPitch: number | undefined,
  kept: Readonly<Record<string, number>>,
): Edited {
  const notes = noteIds.flatMap((id) => song.tables.notes[id] ?? []);
  // The command below erases the pitches, so they are handed to the caller, by note id, to be
  // given back later. Notes that had none are left out.
  if (mode === 'rap') {
    const pitched = notes.flatMap(({ id, midiPitch: own }) => (own === undefined ? [] : [[id, own] as const]));
    return {
      commands: [{ cmd: 'setNoteProps', noteIds: [...noteIds], vocalMode: mode, midiPitch: null }],
      reply: { rap: { droppedPitch: Object.fromEntries(pitched) } },
    };
  }
  const edits = noteIds.map((noteId) => {
    // A note's own pitch comes first, then the one kept for it, then the common one. With kept {
    // long: 60 } and a common 62, a rapped `long` gets 60 and a rapped `short` 62.
    const pitch = song.tables.notes[noteId]?.midiPitch ?? kept[noteId] ?? midiPitch;
    return { noteId, vocalMode: mode === 'normal' ? null : mode, midiPitch: pitch };
  });
  // One note without a pitch refuses the whole request.
  const lost = edits.find((edit) => edit.midiPitch === undefined);
  if (lost)
    throw refusal(
      'rap.need_pitch',
      '说唱的音没有音高：先给一个 pitch.midiPitch',
      'Rapped notes have no pitch: give one as pitch.midiPitch',
    );
  return { commands: [{ cmd: 'setNotes', edits }], reply: {} };
}

/**
 * These are both the names of the lanes and the fields of a tail that lower them.
 */
const LEVELS = ['loudness', 'voicing', 'tension'] as const;

/** The lanes of a voice that gestures change, each read when it is needed. */
class Gestures {
  private readonly pitch: PitchLane;
  /**
   * One lane for each name, shared by all notes of the request, so that what one note adds is
   * still there when the next is drawn and when the commands are collected.
   */
  private readonly levels = new Map<string, ExpressionLane>();
  private readonly song: Song;
  private readonly trackId: string;
  private readonly score: VocalScore;

  constructor(song: Song, trackId: string, score: VocalScore) {
    this.song = song;
    this.trackId = trackId;
    this.score = score;
    this.pitch = new PitchLane(trackId, expressionPoints(song, trackId, 'pitch'), score);
  }

  /**
   * Read this after the last gesture: it gathers what the lanes hold at that moment.
   */
  get commands(): Command[] {
    return [this.pitch, ...this.levels.values()].flatMap(({ commands }) => commands);
  }

  /** Whether anything of the note has changed. */
  draw(note: ScoreNote, one: PitchGesture): boolean {
    // A tail alone reaches beyond pitch; other gestures go straight to the pitch lane.
    if (one.op !== 'tail') return this.pitch.draw(note, one);
    if (note.end - note.start < 3) return false;
    // Counted back from the note's end in seconds, so the tempo decides the ticks: at 960 ticks a
    // second, 300 ms before tick 1440 is 1152. A tail longer than the note begins before it.
    const from = this.score.tickAt(note.to - one.lengthMs / 1000);
    // A level that is absent or 0 is not touched, and its lane is not even read.
    const sinking = LEVELS.filter((param) => one[param]);
    for (const param of sinking) this.level(param).sink(note, from, one[param]!);
    const bends = Boolean(one.fallCents || one.vibrato?.depthCents);
    // The pitch has to be drawn before the levels are asked about; the other way round, `||` would
    // skip the drawing whenever a level sinks.
    return (bends && this.pitch.draw(note, one)) || sinking.length > 0;
  }

  /** Lets the pitch of a spoken word rise or fall evenly. */
  slant({ note, start, end }: ScoreNote, semitonesPerBeat: number): boolean {
    // Two points need two different ticks, so a note shorter than that is left alone.
    if (note.vocalMode !== 'rap' || end - start < 2) return false;
    const { ppq } = this.song.tables.project[PROJECT_ROW].metadata;
    // The last point stays inside the note, since the next one may begin at `end`.
    const last = end - 1;
    // In cents. With 8 semitones a beat, 960 ticks a beat and a note of 240 ticks: 100 × 8 × 239 /
    // 960, rounded to 199. A slope that rounds to 0 clears the note's points instead.
    const value = Math.round((100 * semitonesPerBeat * (last - start)) / (ppq || DEFAULT_PPQ));
    if (value === 0) this.pitch.clear({ start, end });
    else
      this.pitch.lay([
        { tick: start, value: 0, interp: 'linear' },
        { tick: last, value, interp: 'linear' },
      ]);
    return true;
  }

  private level(param: string): ExpressionLane {
    const lane =
      this.levels.get(param) ??
      new ExpressionLane(this.trackId, param, expressionPoints(this.song, this.trackId, param));
    this.levels.set(param, lane);
    return lane;
  }
}

export const sculptVocalTool = toolOf({
  name: 'tessik_sculpt_vocal',
  category: 'edit',
  description: {
    zh: '改一条人声轨怎么唱。mode 换唱法：rap 会去掉音高，回复里的 rap.droppedPitch 换回别的唱法时一起给。ops 在选中的音上画颤音、滑入（scoop）和滑出（fall）：给 noteIds，或者用 select 按小节、段落、乐句首尾来选；layered 为 false 时换掉原来画的。tail 让句尾收住：最后 lengthMs 里音高下坠、变轻、发声变虚、张力降低，或者加颤音。rapSlope 是说唱的字每拍升降几个半音，0 去掉。',
    en: 'Changes how a vocal track is sung. mode sets the way of singing: rap drops the pitch; give its reply’s rap.droppedPitch along when you change back. ops draws vibrato, scoops and falls on notes: by noteIds, or by select with bars, sections and the heads or tails of phrases. layered false takes the place of what was drawn. tail lets a phrase die away: over its last lengthMs the pitch falls, or loudness, voicing and tension go down, or it trembles. rapSlope is by how many semitones a beat rapped words rise or fall; 0 takes that away.',
  },
  fields: {
    trackId: Type.String(),
    noteIds: Type.Optional(Type.Array(Type.String())),
    select: Type.Optional(noteSelection),
    ops: Type.Optional(Type.Array(gesture, { maxItems: 20 })),
    rapSlope: Type.Optional(Type.Number({ minimum: -MOST_SLOPE, maximum: MOST_SLOPE })),
    mode: Type.Optional(oneOf('normal', 'rap', 'growl', 'whisper')),
    pitch: Type.Optional(Type.Object({ midiPitch: Type.Integer({ minimum: 0, maximum: 127 }) })),
    droppedPitch: Type.Optional(Type.Record(Type.String(), Type.Integer({ minimum: 0, maximum: 127 }))),
  },
  run(song, { trackId, noteIds, select, ops = [], rapSlope, mode, pitch, droppedPitch = {} }, { actor, label }) {
    const score = vocalScore(song, trackId);
    const chosen = chooseNotes(song, score, noteIds, select);
    const gestures = new Gestures(song, trackId, score);
    // The filter does the drawing as well: each chosen note is visited once, and kept if something
    // was drawn on it.
    const bent = chosen.filter((note) => {
      const isSlanted = rapSlope !== undefined && gestures.slant(note, rapSlope);
      // `filter` and not `some`, which would stop at the first gesture that succeeds and leave the
      // others undrawn.
      return ops.filter((one) => gestures.draw(note, one)).length > 0 || isSlanted;
    });
    // Ids that were given are used as they are; otherwise the mode goes to the chosen notes.
    const ids = noteIds ?? chosen.map(({ note }) => note.id);
    const sung = mode && ids.length > 0 ? inMode(song, ids, mode, pitch?.midiPitch, droppedPitch) : undefined;
    const commands = [...gestures.commands, ...(sung?.commands ?? [])];
    if (commands.length > 0) song.transact(commands, { actor, label });
    // A mode counts for all chosen notes, also for those on which no gesture was drawn.
    const changed = mode ? chosen : bent;
    return { ok: true, notes: changed.length, selected: namesOf(changed), unsupported: [], issues: [], ...sung?.reply };
  },
});
