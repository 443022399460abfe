const LONGEST = 40;
/** Line ends, controls, and what turns the direction of writing or takes no room. The joiners inside a picture are letters. */
const DISGUISES = /[\p{Cc}\p{Zl}\p{Zp}\u200b\u200e\u200f\u202a-\u202e\u2060-\u2069\ufeff]+/gu;

/** A name that somebody gives to themselves or their device, as it may stand on a card: short, on one line, or empty. */
export function plainName(name: unknown): string {
  const plain = String(name ?? '')
    .toWellFormed()
    .replace(DISGUISES, ' ')
    .replace(/\s+/g, ' ')
    .trim();
  return /[\p{L}\p{N}\p{P}\p{S}]/u.test(plain) ? [...plain].slice(0, LONGEST).join('').trim() : '';
}
