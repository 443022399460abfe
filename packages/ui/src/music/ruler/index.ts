export { draggedLoop, dragLoopOnRuler, type LoopPart, type LoopRow, loopPartAt, setLoopRegion } from './loop-drag.ts';
