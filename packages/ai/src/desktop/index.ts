export * from './tool.ts';
export * from './types.ts';
