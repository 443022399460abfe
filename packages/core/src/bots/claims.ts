import type { HostClaim } from './files.ts';

/** Where a bot's claim lies in the library, and which bot it is about. */
export const CLAIM_FILE = /^\.bots\/(b_[\w-]{1,64})\/host\.json$/;

/** A higher number could not be raised any more, and the bot would never change its computer again. */
const LAST_EPOCH = 2 ** 50;

/** Nothing for what is no claim. */
export function readClaim(text: string | null): HostClaim | undefined {
  try {
    const { id, name, epoch } = JSON.parse(text ?? 'null') as Record<string, unknown>;
    const isEpoch = Number.isSafeInteger(epoch) && (epoch as number) <= LAST_EPOCH;
    if (typeof id !== 'string' || id === '' || !isEpoch) return undefined;
    return { id, name: typeof name === 'string' ? name.slice(0, 200) : '', epoch: epoch as number };
  } catch {
    return undefined;
  }
}

/** Sorts the claim first that holds. Of two equal ones all computers take the same. */
export const compareClaims = (a: HostClaim, b: HostClaim): number => b.epoch - a.epoch || (a.id < b.id ? -1 : 1);
