/**
 * Marks ranges of the page's text by a named highlight, which leaves the text as it is. The ranges join those that
 * others gave the same name. Gives the function that takes them off again.
 */
export function markRanges(name: string, ranges: readonly Range[]): () => void {
  if (typeof Highlight === 'undefined' || !CSS.highlights || ranges.length === 0) return () => {};
  const marked = CSS.highlights.get(name) ?? new Highlight();
  for (const range of ranges) marked.add(range);
  CSS.highlights.set(name, marked);
  return () => {
    for (const range of ranges) marked.delete(range);
  };
}
