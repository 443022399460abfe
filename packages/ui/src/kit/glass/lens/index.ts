// The SVG filters that surfaces take as their backdrop filter.
export { DROP, DROP_STEPS, dropletFilter, dropletY } from './droplet.ts';
export {
  dropFilters,
  installNamedFilters,
  knobLensFilter,
  lensFilterUrl,
  retoneLenses,
  scalableFilterCopy,
  setLiteState,
} from './filters.ts';
export { isDarkScheme, type LensKind, setToneInputs } from './tone.ts';
