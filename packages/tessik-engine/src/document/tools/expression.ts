/*
 * Plans pitch bend curves and softer velocities for one instrument track and writes them in a
 * single transaction. A `Shaping` is made for each run. The operations go through it in the order
 * given, each picking notes and adding to the shared spans and velocities, and nothing reaches the
 * song until `commands` turns both into edits at the end. That is why a dry run can do the same
 * planning and just skip the transaction. Lengths and rates are reckoned in seconds, curve points
 * in ticks.
 */
import {
  type AutomationTarget,
  barStartTick,
  type Command,
  DEFAULT_PPQ,
  type NewPoint,
  type NoteRow,
  PROJECT_ROW,
  REFUSALS,
  secondsAt,
  tempoSegments,
  tickAtSeconds,
} from '@lumivane/core/music';
import Type, { type Static } from 'typebox';
import { refusal, type Song, toolOf, unused } from '../../engine/index.ts';
import { bar, flag, id, list, oneOf, optional, pair, record } from '../schemas.ts';

const number = (minimum: number, maximum: number) => optional(Type.Number({ minimum, maximum }));

/**
 * The conditions add up: a note must meet all that are given. `tailNotes` is applied last, to what
 * the others have left.
 */
const select = record({
  sectionIds: optional(list(id)),
  bars: optional(record({ startBar: bar, endBar: bar })),
  phrase: optional(unused),
  tailNotes: optional(Type.Integer({ minimum: 1 })),
  minMs: number(0, 60_000),
  maxMs: number(0, 60_000),
});
/**
 * The literal in `op` tells the members apart, so `run` can branch on it and pass each method the
 * parameters of its own kind. Defaults for what is left out stand in the methods, not here.
 */
const operation = Type.Union([
  record({
    op: Type.Literal('vibrato'),
    noteIds: optional(list(id)),
    select: optional(select),
    depthCents: number(1, 1200),
    rateHz: number(0.5, 12),
    delayMs: number(0, 10_000),
    fadeMs: number(0, 10_000),
  }),
  record({
    op: Type.Literal('portamento'),
    pairs: optional(list(pair(id))),
    select: optional(select),
    timeMs: number(5, 2000),
  }),
  record({ op: Type.Literal('legatoSoften'), select: optional(select), amount: number(0, 1), gapMs: number(0, 500) }),
  record({ op: Type.Literal('clear'), target: optional(oneOf('pitchBend', 'all')) }),
]);

type Operation = Static<typeof operation>;
type Select = Static<typeof select>;

/** How far the built-in instruments bend at most. */
const BEND_CENTS = 200;
/**
 * The steps that one full bend range takes in each direction. With a range of 200 cents, 25 cents
 * are 25 / 200 * 8192 = 1024 steps.
 */
const BEND_STEPS = 8192;

/**
 * `start` and `end` are ticks, `from` and `to` the same two moments in seconds. Both are kept
 * because delays and rates come in milliseconds and hertz, while lanes are written in ticks.
 */
interface Timed {
  note: NoteRow;
  /** In ticks and in seconds. */
  start: number;
  end: number;
  from: number;
  to: number;
}

/** What one run of the tool works on: a track's notes in time, and the curve that is to be written. */
class Shaping {
  /**
   * Sorted by start over all clips of the track. `legatoSoften`, `tailNotes` and the default pairs
   * of portamento rely on this order.
   */
  readonly notes: Timed[];
  readonly spans: { start: number; end: number; points: NewPoint[] }[] = [];
  /**
   * Keyed by note, and always reckoned from the velocity in the song, so softening a note twice in
   * one run replaces the first value and doesn't add up.
   */
  readonly velocities = new Map<string, number>();
  readonly tickAt: (seconds: number) => number;
  private readonly bend: number;

