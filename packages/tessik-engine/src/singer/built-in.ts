import { fileURLToPath } from 'node:url';

/** The pack of the recorded voice that comes with the engine. */
export const BUILT_IN_VOICE = 'builtin-voice';

export const BUILT_IN_VOICE_FOLDER = fileURLToPath(new URL('../../voices/erithacus', import.meta.url));
