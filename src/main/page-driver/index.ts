/*
 * Reads and drives the web page of a tab for an agent. It knows neither the interface nor approvals: those are hooks.
 */
export { pageDriver } from './driver.ts';
export { isolatedExec } from './page.ts';
export { PageChanged } from './recheck.ts';
export type * from './types.ts';
