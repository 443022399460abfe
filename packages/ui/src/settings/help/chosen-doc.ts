/*
 * Keeps which help document is chosen, the guide at first.
 */
import { preference } from '../../kit/preferences/index.ts';

export const helpDoc = preference('help-doc', 'guide');
