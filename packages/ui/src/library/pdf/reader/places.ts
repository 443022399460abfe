import { rememberedPlaces } from '../../reading-tools/index.ts';

/** Where PDFs were left: the page, counted from 1, and the share of its height. */
export const pdfPlaces = rememberedPlaces('pdf-places');
