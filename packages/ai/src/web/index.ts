export { BROWSER_UA, FetchBlocked, type FetchOptions, webFetchText } from './fetch.ts';
export { duckDuckGoText, resultAddresses } from './search.ts';
