/*
 * Agents operate the apps of a phone: what its screen says, what a step would do, and the tools.
 */
export * from './guards.ts';
export * from './guides.ts';
export * from './native.ts';
export * from './routes.ts';
export * from './screen/index.ts';
export * from './types.ts';
export * from './waits.ts';
