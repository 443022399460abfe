import { sha256 } from '@noble/hashes/sha2.js';
import { utf8ToBytes } from '@noble/hashes/utils.js';
import { isRecord } from '../formats/index.ts';
import { sha256Hex } from './login.ts';
import { openText, sealText } from './sealing.ts';

/** Where the computer can be reached, as it tells each of its devices through the push relay. */
export interface Announcement {
  /** The public tunnel. */
  u: string | null;
  /** Addresses in the local network. */
  l: string[];
  /** The tailnet's address. */
  t: string | null;
  at: number;
}

/** The relay's topic of one device: only who knows the device's pairing key can compute it. */
export const rendezvousTopic = (rv: string): string =>
  `jxr${sha256Hex(`lumivane rendezvous topic v1${rv}`).slice(0, 32)}`;

const keyOf = (rv: string): Uint8Array => sha256(utf8ToBytes(`lumivane rendezvous key v1${rv}`));

export const sealAnnouncement = (rv: string, announcement: Announcement): string =>
  sealText(keyOf(rv), JSON.stringify(announcement));

/** What a message of the relay says, or null when it was not sealed for this device. */
export function openAnnouncement(rv: string, text: string): Announcement | null {
  try {
    const said: unknown = JSON.parse(openText(keyOf(rv), text));
    if (!isRecord(said)) return null;
    return {
      u: typeof said.u === 'string' ? said.u : null,
      l: Array.isArray(said.l) ? said.l.filter((address) => typeof address === 'string') : [],
      t: typeof said.t === 'string' ? said.t : null,
      at: typeof said.at === 'number' ? said.at : 0,
    };
  } catch {
    return null;
  }
}
