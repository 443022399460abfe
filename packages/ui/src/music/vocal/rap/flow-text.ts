/*
 * Translates between the notes of a bar, a line of slot letters and the plan for writing the bar.
 * Notes are read into cells, cells are printed as text and parsed back, and cells with words
 * become a BarSpec; slots count from 0 throughout. Letters carry only stress, rolls and breaths,
 * so nudge and length live in the cells and do not survive a trip through text. moveRapNote stands
 * apart and makes commands for a single note.
 */
import type { Command, Flow, NoteRow } from '@lumivane/core/music';
import { clamp } from '../../state/index.ts';

const LETTERS = ['.', 'x', 'm', 'X', 'r', 'R'] as const;
type Letter = (typeof LETTERS)[number];

/** What a slot of a bar holds: nothing, a syllable by its stress, or a roll of two. */
export interface FlowCell {
  k: Letter;
  /** A breath follows. */
  breath?: boolean;
  nudge?: number;
  /** In slots. */
  len?: number;
  /** Of a roll's second syllable. */
  nudge2?: number;
  len2?: number;
}

/**
 * Makes a fresh object for each slot. flowCellsOfNotes writes into them, so a shared one would
 * change the whole bar.
 */
const emptyCells = (slots: number): FlowCell[] => Array.from({ length: slots }, () => ({ k: '.' }));

export interface ParsedFlow {
  cells: FlowCell[];
  /** The place of the first character that means nothing. */
  bad?: number;
  /** Cells for which the bar has no room. */
  extra: number;
}

/**
 * Places count whole characters, blanks and commas included. 'x,zX' in 4 slots gives x with a
 * breath, an empty cell, X and an empty filler; bad is 2 and extra is 0.
 */
export function parseFlowText(text: string, slotsPerBar: number): ParsedFlow {
  const cells: FlowCell[] = [];
  let bad: number | undefined;
  for (const [place, character] of [...text].entries()) {
    if (/\s/.test(character)) continue;
    const last = cells.at(-1);
    if (character === ',') {
      // A comma takes no slot but marks the cell before it. At the start or after an empty slot it
      // has no effect.
      if (last && last.k !== '.') last.breath = true;
      continue;
    }
    const known = LETTERS.find((letter) => letter === character);
    // An unknown character still takes a slot, so the letters after it keep their places.
    if (!known) bad ??= place;
    cells.push({ k: known ?? '.' });
  }
  const extra = Math.max(0, cells.length - slotsPerBar);
  const bar = emptyCells(slotsPerBar).map((empty, slot) => cells[slot] ?? empty);
  return { cells: bar, ...(bad !== undefined && { bad }), extra };
}

export const flowTextOf = (cells: readonly FlowCell[]): string =>
  cells.map(({ k, breath }) => `${k}${breath ? ',' : ''}`).join('');

type FlowNote = Pick<NoteRow, 'vocalMode' | 'onsetTickInBar' | 'durationTicks' | 'flow' | 'lyric'>;

const byStress = (stress = 0): Letter => (stress === 2 ? 'X' : stress === 1 ? 'm' : 'x');

/** The pattern of the rap notes of one bar, and their words. */
export function flowCellsOfNotes(
  notes: readonly FlowNote[],
  slotsPerBar: number,
  ticksPerSlot: number,
): { cells: FlowCell[]; text: string } {
  const cells = emptyCells(slotsPerBar);
  const words: string[] = [];
  const rapped = notes.filter(({ vocalMode }) => vocalMode === 'rap');
  for (const { onsetTickInBar, durationTicks, flow, lyric } of rapped.sort(
    (a, b) => a.onsetTickInBar - b.onsetTickInBar,
  )) {
    const { stress, nudge = 0, sub = 0 } = flow ?? {};
    // Undoes what moved the note off its slot. With 120 ticks a slot and no nudge, a roll's second
    // syllable at 300 gives (300 - 60) / 120 = 2, the slot of its first.
    const slot = Math.round((onsetTickInBar - nudge - (sub * ticksPerSlot) / 2) / ticksPerSlot);
    const cell = cells[clamp(slot, 0, slotsPerBar - 1)];
    const len = Math.round((durationTicks / ticksPerSlot) * 100) / 100;
    // The first note claims the empty cell, and a later one with sub 1 makes it a roll. This needs
    // the sorting by onset, which puts a roll's first syllable before its second.
    if (cell.k === '.') Object.assign(cell, { k: byStress(stress), len, ...(nudge !== 0 && { nudge }) });
    else if (sub === 1)
      Object.assign(cell, {
        k: cell.k === 'X' || cell.k === 'R' ? 'R' : 'r',
        len2: len,
        ...(nudge !== 0 && { nudge2: nudge }),
      });
    if (lyric?.breathAfter) cell.breath = true;
    if (lyric?.text) words.push(lyric.text);
  }
  return { cells, text: words.join(' ') };
}

