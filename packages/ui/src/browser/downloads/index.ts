export { DownloadList } from './DownloadList.tsx';
export { hearDownloads, useDownloads } from './store.ts';
