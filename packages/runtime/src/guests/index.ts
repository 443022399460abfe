export { callNobody, commandFor, connect, findBrowser, keepPipe, profileFor } from '../browser/index.ts';
export { browserOnDemand } from './on-demand.ts';
export { startGuests } from './session.ts';
export type * from './types.ts';