  constructor(song: Song, trackId: string, [startBar, endBar]: [number, number], bendRangeCents: number) {
    this.bend = bendRangeCents;
    const { timelineMap, metadata } = song.tables.project[PROJECT_ROW];
    // A resolution of 0 falls back to the default as well, since `||` is used.
    const ppq = metadata.ppq || DEFAULT_PPQ;
    const tempo = tempoSegments(timelineMap, song.bars);
    this.tickAt = (seconds) => Math.round(tickAtSeconds(tempo, seconds, ppq));
    // Notes without a pitch are left out, as there is nothing to bend. The range is checked
    // against the bar of the note, not of its clip, so a clip may be taken in part.
    this.notes = song
      .rowsOf('clips', trackId)
      .flatMap((clip) => song.rowsOf('notes', clip.id))
      .filter((note) => note.midiPitch !== undefined && note.bar >= startBar && note.bar <= endBar)
      .map((note) => {
        const start = barStartTick(song.bars, note.bar) + note.onsetTickInBar;
        const end = start + note.durationTicks;
        return { note, start, end, from: secondsAt(tempo, start, ppq), to: secondsAt(tempo, end, ppq) };
      })
      .sort((a, b) => a.start - b.start);
  }

  point(tick: number, cents: number): NewPoint {
    // A bend by the full range upwards would be 8192, one more than the highest value, and becomes
    // 8191. Downwards -8192 is reached exactly.
    const value = Math.round((cents / this.bend) * BEND_STEPS);
    return { tick, value: Math.min(BEND_STEPS - 1, Math.max(-BEND_STEPS, value)), interp: 'linear' };
  }

  /**
   * Note ids win over `select`, and without either all notes are taken. The result keeps the order
   * of `notes`, whatever the order of the ids, and ids that aren't among them are passed over.
   */
  chosen(song: Song, { noteIds, select: wanted }: { noteIds?: string[]; select?: Select }): Timed[] {
    if (noteIds) return this.notes.filter(({ note }) => noteIds.includes(note.id));
    if (!wanted) return this.notes;
    const { sectionIds, bars, minMs = 0, maxMs = Number.POSITIVE_INFINITY, tailNotes } = wanted;
    // Unknown sections add no range. If none of the given ones exists, no note is chosen, which
    // differs from leaving `sectionIds` out.
    const ranges = (sectionIds ?? []).flatMap((one) => song.tables.sections[one] ?? []);
    const inside = ({ note, from, to }: Timed) =>
      (!bars || (note.bar >= bars.startBar && note.bar <= bars.endBar)) &&
      (!sectionIds || ranges.some((range) => note.bar >= range.startBar && note.bar <= range.endBar)) &&
      (to - from) * 1000 >= minMs &&
      (to - from) * 1000 <= maxMs;
    const found = this.notes.filter(inside);
    // Takes the last ones in time. The schema asks for at least 1, which matters because
    // `slice(-0)` would return them all.
    return tailNotes === undefined ? found : found.slice(-tailNotes);
  }

  /**
   * Each note gets a curve of its own: flat at its start, a sine that fades in after the delay,
   * and back to 0 before the end. With the defaults a note needs 0.2 s of delay and 1 / 5.5 = 0.18
   * s for one swing. At 120 bpm a quarter of 0.5 s gets vibrato, while an eighth of 0.25 s is
   * skipped as short.
   */
  vibrato(
    notes: Timed[],
    { depthCents = 25, rateHz = 5.5, delayMs = 200, fadeMs = 200 }: Extract<Operation, { op: 'vibrato' }>,
  ) {
    const skipped: Skipped[] = [];
    // The filter also does the work: it stores the span of each note it keeps and notes a reason
    // for each that it drops.
    const done = notes.filter((one) => {
      const begin = one.from + delayMs / 1000;
      // Less than one swing is no vibrato.
      if (one.to - begin < 1 / rateHz) {
        skipped.push({ noteId: one.note.id, reason: 'short' });
        return false;
      }
      const points = [this.point(one.start, 0)];
      // Eight points a swing. Every second one falls on a peak or a zero, so the straight lines
      // between points still reach the full depth.
      const step = 1 / rateHz / 8;
      for (let at = begin; at < one.to; at += step) {
        // Grows from 0 to 1 over the fade: 50 ms into a fade of 200 ms, a depth of 25 cents counts
        // for 6.25. A fade of 0 is taken apart to avoid dividing by it.
        const fade = fadeMs > 0 ? Math.min(1, (at - begin) / (fadeMs / 1000)) : 1;
        points.push(this.point(this.tickAt(at), depthCents * fade * Math.sin(2 * Math.PI * rateHz * (at - begin))));
      }
      // One tick before the end, so the bend is back at 0 when a next note starts right there.
      points.push(this.point(one.end - 1, 0));
      this.spans.push({ start: one.start, end: one.end, points });
      return true;
    });
    return { notes: done.map(({ note }) => note.id), skipped };
  }

