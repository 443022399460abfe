export { startGuests } from './session.ts';
export type * from './types.ts';
