export { clickedTick } from './clicked-tick.ts';
export { dragLoopOnRuler, type LoopPart, type LoopRow, setLoopRegion } from './loop-drag.ts';
export { barInView, EDITOR_RULER, paintRuler } from './paint.ts';
