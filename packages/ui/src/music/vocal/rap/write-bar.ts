/*
 * Turns the planned syllables of one bar into note commands. Planned syllables and existing rap
 * notes are paired by position: pairs become edits, leftover notes are deleted, and leftover
 * syllables are added. Ids thus survive a rewrite, provided that `notes` comes in playing order.
 */
import type { Command, Flow, Lyric, NoteRow } from '@lumivane/core/music';
import type { BarSpec } from './flow-text.ts';

/** Where a bar lies, and which notes it has. */
export interface WrittenBar {
  trackId: string;
  bar: number;
  startTick: number;
  ticksPerSlot: number;
  notes: readonly NoteRow[];
}

/** The commands that make a bar's rap what a plan says. Its syllables stay the same notes, in their order. */
export function writeBarCommands(spec: BarSpec | null, written: WrittenBar): Command[] {
  const { trackId, bar, startTick, ticksPerSlot, notes } = written;
  const slots = spec?.slots ?? [];
  // Notes sung in another way are neither paired nor deleted.
  const former = notes.filter(({ vocalMode }) => vocalMode === 'rap');
  // Slot 2 with nudge 30 at 240 ticks gives 510; `sub` 1 adds half a slot, 120. A nudge to before
  // the bar stops at 0.
  const starts = slots.map(({ slot, nudge = 0, sub = 0 }) =>
    Math.max(0, Math.round((slot + sub / 2) * ticksPerSlot + nudge)),
  );
  const wanted = slots.map(({ slot, stress = 0, nudge = 0, sub = 0, len = 1, text }, place) => {
    const onset = starts[place];
    // A syllable may last until the next one starts; the last has no such limit.
    const room = (starts[place + 1] ?? Number.POSITIVE_INFINITY) - onset;
    // Syllables of a roll share a slot, and the breath belongs after the last of them.
    const isLast = slots[place + 1]?.slot !== slot;
    const breathAfter = isLast && spec?.breaths?.includes(slot);
    const known = former[place]?.lyric;
    // The language is kept while the word is unchanged, as a new word may be in another one.
    const lang = known?.text === text ? known?.lang : undefined;
    // `slot` is stored if the onset really falls inside it: slot 2 nudged by -30 starts at 450,
    // within slot 1, so it is left out.
    const flow: Flow = { stress, nudge, sub, ...(Math.floor(onset / ticksPerSlot) === slot && { slot }) };
    const lyric: Lyric | null =
      text === undefined ? null : { text, ...(lang && { lang }), ...(breathAfter && { breathAfter }) };
    return { onset, durationTicks: Math.max(1, Math.min(Math.round(len * ticksPerSlot), room)), flow, lyric };
  });
  const surplus = former.slice(wanted.length).map(({ id }) => id);
  const edits = former.slice(0, wanted.length).map(({ id: noteId }, place) => {
    // Edits need absolute ticks, whereas added notes below keep the onset relative to the bar.
    const { onset, ...props } = wanted[place];
    return { noteId, tick: startTick + onset, ...props };
  });
  const added = wanted.slice(former.length).map(({ onset: onsetTickInBar, lyric, ...props }) => ({
    onsetTickInBar,
    vocalMode: 'rap' as const,
    ...props,
    ...(lyric && { lyric }),
  }));
  const commands: Command[] = [];
  if (surplus.length > 0) commands.push({ cmd: 'deleteNotes', noteIds: surplus });
  if (edits.length > 0) commands.push({ cmd: 'setNotes', edits });
  if (added.length > 0)
    commands.push({ cmd: 'addNotes', trackId, startBar: bar, endBar: bar, bars: [{ barNumber: bar, notes: added }] });
  return commands;
}
