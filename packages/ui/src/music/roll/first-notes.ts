import type { InstrumentSetting } from '@lumivane/core/music';

/** Where a track without notes begins: the pitches that its roll shows, and a note's length in quarters. */
export function firstNotes(instrument: InstrumentSetting | undefined): { range: [number, number]; quarters: number } {
  const { program = 0, bank = 0 } = instrument ?? {};
  // Bass drum, snare and hi-hat.
  if (bank === 128) return { range: [35, 46], quarters: 1 / 4 };
  const isBass = program >= 32 && program < 40;
  return { range: isBass ? [31, 43] : [55, 67], quarters: 1 };
}
