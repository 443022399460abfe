export { callNobody, commandFor, connect, findBrowser, keepPipe, profileFor } from '../browser/index.ts';
export { startGuests } from './session.ts';
export type * from './types.ts';
