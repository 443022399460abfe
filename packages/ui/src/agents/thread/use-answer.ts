import { useEffect, useEffectEvent, useState } from 'react';

export interface Answer<T> {
  value?: T;
  error?: unknown;
}

/**
 * The answer to a request that is made once per `key`, and not at all for an empty one. Undefined until it is there;
 * an answer for a former key is dropped. A new `refresh` asks again, and the former answer stands meanwhile.
 */
export function useAnswer<T>(key: string, ask: () => T | Promise<T>, refresh?: unknown): Answer<T> | undefined {
  const [state, setState] = useState<{ key: string; answer: Answer<T> }>();
  const request = useEffectEvent(async () => ask());
  // biome-ignore lint/correctness/useExhaustiveDependencies: `refresh` only says when to ask again
  useEffect(() => {
    if (!key) return;
    let wanted = true;
    request().then(
      (value) => wanted && setState({ key, answer: { value } }),
      (error) => wanted && setState({ key, answer: { error } }),
    );
    return () => {
      wanted = false;
    };
  }, [key, refresh]);
  return state?.key === key ? state.answer : undefined;
}
