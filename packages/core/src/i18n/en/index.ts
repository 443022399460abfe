export { english } from './all.ts';

/** Only programs have something to load: pages bring the texts along. */
export const loadEnglish = async (): Promise<void> => {};
