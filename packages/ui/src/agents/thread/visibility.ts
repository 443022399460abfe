import { type RefObject, useEffect, useEffectEvent } from 'react';

const waiting = new Map<Element, () => void>();
let observer: IntersectionObserver | undefined;

function stopWaiting(element: Element): void {
  waiting.delete(element);
  observer?.unobserve(element);
}

/** Calls back once, when the element is first on screen. Gives the function that stops waiting. */
export function whenVisible(element: Element, seen: () => void): () => void {
  observer ??= new IntersectionObserver((entries) => {
    for (const { target, isIntersecting } of entries) {
      if (!isIntersecting) continue;
      waiting.get(target)?.();
      stopWaiting(target);
    }
    // A growing text replaces its last elements many times a second.
    for (const element of waiting.keys()) if (!element.isConnected) stopWaiting(element);
  });
  waiting.set(element, seen);
  observer.observe(element);
  return () => stopWaiting(element);
}

export function useWhenVisible(ref: RefObject<Element | null>, seen: () => void): void {
  const onSeen = useEffectEvent(seen);
  useEffect(() => (ref.current ? whenVisible(ref.current, onSeen) : undefined), [ref]);
}
