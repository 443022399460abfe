export type { Scrollable } from './edge-scroller.ts';
export { cancelDrags, followDrag, isDraggedOver, isDragging } from './follow-drag.ts';
export { panelWidth, ResizableEdge } from './ResizableEdge.tsx';
