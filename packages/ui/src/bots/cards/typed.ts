import type { BotChatCard } from '@lumivane/core/bots';
import { isRecord } from '@lumivane/core/formats';
import { preference } from '../../kit/preferences/index.ts';

/** So many cards keep what was typed on them; the latest stand last. */
const MOST_KEPT = 50;

const typedOnCards = preference<Record<string, unknown>>('bots-typed-on-cards', {}, (stored) =>
  isRecord(stored) ? stored : undefined,
);

/** What is typed on a waiting card: each copy of it shows the same, and it is there again after a look elsewhere. */
export function useTypedOn<Value>({ id }: BotChatCard, initial: Value): [Value, (value: Value) => void] {
  const typed = (typedOnCards.use()[id] as Value | undefined) ?? initial;
  function change(value: Value): void {
    const { [id]: _, ...others } = typedOnCards.get();
    const latest = Object.entries({ ...others, [id]: value }).slice(-MOST_KEPT);
    typedOnCards.set(Object.fromEntries(latest));
  }
  return [typed, change];
}
