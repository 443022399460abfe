import type { EgressSource, PrivacyChoice, PrivacyKind } from './corvash-events.ts';
import type { Rights } from './rights.ts';

export interface PrivacySettings {
  /** Nothing with a hit reaches a shell. */
  block: boolean;
  /** The key of the local model that may take such a turn instead. */
  local?: string;
}

export interface HoldInfo {
  source: EgressSource;
  kinds: PrivacyKind[];
  /** As it was when the hold began. */
  block: boolean;
}

export type PendingHold = { sid: string; id: string } & Partial<HoldInfo>;

export type DecideResult = 'ok' | 'gone' | 'bad' | 'blocked' | 'nolocal';

export interface CorvashPrivacyRequests {
  'corvash:privacyGet': () => PrivacySettings;
  'corvash:privacySet': (change: { block?: boolean; local?: string | null }) => PrivacySettings;
  'corvash:privacyPending': (sid?: string) => PendingHold[];
  'corvash:privacyDecide': (answer: {
    sid: string;
    gate: string;
    choice: PrivacyChoice;
  }) => { ok: true } | { ok: false; reason: Exclude<DecideResult, 'ok'> };
}

export const rights: Rights<CorvashPrivacyRequests> = {
  'corvash:privacyGet': 'view',
  'corvash:privacySet': 'never',
  'corvash:privacyPending': 'view',
  'corvash:privacyDecide': 'operate',
};
