export * from './apps.ts';
export * from './chords.ts';
export * from './errors.ts';
export * from './outcome.ts';
export * from './settings.ts';
export * from './steps.ts';
export * from './tool.ts';
export * from './types.ts';
