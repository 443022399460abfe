export type { FromPlayer, PlayerOptions, Position, ToPlayer } from './messages.ts';
export { planChange } from './plan-changes.ts';
export type { ReferencePlan } from './reference.ts';

/**
 * Resolved against this module's own address, so it does not matter who imports it.
 */
export const playerWorker = new URL('./worker.ts', import.meta.url);
