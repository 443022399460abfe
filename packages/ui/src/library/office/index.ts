export { legacySlidesToDoc } from './old-slides.ts';
