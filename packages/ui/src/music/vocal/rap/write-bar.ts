import type { BarNote, Command, NoteRow } from '@lumivane/core/music';
import type { BarSpec } from './flow-text.ts';

/** The commands that make a bar's rap notes what a plan says. Syllables keep the pitch and length of those before them. */
export function writeBarCommands(
  trackId: string,
  bar: number,
  spec: BarSpec | null,
  former: readonly NoteRow[],
  ticksPerSlot: number,
): Command[] {
  const rapped = former.filter(({ vocalMode }) => vocalMode === 'rap');
  const starts = (spec?.slots ?? []).map(({ slot, nudge = 0, sub = 0 }) =>
    Math.max(0, Math.round((slot + sub / 2) * ticksPerSlot + nudge)),
  );
  const notes = (spec?.slots ?? []).map(({ slot, stress = 0, nudge = 0, sub = 0, len, text }, place): BarNote => {
    const onsetTickInBar = starts[place];
    const next = starts[place + 1] ?? Number.POSITIVE_INFINITY;
    const isLast = spec?.slots[place + 1]?.slot !== slot;
    const breathAfter = isLast && spec?.breaths?.includes(slot);
    const { midiPitch, velocity, lyric } = rapped[place] ?? {};
    const kept = lyric?.text === text ? lyric?.lang : undefined;
    return {
      onsetTickInBar,
      durationTicks: Math.max(1, Math.min(Math.round((len ?? 1) * ticksPerSlot), next - onsetTickInBar)),
      vocalMode: 'rap',
      flow: { stress, nudge, sub, ...(Math.floor(onsetTickInBar / ticksPerSlot) === slot && { slot }) },
      ...(midiPitch !== undefined && { midiPitch }),
      ...(velocity !== undefined && { velocity }),
      ...(text !== undefined && { lyric: { text, ...(kept && { lang: kept }), ...(breathAfter && { breathAfter }) } }),
    };
  });
  const noteIds = rapped.map(({ id }) => id);
  return [
    ...(noteIds.length > 0 ? [{ cmd: 'deleteNotes' as const, noteIds }] : []),
    ...(notes.length > 0
      ? [{ cmd: 'addNotes' as const, trackId, startBar: bar, endBar: bar, bars: [{ barNumber: bar, notes }] }]
      : []),
  ];
}
