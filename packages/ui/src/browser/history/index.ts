export { dayLabel } from './day-label.ts';
export {
  allVisits,
  clearHistory,
  followHistory,
  onVisitsChanged,
  recordVisit,
  removeVisit,
  titleVisit,
  type Visit,
} from './history.ts';
export { suggestUrls } from './suggest.ts';
