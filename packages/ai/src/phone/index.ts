/*
 * Agents operate the apps of a phone: what its screen says, what a step would do, and the tools.
 */
export * from './call.ts';
export * from './native.ts';
export * from './types.ts';
