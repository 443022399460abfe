import { gcm } from '@noble/ciphers/aes.js';
import { ristretto255, ristretto255_hasher } from '@noble/curves/ed25519.js';
import { hkdf } from '@noble/hashes/hkdf.js';
import { sha256 } from '@noble/hashes/sha2.js';
import { randomBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { base64urlOf, bytesOfBase64url } from './base64url.ts';
import { macOf } from './login.ts';

// CPace over ristretto255. A pairing code has six digits, so it must never travel, nor anything by which it could be found
// out afterwards: whoever answers in the computer's place can test one single guess with each try of the user's.

/** What both sides share once they know the same code, and only then. */
export interface AgreedKey {
  /** By which the device shows that it has the key. The computer sends nothing made from it before it has seen this. */
  proof: string;
  /** For the one answer. */
  seal(text: string): string;
  /** Throws when the answer was sealed with another key. */
  open(sealed: string): string;
}

export interface CodeExchange {
  /** Goes to the other side; says nothing about the code. */
  share: string;
  /** Throws when the other side's share is none. */
  agree(share: string): AgreedKey;
}

const { Point } = ristretto255;
const NONCE = new Uint8Array(12);
const WHERE = 'lumivane pairing v2';

export function exchangeByCode(code: string, side: 'device' | 'host'): CodeExchange {
  const base = ristretto255_hasher.hashToCurve(utf8ToBytes(code.replace(/\D/g, '')), { DST: WHERE });
  const secret = ristretto255_hasher.hashToScalar(randomBytes(32), { DST: WHERE });
  const share = base64urlOf(base.multiply(secret).toBytes());
  return {
    share,
    agree(other) {
      const point = Point.fromBytes(bytesOfBase64url(other));
      if (point.is0()) throw new Error('No share');
      const common = point.multiply(secret).toBytes();
      const shares = side === 'device' ? `${share}.${other}` : `${other}.${share}`;
      const keys = hkdf(sha256, common, utf8ToBytes(shares), utf8ToBytes(WHERE), 64);
      const cipher = () => gcm(keys.subarray(0, 32), NONCE);
      return {
        proof: macOf(keys.subarray(32), 'device'),
        seal: (text) => base64urlOf(cipher().encrypt(utf8ToBytes(text))),
        open: (sealed) => new TextDecoder().decode(cipher().decrypt(bytesOfBase64url(sealed))),
      };
    },
  };
}
