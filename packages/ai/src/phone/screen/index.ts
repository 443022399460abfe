/*
 * One reading of a phone's screen, and all that follows from it without asking the phone.
 */
export * from './describe.ts';
export * from './elements.ts';
export * from './find.ts';
export * from './lines.ts';
export * from './listing.ts';
export * from './risk.ts';