export interface SlotPlan {
  slot: number;
  stress?: number;
  sub?: 1;
  nudge?: number;
  len?: number;
  text?: string;
}

/** What one bar is to hold. */
export interface BarSpec {
  barNumber: number;
  slots: SlotPlan[];
  /** Slots after which somebody breathes. */
  breaths?: number[];
}

/** Words by blanks; of scripts without them, each character. */
const SUNG =
  /[\u3040-\u30ff\u3400-\u9fff\uac00-\ud7af][ぁぃぅぇぉゃゅょァィゥェォャュョー]?|[^\s\u3040-\u30ff\u3400-\u9fff\uac00-\ud7af]+/gu;
const STRESS: Partial<Record<Letter, number>> = { m: 1, X: 2, R: 2 };

export function barSpecOfCells(
  barNumber: number,
  { cells, text }: { cells: readonly FlowCell[]; text: string },
): BarSpec | null {
  const words: string[] = text.match(SUNG) ?? [];
  const plan = (slot: number, more: Omit<SlotPlan, 'slot' | 'text'>): SlotPlan => {
    // Words are dealt in slot order, and a roll takes two. Once they run out, syllables go without
    // text; words left over are dropped.
    const word = words.shift();
    // Drops 0 as well as undefined, so a weak syllable on the grid carries neither stress nor
    // nudge.
    const fields = Object.entries(more).filter(([, value]) => value);
    return { slot, ...Object.fromEntries(fields), ...(word !== undefined && { text: word }) };
  };
  const slots = cells.flatMap(({ k, nudge, len, nudge2, len2 }, slot) => {
    if (k === '.') return [];
    const first = plan(slot, { stress: STRESS[k], nudge, len });
    return k === 'r' || k === 'R' ? [first, plan(slot, { sub: 1, nudge: nudge2, len: len2 })] : [first];
  });
  if (slots.length === 0) return null;
  const breaths = cells.flatMap(({ breath }, slot) => (breath ? slot : []));
  return { barNumber, slots, ...(breaths.length > 0 && { breaths }) };
}

/** The commands that bring a rap note to a slot of its bar. */
export function moveRapNote(
  note: Pick<NoteRow, 'id' | 'onsetTickInBar' | 'flow'>,
  wanted: number,
  ticksPerSlot: number,
  slotsPerBar: number,
): Command[] {
  const slot = Math.round(wanted);
  if (slot < 0 || slot >= slotsPerBar) return [];
  // Stored values override the defaults. slot is taken out because it is worked out anew below.
  const { slot: former, ...rest } = { stress: 0, nudge: 0, sub: 0, ...note.flow };
  const start = slot * ticksPerSlot + rest.nudge + (rest.sub * ticksPerSlot) / 2;
  // The slot is named only if the start falls inside it. With 120 ticks a slot, slot 4 and nudge
  // -10 start at 470, and floor(470 / 120) is 3, so slot is left out.
  const flow: Flow = Math.floor(start / ticksPerSlot) === slot ? { ...rest, slot } : rest;
  const shift = Math.round(start) - note.onsetTickInBar;
  // Without a shift, a changed slot alone still needs setNoteProps; only when both stand is there
  // nothing to do.
  if (shift === 0 && flow.slot === former) return [];
  const noteIds = [note.id];
  const move: Command = { cmd: 'moveNotes', noteIds, deltaTicks: shift, deltaPitch: 0 };
  return [...(shift === 0 ? [] : [move]), { cmd: 'setNoteProps', noteIds, flow }];
}
