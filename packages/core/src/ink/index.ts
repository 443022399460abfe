export type * from './documents.ts';
export { canonicalText, inkHash } from './hash.ts';
export { type IncomingInk, inkText, mergeableInk, mergeIncomingInk, mergeInkDoc } from './merge.ts';
export { DEFAULT_ASPECT, GAP_MAX, GAP_MIN, gapFactor, paperSizeFactor } from './paper.ts';
export { isUnreadableInk, newNotebook, parseAnnotations, parseInkbook, parseInkCanvas } from './read.ts';
export { reconcileInk } from './reconcile.ts';
export { sameInk } from './same.ts';
export { type Bounds, roundStroke, strokeBounds, thinPoints } from './strokes.ts';
