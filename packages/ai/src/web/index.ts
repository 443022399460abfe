export { BROWSER_UA, FetchBlocked, webFetchText } from './fetch.ts';
export { addressesIn, createKnownAddresses, type KnownAddresses, sitesIn } from './known-addresses.ts';
export { duckDuckGoText, resultAddresses } from './search.ts';
