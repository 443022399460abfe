function scrollContainerOf(element: Element): Element | null {
  let parent = element.parentElement;
  while (parent && !/auto|scroll/.test(getComputedStyle(parent).overflowY)) parent = parent.parentElement;
  return parent;
}

/** Tells whether the element is within `margin` of its scroll container's visible area, whenever that changes. */
export function watchNearViewport(element: Element, changed: (near: boolean) => void, margin = '600px'): () => void {
  if (typeof IntersectionObserver === 'undefined') {
    changed(true);
    return () => {};
  }
  const observer = new IntersectionObserver((entries) => changed(entries.at(-1)!.isIntersecting), {
    root: scrollContainerOf(element),
    rootMargin: `${margin} 0px`,
  });
  observer.observe(element);
  return () => observer.disconnect();
}
