import { preference } from '../../kit/preferences/index.ts';

/** After a picture was recognised as text, it stays beside the text. */
export const keepImageAfterOcr = preference('keep-image-after-ocr', true);
