export type * from './all.ts';
export { CLOUD_PORT, cloudRedirect } from './sync.ts';

/** What a phone needs for each request. Loads the channels of every feature, so ask only where there are phones. */
export const loadRights = async () => (await import('./all.ts')).rights;
