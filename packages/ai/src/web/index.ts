export { BROWSER_UA, FetchBlocked, webFetchText } from './fetch.ts';
export { duckDuckGoText, resultAddresses } from './search.ts';
