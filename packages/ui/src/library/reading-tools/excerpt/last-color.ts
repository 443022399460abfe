import { preference } from '../../../kit/preferences/index.ts';

/** The colour that the last excerpt of a text got. */
export const lastColor = preference('excerpt-color', 'yellow');
