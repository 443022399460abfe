import type { Vault } from '@lumivane/core/library';

/** How a phone begins: straight in the practice feed, or where it was. */
export interface PhoneStart {
  startsInFeed: () => boolean;
  /** The feed to resume, given the set of the last visit. */
  resumeFeed: (vault: Vault, lastSet: string | null) => { set: string; all: boolean } | null;
}

let chosen: PhoneStart = { startsInFeed: () => false, resumeFeed: () => null };

export function registerPhoneStart(start: PhoneStart): void {
  chosen = start;
}

export const startsInFeed = (): boolean => chosen.startsInFeed();
export const resumeFeed: PhoneStart['resumeFeed'] = (vault, lastSet) => chosen.resumeFeed(vault, lastSet);
