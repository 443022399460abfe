/*
 * What the labels of buttons and fields mean, in the languages of the programs and sites that agents operate.
 */
export * from './amounts.ts';
export * from './buttons.ts';
export * from './fields.ts';
export { spokenIn } from './harmless.ts';
export * from './meanings.ts';
export * from './readable.ts';
export * from './same-text.ts';
export * from './sums.ts';
export * from './warnings.ts';
export * from './words.ts';
