import type { Voice } from '../voice.ts';
import { singOwn } from './sing.ts';

export { layOut } from './layout.ts';

/** The voice that needs no recording. It is at ease around the middle C. */
export const OWN_VOICE: Voice = { centre: 60, sing: singOwn };
