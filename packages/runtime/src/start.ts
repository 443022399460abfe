import type { StartOptions } from './types.ts';

export const startRuntime = (_options: StartOptions): Promise<void> => {
  throw new Error('Not built yet.');
};
