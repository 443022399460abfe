export { creditOf, describeVoice, holdsVoice, type VoiceDescription, versionOfVoice } from './bank/index.ts';
export { BUILT_IN_VOICE, BUILT_IN_VOICE_FOLDER } from './built-in.ts';
export { VOCAL_CAPABILITIES } from './capabilities.ts';
export { isMeasured, knownRange, measureRange, type VocalRange } from './measure.ts';
export { makeSinging } from './part.ts';
export { HOP, LEAD, type SungPhrase } from './phrase.ts';
export { type PlacedPhrase, phrasesOf } from './phrases.ts';
export { soundOfPhrase } from './sound.ts';
