// What all surfaces share on which agents click and type: a web page, a program's window, a phone.
import { isCommitLabel, isPayLabel, isSecurityLabel } from '../../ui-labels/index.ts';
import { type Classification, IRREVERSIBLE_SENDING } from './action.ts';

/** What an element's labels say of a press on it, the gravest first. */
export function meaningOf(
  labels: readonly (string | undefined)[],
): 'payment' | 'security_setting' | 'commit' | undefined {
  if (labels.some(isPayLabel)) return 'payment';
  if (labels.some(isSecurityLabel)) return 'security_setting';
  return labels.some(isCommitLabel) ? 'commit' : undefined;
}

/** One text for all that tells an element apart. No fact can pass for two. */
export const fingerprint = (facts: readonly unknown[]): string =>
  facts.map((fact) => String(fact ?? '').replaceAll('|', '¦')).join('|');

/** Needs the owner each time, whatever was allowed before. */
export const onFloor = (effect: 'secret' | 'payment' | 'security_setting') =>
  ({ effect, risk: 'floor', ...IRREVERSIBLE_SENDING }) as const;

/** A call that can't be carried out as it stands. */
export const impossible = (effect: Classification['effect'], family: string, refusal: string): Classification => ({
  effect,
  risk: 'floor',
  family,
  refusal,
  ...IRREVERSIBLE_SENDING,
});
