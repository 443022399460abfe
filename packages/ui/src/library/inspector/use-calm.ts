import { useEffect, useState } from 'react';

const CALM = 250;
const PAUSE = 120;

/** The value at once, but while it changes quickly only where it comes to rest. */
export function useCalm<Value>(value: Value): Value {
  const [state, setState] = useState({ latest: value, since: 0, shown: value });
  if (value !== state.latest) {
    const now = performance.now();
    setState({ latest: value, since: now, shown: now - state.since > CALM ? value : state.shown });
  }
  useEffect(() => {
    if (state.shown === state.latest) return;
    const timer = setTimeout(() => setState((now) => ({ ...now, shown: now.latest })), PAUSE);
    return () => clearTimeout(timer);
  }, [state]);
  return state.shown;
}
