import { OTHER_CARDS, SECRET_WORDS } from '../ui-labels/index.ts';

/** In the names that pages give to fields. */
const NAMES = `password passwd passcode passphrase one-time-code cc-(?:number|csc|exp)
  (?:^|[^a-z])(?:pwd?|pass|pin|t?otp|2fa|mfa|cv[vc]2?|csc)(?![a-z]) ${OTHER_CARDS}card.?(?:number|num|no(?![a-z])) credit.?card captcha
  (?:verification|verify|security|sms|auth|authentication|one.time|recovery).?code`
  .split(/\s+/)
  .join('|');

/** What is pinned to a board, and India's postal code where the field says that it is one. */
const POSTAL = '(?:postal|zip|post.?code)';
const OTHER_PINS = `[^a-z]?pin[ _\\-](?:title|name|description|board|code(?:(?=.*${POSTAL})|(?<=${POSTAL}.*)))`;

/** Finds the names and labels of password, verification code and card fields. */
export const SECRET_FIELD = new RegExp(`(?!${OTHER_PINS})(?:${NAMES}|${SECRET_WORDS})`, 'iu');