  /**
   * Bends the second note of each pair so that it begins at the pitch of the first and glides to
   * its own. The first note isn't touched.
   */
  portamento(pairs: [Timed, Timed][], { timeMs = 80 }: Extract<Operation, { op: 'portamento' }>) {
    const skipped: Skipped[] = [];
    const done = pairs.filter(([first, second]) => {
      // From pitch 60 to 62 this is -200: the second note starts 200 cents low and rises to 0.
      const cents = ((first.note.midiPitch ?? 0) - (second.note.midiPitch ?? 0)) * 100;
      // Equal pitches leave nothing to glide. A wider step than the bend range would be cut off by
      // `point` and start at a wrong pitch, so with a range of 200 cents a step of three semitones
      // is skipped.
      if (cents === 0 || Math.abs(cents) > this.bend) {
        skipped.push({ noteId: second.note.id, reason: cents === 0 ? 'same_pitch' : 'beyond_bend_range' });
        return false;
      }
      // The glide ends inside the second note however long `timeMs` is, but at least one tick
      // after its start, so that the two points don't fall on the same tick.
      const end = Math.max(second.start + 1, Math.min(second.end - 1, this.tickAt(second.from + timeMs / 1000)));
      const points = [this.point(second.start, cents), this.point(end, 0)];
      this.spans.push({ start: second.start, end: end + 1, points });
      return true;
    });
    return { pairs: done.map((pair) => pair.map(({ note }) => note.id)), skipped };
  }

  legatoSoften(notes: Timed[], { amount = 0.2, gapMs = 30 }: Extract<Operation, { op: 'legatoSoften' }>) {
    const tied = notes.filter((one) => {
      // The neighbour is sought among all notes of the run, not just the chosen ones. The first
      // note has none and is never softened. Overlapping notes have a negative gap and count as
      // tied, so of notes that start together the later ones in the list do too.
      const before = this.notes[this.notes.indexOf(one) - 1];
      return before && (one.from - before.to) * 1000 <= gapMs;
    });
    // An amount of 0.2 takes a velocity of 100 to 80. The floor of 1 keeps an amount of 1 from
    // giving 0.
    for (const { note } of tied) this.velocities.set(note.id, Math.max(1, Math.round(note.velocity * (1 - amount))));
    return { notes: tied.map(({ note }) => note.id), skipped: [] };
  }

  commands(target: AutomationTarget): Command[] {
    const edits = [...this.velocities].map(([noteId, velocity]) => ({ noteId, velocity }));
    const curves = this.spans.map(({ start, end, points }): Command => {
      // Rounding can put two points on one tick. The later one wins, so the closing 0 of a vibrato
      // replaces a swing point on the same tick.
      const byTick = new Map(points.map((point) => [point.tick, point]));
      return { cmd: 'replaceLaneRange', target, startTick: start, endTick: end, points: [...byTick.values()] };
    });
    // Curves keep the order in which the operations added them. `setNotes` is left out when no
    // velocity changes, so an empty result means there is nothing to write.
    return [...curves, ...(edits.length > 0 ? [{ cmd: 'setNotes', edits } as const] : [])];
  }
}

interface Skipped {
  noteId: string;
  reason: string;
}

