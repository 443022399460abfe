export { brokenText, createSealedRules, type SealedRules, type SealOptions } from './sealed-rules.ts';
