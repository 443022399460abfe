export { ClearHistoryDialog, HistoryList } from './HistoryList.tsx';
export { followHistory, recordVisit, titleVisit } from './history.ts';
export { suggestUrls } from './suggest.ts';
