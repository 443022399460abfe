// Finds secrets and personal data in a text, in linear time. It only reports, and a hit never holds what was found.
import type { PrivacyHit } from '@lumivane/core/channels';
import { scanEnv } from './assignments.ts';
import { scanApiKey, scanPrivateKey } from './keys.ts';
import { scanShapes } from './shapes.ts';
import { type PrivacyRule, Sink } from './sink.ts';
import { scanEmail, scanTokens } from './tokens.ts';

export { base58check, isBankCard, isIdCard, luhn } from './checks.ts';
export { MAX_HITS, type PrivacyRule } from './sink.ts';

export const PRIVACY_RULES: PrivacyRule[] = [
  ...(['private_key', 'wif', 'xprv', 'eth_key', 'mnemonic', 'api_key', 'env_secret'] as const),
  ...(['id_card', 'bank_card', 'phone', 'email'] as const),
];

/** The order below decides which rule reports a stretch that several would match. */
export function scan(text: string, { rules = PRIVACY_RULES } = {}): PrivacyHit[] {
  if (text.length < 6) return [];
  const sink = new Sink(text, rules);
  if (rules.includes('private_key')) scanPrivateKey(sink);
  if (rules.includes('api_key')) scanApiKey(sink);
  if (rules.includes('env_secret')) scanEnv(sink);
  scanShapes(sink);
  scanTokens(sink);
  if (rules.includes('email')) scanEmail(sink);
  return sink.hits;
}
