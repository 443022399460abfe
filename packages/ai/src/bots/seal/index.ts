export { brokenText, createSealedRules, type SealedRules } from './sealed-rules.ts';
export { sealedRecords } from './sealed-store.ts';
