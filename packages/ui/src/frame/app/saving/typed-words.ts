import { isRecord } from '@lumivane/core/formats';
import { preference } from '../../../kit/preferences/index.ts';

/** So much that was typed is kept; the latest stands last. */
const MOST_KEPT = 50;

const typedWords = preference<Record<string, unknown>>('typed-words', {}, (stored) =>
  isRecord(stored) ? stored : undefined,
);

/** Whether something was typed there that has neither been sent nor given up. */
export const hasTypedWords = (id: string): boolean => id in typedWords.get();

/** Call it once the words were sent or given up. */
export function forgetTypedWords(id: string): void {
  const { [id]: typed, ...others } = typedWords.get();
  if (typed !== undefined) typedWords.set(others);
}

function keep(id: string, value: unknown): void {
  const { [id]: _, ...others } = typedWords.get();
  typedWords.set(Object.fromEntries(Object.entries({ ...others, [id]: value }).slice(-MOST_KEPT)));
}

/**
 * What is typed on a card or into a form that sends it only when the user says so. Each place and window that shows the
 * same `id` shows the same words, and they are there again after a look elsewhere, a restart included.
 */
export function useTypedWords<Value>(id: string, initial: Value): [Value, (value: Value) => void] {
  const typed = typedWords.use()[id] as Value | undefined;
  return [typed ?? initial, (value) => keep(id, value)];
}
