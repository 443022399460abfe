/*
 * Writes step input, where a step holds earlier notes, adds a chord or rests. `writeStep` checks
 * the step, gathers its commands and sends them behind those of `room` in one transaction, because
 * the clips must exist before notes reach into them. No position is kept between calls; the caller
 * passes the returned `nextTick` as the next `atTick`.
 */
import { barAt, barStartTick, type Command, type MidiStep, REFUSALS } from '@lumivane/core/music';
import { refusal, type Song } from '../engine/index.ts';

/** Makes room for notes up to a tick: the clip before it grows, else a new one begins. */
function room(song: Song, trackId: string, from: number, to: number): Command[] {
  const first = barAt(song.bars, from).bar;
  // `to` is exclusive: a note that ends on a bar line needs no clip in the next bar.
  const last = barAt(song.bars, to - 1).bar;
  const clips = song.rowsOf('clips', trackId).sort((a, b) => a.startBar - b.startBar);
  const here = clips.find((clip) => clip.startBar <= first && first <= clip.endBar);
  if (here && here.endBar >= last) return [];
  // A clip that ends just before but has a `motifRef` is not joined; the step gets a clip of its
  // own.
  const before = here ?? clips.find((clip) => clip.endBar === first - 1 && !clip.motifRef);
  // With a clip over bars 1 to 2 and a step from bar 2 into bar 3, the added clip covers bar 3 and
  // is then merged.
  const startBar = here ? here.endBar + 1 : first;
  // The id is set here because `mergeClips` has to name the clip within the same batch.
  const clipId = `step-${trackId}-${startBar}`;
  const added: Command = { cmd: 'writeBarClip', trackId, startBar, endBar: last, bars: [], clipId };
  return before ? [added, { cmd: 'mergeClips', clipIds: [before.id, clipId] }] : [added];
}

/** A note that crosses bar lines, as the bars hold it. */
function barsOf(song: Song, { atTick, stepTicks, velocity = 100, pitches = [] }: MidiStep) {
  const first = barAt(song.bars, atTick).bar;
  const last = barAt(song.bars, atTick + stepTicks - 1).bar;
  return Array.from({ length: last - first + 1 }, (_, at) => {
    const barNumber = first + at;
    // With bars of 3840 ticks, 4800 ticks from 5760 become 1920 ticks at onset 1920 of bar 2 and
    // 2880 at the start of bar 3.
    const start = Math.max(atTick, barStartTick(song.bars, barNumber));
    const end = Math.min(atTick + stepTicks, barStartTick(song.bars, barNumber + 1));
    const onsetTickInBar = start - barStartTick(song.bars, barNumber);
    const piece = { onsetTickInBar, durationTicks: end - start, velocity };
    // The label is made from the pitch, so the pieces of one pitch share it across bars while the
    // notes of a chord stay apart.
    return { barNumber, notes: pitches.map((midiPitch) => ({ ...piece, midiPitch, tie: `t${midiPitch}` })) };
  });
}

/** Writes one step of a track and tells where the next one begins. */
export function writeStep(song: Song, step: MidiStep, { actor, label }: { actor?: string; label: string }) {
  const { trackId, atTick, stepTicks, pitches = [], tie } = step;
  const isPlace = Number.isInteger(atTick) && atTick >= 0 && Number.isInteger(stepTicks) && stepTicks > 0;
  if (!isPlace || !song.tables.tracks[trackId])
    throw refusal(REFUSALS.badRequest, '这一步没有位置', 'This step has no place');
  const nextTick = atTick + stepTicks;
  const commands: Command[] = [];
  if (tie) {
    const notes = song.rowsOf('clips', trackId).flatMap((clip) => song.rowsOf('notes', clip.id));
    const endOf = ({ bar, onsetTickInBar, durationTicks }: (typeof notes)[number]) =>
      barStartTick(song.bars, bar) + onsetTickInBar + durationTicks;
    // Ends must match to the tick. If none does, nothing is written, yet the step still moves on.
    const noteIds = notes.filter((note) => endOf(note) === atTick).map(({ id }) => id);
    if (noteIds.length > 0) commands.push({ cmd: 'resizeNotes', noteIds, edge: 'end', deltaTicks: stepTicks });
  } else if (pitches.length > 0) {
    const bars = barsOf(song, step);
    const range = { startBar: bars[0].barNumber, endBar: bars[bars.length - 1].barNumber };
    commands.push({ cmd: 'addNotes', trackId, ...range, bars });
  }
  if (commands.length > 0) song.transact([...room(song, trackId, atTick, nextTick), ...commands], { actor, label });
  return { nextTick };
}