export const shapeTool = toolOf({
  name: 'tessik_shape_expression',
  category: 'edit',
  description: {
    zh: '给乐器轨加表情：vibrato 揉弦、portamento 滑音、legatoSoften 连奏时后一个音弱一点，clear 清掉弯音。写进这条轨的弯音自动化；dryRun 只说会动哪些音。',
    en: 'Shapes how an instrument track is played: vibrato, portamento, legatoSoften (softer attacks within a phrase), clear (removes pitch bends). Writes pitch bend automation of the track; dryRun only tells which notes it would touch.',
  },
  fields: {
    trackId: id,
    startBar: optional(bar),
    endBar: optional(bar),
    ops: list(operation, { minItems: 1 }),
    bendRangeCents: number(1, 4800),
    dryRun: optional(flag),
  },
  run(song, { trackId, startBar, endBar, ops, bendRangeCents = BEND_CENTS, dryRun = false }, { actor, label }) {
    const track = song.tables.tracks[trackId];
    if (!track) throw refusal(REFUSALS.notFound, `轨道不存在：${trackId}`, `There is no such track: ${trackId}`);
    if (track.kind !== 'instrument')
      throw refusal(REFUSALS.badRequest, '只有乐器轨能加表情', 'Only instrument tracks take expression');
    // Without bounds the run covers the whole track. Infinity works here because bars are only
    // compared with it.
    const bars: [number, number] = [startBar ?? 1, endBar ?? Number.POSITIVE_INFINITY];
    const shaping = new Shaping(song, trackId, bars, bendRangeCents);
    const target: AutomationTarget = { kind: 'controller', trackId, controller: 'pitch_bend' };
    // Later operations don't see the results of earlier ones: each picks from the notes as they
    // were in the song when the run began.
    const planned = ops.map((one) => {
      if (one.op === 'vibrato') return { op: one.op, ...shaping.vibrato(shaping.chosen(song, one), one) };
      if (one.op === 'legatoSoften') return { op: one.op, ...shaping.legatoSoften(shaping.chosen(song, one), one) };
      if (one.op === 'portamento') {
        const byId = new Map(shaping.notes.map((timed) => [timed.note.id, timed]));
        const chosen = shaping.chosen(song, one);
        // Without pairs each chosen note is joined to the one before it. The slice starts at the
        // second note, so index 0 there belongs with `chosen[0]`: A, B, C give A-B and B-C.
        const pairs = one.pairs
          ? one.pairs.map(([first, second]) => [byId.get(first), byId.get(second)])
          : chosen.slice(1).map((second, before) => [chosen[before], second]);
        // Ids that aren't among the notes of this run, for example because they lie outside the
        // bars, have become undefined, and their pairs are dropped.
        const whole = pairs.filter((pair): pair is [Timed, Timed] => pair.every((timed) => timed !== undefined));
        return { op: one.op, ...shaping.portamento(whole, one) };
      }
      // Clearing is a span without points. It ends where the bar after `endBar` starts, or at a
      // fixed high tick when no end is given. As spans keep their order, a clear listed before a
      // vibrato also comes before it in the commands.
      const last = endBar === undefined ? 1e9 : barStartTick(song.bars, endBar + 1);
      shaping.spans.push({ start: barStartTick(song.bars, bars[0]), end: last, points: [] });
      return { op: one.op, notes: shaping.notes.map(({ note }) => note.id), skipped: [] };
    });
    const commands = shaping.commands(target);
    // Counted after points on the same tick have been merged. A clear on its own counts 0, so
    // `written` stays empty although its command is sent.
    const points = commands.reduce((sum, command) => sum + ('points' in command ? command.points.length : 0), 0);
    const done = !dryRun && commands.length > 0 ? song.transact(commands, { actor, label }) : undefined;
    return {
      ok: true,
      dryRun,
      planned,
      written: points > 0 && !dryRun ? [{ target, points }] : [],
      bendRangeCents,
      issues: done?.commit?.issues ?? [],
    };
  },
});
