import { DRUMS, type Preset } from '../sound/index.ts';

/** The families of General MIDI, each of eight programs. */
const FAMILIES = [
  'piano',
  'mallets',
  'organ',
  'guitar',
  'bass',
  'solo-strings',
  'strings',
  'brass',
  'reed',
  'pipe',
  'lead',
  'pad',
  'texture',
  'ethnic',
  'percussion',
  'effects',
];

export const familyOf = ({ program, bank }: Pick<Preset, 'program' | 'bank'>): string =>
  bank === DRUMS ? 'drums' : FAMILIES[program >> 3];
