import { useEffect, useEffectEvent, useState } from 'react';

export interface Answer<T> {
  value?: T;
  error?: unknown;
}

/**
 * The answer to a request that is made once per `key`, and not at all for an empty one. Undefined until it is there;
 * an answer for a former key is dropped.
 */
export function useAnswer<T>(key: string, ask: () => T | Promise<T>): Answer<T> | undefined {
  const [state, setState] = useState<{ key: string; answer: Answer<T> }>();
  const request = useEffectEvent(async () => ask());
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
  }, [key]);
  return state?.key === key ? state.answer : undefined;
}
