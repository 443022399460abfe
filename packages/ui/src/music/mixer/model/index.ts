export { setStripFolder } from './folders.ts';
export { busesOf, closesLoop } from './routing.ts';
export { type StripInfo, stripList, useStripList, useStripsSummary } from './strip-list.ts';
