export { clickedTick } from './clicked-tick.ts';
export { draggedLoop, dragLoopOnRuler, type LoopPart, type LoopRow, loopPartAt, setLoopRegion } from './loop-drag.ts';
export { barInView, EDITOR_RULER, paintRuler, type RulerScene } from './paint.ts';
