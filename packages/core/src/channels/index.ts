export type * from './all.ts';
export { MOST_LISTED } from './project-files.ts';
export { CLOUD_IDS, CLOUD_PORT, cloudRedirect } from './sync.ts';

let rights: Promise<typeof import('./all.ts').rights> | undefined;

/** What a phone needs for each request. Loads the channels of every feature, so ask only where there are phones. */
export function loadRights() {
  rights ??= import('./all.ts').then((all) => all.rights);
  return rights;
}
