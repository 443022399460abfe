export interface Caret {
  node: Node;
  offset: number;
}

/** The place in the text at a point of the window. */
export function caretAt(x: number, y: number): Caret | null {
  if (document.caretPositionFromPoint) {
    const place = document.caretPositionFromPoint(x, y);
    return place && { node: place.offsetNode, offset: place.offset };
  }
  const range = document.caretRangeFromPoint(x, y);
  return range && { node: range.startContainer, offset: range.startOffset };
}
