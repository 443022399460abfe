/*
 * What the labels of buttons and fields mean, in the languages of the programs and sites that agents operate.
 */
export * from './acts.ts';
export * from './deals.ts';
export * from './labels.ts';
export * from './readable.ts';
export * from './same-text.ts';
export * from './words.ts';
