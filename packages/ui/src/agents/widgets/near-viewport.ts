import { flushSync } from 'react-dom';

function scrollContainerOf(element: Element): Element | null {
  let parent = element.parentElement;
  while (parent && !/auto|scroll/.test(getComputedStyle(parent).overflowY)) parent = parent.parentElement;
  return parent;
}

function isNear(element: Element, root: Element | null, margin: number): boolean {
  const { top, bottom, height } = element.getBoundingClientRect();
  const view = root?.getBoundingClientRect() ?? { top: 0, bottom: innerHeight };
  return height > 0 && bottom > view.top - margin && top < view.bottom + margin;
}

/**
 * Tells whether the element is within `margin` pixels of its scroll container's visible area, whenever that changes.
 * Call it from a layout effect: what is near then hears so before the next frame, which the observer would wait for.
 */
export function watchNearViewport(element: Element, changed: (near: boolean) => void, margin = 600): () => void {
  if (typeof IntersectionObserver === 'undefined') {
    changed(true);
    return () => {};
  }
  const root = scrollContainerOf(element);
  const observer = new IntersectionObserver((entries) => changed(entries.at(-1)!.isIntersecting), {
    root,
    rootMargin: `${margin}px 0px`,
  });
  observer.observe(element);
  // By then the thread around it has scrolled.
  queueMicrotask(() => element.isConnected && isNear(element, root, margin) && flushSync(() => changed(true)));
  return () => observer.disconnect();
}
