export { setStripFolder } from './folders.ts';
export { busesOf, closesLoop } from './routing.ts';
export {
  type StripInfo,
  type Summary,
  stripList,
  useStripList,
  useStripsSummary,
} from './strip-list.ts';
