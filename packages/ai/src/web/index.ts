export { BROWSER_UA, FetchBlocked, type FetchOptions, webFetchText } from './fetch.ts';
export { duckDuckGoText } from './search.ts';
