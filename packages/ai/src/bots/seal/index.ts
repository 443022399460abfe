export { brokenText, createSealedRules, type SealedRules, type SealOptions } from './sealed-rules.ts';
export { type SealedStoreOptions, sealedRecords } from './sealed-store.ts';
