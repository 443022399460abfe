import { gcm } from '@noble/ciphers/aes.js';
import { x25519 } from '@noble/curves/ed25519.js';
import { hkdf } from '@noble/hashes/hkdf.js';
import { sha256 } from '@noble/hashes/sha2.js';
import { utf8ToBytes } from '@noble/hashes/utils.js';
import { isRecord, parseJson, textOf } from '../formats/index.ts';
import { tx } from '../i18n/index.ts';
import { base64urlOf, bytesOfBase64url } from './base64url.ts';
import { exchangeByCode } from './code-exchange.ts';

/** What a computer said to one request at its `/pair`; null when nothing there could be understood. */
export type PairReply = { status: number; ok: boolean; said: Record<string, unknown> } | null;

/** Why a computer did not pair; its own words may be missing. */
export interface Refusal {
  status: number;
  refused: string;
}

/** Pairs by the code that the computer shows, which `post` never gets to see. A device without a kind is a phone. */
export async function pairByCode(
  post: (body: Record<string, string>) => Promise<PairReply>,
  code: string,
  me: { name: string; kind?: string },
): Promise<Record<string, unknown> | Refusal | null> {
  const exchange = exchangeByCode(code, 'device');
  const first = await post({ share: exchange.share, ...me });
  if (!first) return null;
  const refusal = ({ status, said }: NonNullable<PairReply>) => ({ status, refused: textOf(said.error) });
  // Versions before this one look for the code itself.
  if (!first.ok && first.status === 403 && !('share' in first.said))
    return { status: 403, refused: tx('那台电脑上的 Lumivane 太旧，请先更新它') };
  if (!first.ok) return refusal(first);
  try {
    const agreed = exchange.agree(textOf(first.said.share));
    const second = await post({ round: textOf(first.said.round), proof: agreed.proof });
    if (!second?.ok) return second && refusal(second);
    const answer = parseJson(agreed.open(textOf(second.said.sealed)));
    if (isRecord(answer)) return answer;
  } catch {}
  return { status: 403, refused: tx('那里回应的不是显示这个配对码的电脑') };
}

// Phones and computers of older versions send the code, and most of them a fresh public key for which the answer is sealed.
// Each pair of keys serves one answer, so the nonce may stand.

export interface SealedAnswer {
  /** The computer's public key for this one answer. */
  key: string;
  sealed: string;
}

const NONCE = new Uint8Array(12);

/** Makes ready to answer the page that sent `key`; throws when that is no key. */
export function answerSealer(key: string): (text: string) => SealedAnswer {
  const own = x25519.keygen();
  const ownKey = base64urlOf(own.publicKey);
  const shared = x25519.getSharedSecret(own.secretKey, bytesOfBase64url(key));
  const both = hkdf(sha256, shared, utf8ToBytes(`${key}.${ownKey}`), utf8ToBytes('lumivane pairing v1'), 32);
  return (text) => ({ key: ownKey, sealed: base64urlOf(gcm(both, NONCE).encrypt(utf8ToBytes(text))) });
}
