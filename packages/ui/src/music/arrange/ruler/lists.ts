import type { Chord, MeterChange, SectionRow, TempoPoint } from '@lumivane/core/music';

/** A mark on the ruler, known by its place in the song: an index would change with everybody's edits. */
export interface RulerItem {
  kind: 'tempo' | 'meter' | 'chord' | 'section';
  /** Bar and tick, bar, section and place of the chord, or section. */
  id: string;
}

export const tempoId = ({ position: { bar, tickInBar = 0 } }: Pick<TempoPoint, 'position'>): string =>
  `${bar}.${tickInBar}`;
export const meterId = ({ bar }: Pick<MeterChange, 'bar'>): string => String(bar);
export const chordId = (
  section: Pick<SectionRow, 'id'>,
  { bar, onsetTickInBar }: Pick<Chord, 'bar' | 'onsetTickInBar'>,
) => `${section.id}:${bar}.${onsetTickInBar}`;

/** The song's first tempo and meter can be changed, but neither moved nor removed. */
export const isFirstTempo = ({ position }: Pick<TempoPoint, 'position'>): boolean =>
  position.bar <= 1 && !position.tickInBar;
export const isFirstMeter = ({ bar }: Pick<MeterChange, 'bar'>): boolean => bar <= 1;

const byPlace = (a: Chord, b: Chord) => a.bar - b.bar || a.onsetTickInBar - b.onsetTickInBar;
export const insertChord = (chords: readonly Chord[], chord: Chord): Chord[] => [...chords, chord].sort(byPlace);

export const chordsWithin = (chords: readonly Chord[], startBar: number, endBar: number): Chord[] =>
  chords.filter(({ bar }) => bar >= startBar && bar <= endBar);

export const movedChords = (chords: readonly Chord[], by: number): Chord[] =>
  chords.map((chord) => ({ ...chord, bar: chord.bar + by }));

const STEPS: Record<string, number> = { C: 0, D: 2, E: 4, F: 5, G: 7, A: 9, B: 11 };
const MAJOR = [0, 2, 4, 5, 7, 9, 11];
const NATURAL_MINOR = [0, 2, 3, 5, 7, 8, 10];
const NUMERALS = ['I', 'II', 'III', 'IV', 'V', 'VI', 'VII'];
const MINOR_SCALES = new Set(['minor', 'harmonic_minor', 'melodic_minor', 'dorian', 'phrygian', 'locrian']);

const semitones = (root: string): number =>
  STEPS[root[0]] + [...root.slice(1)].reduce((sum, sign) => sum + (sign === '#' ? 1 : -1), 0);

/** The Roman numeral of a chord symbol in a key, such as `vi7` for `Am7` in C major; null when it is no chord. */
export function romanOf(symbol: string, { root, scale }: { root: string; scale: string }): string | null {
  const match = /^([A-G])([#b]?)(.*)$/.exec(symbol.trim().replace('♯', '#').replace('♭', 'b'));
  if (!match) return null;
  const [, letter, accidental, quality] = match;
  const above = (semitones(letter + accidental) - semitones(root) + 24) % 12;
  const degrees = MINOR_SCALES.has(scale) ? NATURAL_MINOR : MAJOR;
  const exact = degrees.indexOf(above);
  const degree = exact >= 0 ? exact : degrees.indexOf((above + 1) % 12);
  const [, minor, rest] = /^(m(?!aj)|min|-)?(.*)$/.exec(quality) ?? [];
  const isSmall = minor !== undefined || /^(dim|°|ø)/.test(rest);
  const numeral = degree < 0 ? NUMERALS[0] : NUMERALS[degree];
  const name = isSmall ? numeral.toLowerCase() : numeral;
  return `${exact >= 0 ? '' : 'b'}${name}${rest.replace(/^dim/, '°').split('/')[0]}`;
}
