export {
  addressOrSearch,
  bareAddress,
  hostOf,
  isWebAddress,
  SEARCH_ENGINES,
  type SearchEngine,
  searchAddress,
  searchEngine,
  webAddress,
} from './addresses.ts';
export { keepIconsOf, rememberIcon, SiteIcon } from './SiteIcon.tsx';
