/*
 * Shifts the starts and velocities of chosen notes by small random amounts and writes them with
 * one `setNotes` command. The notes are grouped by clip, and each clip is walked in time order,
 * with the end of the previous note carried along as a lower limit for mono tracks. All randomness
 * comes from one seeded generator, so the order in which notes are visited is part of the result.
 */
import { barStartTick, type Command, type NoteRow } from '@lumivane/core/music';
import Type from 'typebox';
import { type Song, toolOf } from '../../engine/index.ts';
import { randomFrom } from '../../signal/index.ts';
import { flag, ids, optional } from '../schemas.ts';

type Edits = Extract<Command, { cmd: 'setNotes' }>['edits'];

/** From -1 to 1, mostly near 0, as hands err. */
const slip = (random: () => number) => random() + random() - 1;

/** Moves and weighs notes a little. They stay in their clips, and where one voice sings they don't run into each other. */
function humanized(
  song: Song,
  noteIds: readonly string[],
  { timing, velocity, seed }: { timing: number; velocity: number; seed: number },
): Edits {
  const random = randomFrom(seed);
  // Ids that the song doesn't know are dropped. Clips come in the order in which the ids first
  // name them, which also decides who draws random numbers first.
  const byClip = Map.groupBy(
    noteIds.flatMap((id) => song.tables.notes[id] ?? []),
    (note) => note.clipId,
  );
  const tickOf = (note: NoteRow) => barStartTick(song.bars, note.bar) + note.onsetTickInBar;
  const edits: Edits = [];
  for (const [clipId, notes] of byClip) {
    const { startBar, endBar, trackId } = song.tables.clips[clipId];
    const [start, end] = [barStartTick(song.bars, startBar), barStartTick(song.bars, endBar + 1)];
    const mono = song.tables.tracks[trackId].voicing === 'mono';
    // Membership goes by object, so `rowsOf` has to return the same row objects as the notes
    // table. A note that was named twice is edited once.
    const chosen = new Set(notes);
    let free = start;
    // All notes of the clip are visited, since one that wasn't chosen still blocks the voice until
    // it ends. Such notes draw no random numbers.
    for (const note of song.rowsOf('notes', clipId).sort((a, b) => tickOf(a) - tickOf(b))) {
      const tick = tickOf(note);
      if (!chosen.has(note)) {
        free = tick + note.durationTicks;
        continue;
      }
      const wanted = tick + Math.round(slip(random) * timing);
      // The end stays where it is, so nothing behind the note is touched.
      const latest = Math.min(tick + note.durationTicks, end) - 1;
      // The outer limit wins, so at least one tick of the note is left even if the one before
      // already overlaps it. A note at 960 lasting 480 that is wanted at 966 becomes 966 with 474
      // ticks. With a mono voice busy until 970 it becomes 970 with 470.
      const moved = Math.min(latest, Math.max(start, mono ? free : 0, wanted));
      const force = Math.round(note.velocity + slip(random) * velocity);
      edits.push({
        noteId: note.id,
        tick: moved,
        durationTicks: tick + note.durationTicks - moved,
        velocity: Math.min(127, Math.max(1, force)),
      });
      // The old end is still right after the move, because the duration was shortened or
      // lengthened to keep it.
      free = tick + note.durationTicks;
    }
  }
  return edits;
}

export const humanizeTool = toolOf({
  name: 'tessik_humanize',
  category: 'edit',
  description: {
    zh: '让选中的音符在时间和力度上有一点点不齐，像人弹的。timing 是最多偏多少 tick（四分音符 960），velocity 是力度最多差多少；同一个 seed 结果一样。',
    en: 'Makes notes a little uneven in time and force, as if played by hand. timing is the most that a note is moved, in ticks (960 a quarter note), velocity the most that its force changes; the same seed gives the same result.',
  },
  fields: {
    noteIds: ids,
    timing: optional(Type.Number({ minimum: 0, maximum: 480 })),
    velocity: optional(Type.Number({ minimum: 0, maximum: 64 })),
    seed: optional(Type.Integer()),
    dryRun: optional(flag),
  },
  run(song, { noteIds, timing = 20, velocity = 10, seed = 1, dryRun }, { actor, label }) {
    const edits = humanized(song, noteIds, { timing, velocity, seed });
    const done =
      edits.length > 0 && !dryRun ? song.transact([{ cmd: 'setNotes', edits }], { actor, label }) : undefined;
    // `changed` counts the planned edits, so a dry run reports it too. The version is read after
    // the transaction and is thus the new one.
    return { ok: true, changed: edits.length, version: song.version, issues: done?.commit?.issues ?? [] };
  },
});
