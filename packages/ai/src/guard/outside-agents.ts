import { type PermQuestion, permDecide } from './decide.ts';
import { refusal } from './guard.ts';

/**
 * Whether a change that an outside agent makes to the library needs the user's confirmation. With `confirm` it does in
 * any mode. Throws when a deny rule forbids it.
 */
export function extNeedsAsk(mode: 'auto' | 'manual', question: Omit<PermQuestion, 'mode'>, confirm = false): boolean {
  // At this level nothing but the user's rules holds a call back.
  const verdict = permDecide({ ...question, mode: 'bypass' });
  if (verdict.action === 'deny') throw refusal(verdict);
  return confirm || mode === 'manual' || verdict.action === 'ask';
}
