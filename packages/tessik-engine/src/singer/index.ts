export { HOP, LEAD, type SungPhrase } from './phrase.ts';
export { type PlacedNote, type PlacedPhrase, phrasesOf } from './phrases.ts';
export { soundOfPhrase } from './sound.ts';
