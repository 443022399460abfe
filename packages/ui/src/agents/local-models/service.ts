import { useEffect, useState } from 'react';
import { cleanErrorText, useAppStore } from '../../frame/app/index.ts';
import type { Platform } from '../../kit/platform/index.ts';

export type LocalService = NonNullable<Platform['local']>;

export const localService = () => useAppStore.getState().platform?.local;

/**
 * The answer to `ask`, asked again whenever the local models change and, with `everyMs`, also by the clock. `ask` must
 * be the same function from one render to the next.
 */
export function useLocalAnswer<T>(ask: (local: LocalService) => Promise<T>, everyMs?: number) {
  const [answer, setAnswer] = useState<{ value?: T; error?: string }>({});
  useEffect(() => {
    const local = localService();
    if (!local) return;
    let asked = 0;
    let shown = 0;
    const refresh = async () => {
      const mine = ++asked;
      const next = await ask(local).then(
        (value) => ({ value }),
        (error) => ({ error: cleanErrorText(error) }),
      );
      if (mine < shown) return;
      shown = mine;
      setAnswer(next);
    };
    void refresh();
    const unsubscribe = local.onChanged(refresh);
    const timer = everyMs ? setInterval(refresh, everyMs) : undefined;
    return () => {
      unsubscribe();
      clearInterval(timer);
    };
  }, [ask, everyMs]);
  return answer;
}
