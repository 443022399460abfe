export { connect, findBrowser, keepPipe } from '../browser/index.ts';
export { startGuests } from './session.ts';
export type * from './types.ts';
