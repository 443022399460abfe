import { type RefObject, useEffect, useState } from 'react';

const waiting = new WeakMap<Element, () => void>();
let observer: IntersectionObserver | undefined;

/** What is long is only drawn where it is looked at, and a little beyond. */
const watch = (): IntersectionObserver => {
  observer ??= new IntersectionObserver(
    (entries) => {
      for (const { target, isIntersecting } of entries) if (isIntersecting) waiting.get(target)?.();
    },
    { rootMargin: '900px 0px' },
  );
  return observer;
};

/** Whether the element has ever been near the window's visible part; `surely` spares the question. */
export function useNear(ref: RefObject<Element | null>, surely = false): boolean {
  const [near, setNear] = useState(surely || typeof IntersectionObserver === 'undefined');
  useEffect(() => {
    const element = ref.current;
    if (near || !element) return;
    waiting.set(element, () => setNear(true));
    watch().observe(element);
    return () => watch().unobserve(element);
  }, [near, ref]);
  return near;
}
