import { type RefObject, useEffect, useEffectEvent } from 'react';

const waiting = new WeakMap<Element, () => void>();
let observer: IntersectionObserver | undefined;

/** Calls back once, when the element is first on screen. Gives the function that stops waiting. */
export function whenVisible(element: Element, seen: () => void): () => void {
  observer ??= new IntersectionObserver((entries) => {
    for (const { target, isIntersecting } of entries) {
      if (!isIntersecting) continue;
      observer?.unobserve(target);
      waiting.get(target)?.();
      waiting.delete(target);
    }
  });
  waiting.set(element, seen);
  observer.observe(element);
  return () => {
    waiting.delete(element);
    observer?.unobserve(element);
  };
}

export function useWhenVisible(ref: RefObject<Element | null>, seen: () => void): void {
  const onSeen = useEffectEvent(seen);
  useEffect(() => (ref.current ? whenVisible(ref.current, onSeen) : undefined), [ref]);
}
