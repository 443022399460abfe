import type { PhoneToolBody } from '../call.ts';

/** The eleven tools, without what the runner puts around them. Made on demand, because their texts follow the language. */
export const phoneToolBodies = (): PhoneToolBody[] => [];
