/*
 * Re-exports the board helpers and wraps the canvas in a dynamic import, so its code loads
 * separately.
 */
import { lazy, PaneWaiting } from '../../kit/controls/index.ts';

export { storePicture } from './assets.ts';
export { newItem, type WidgetRecord, type WidgetViewProps } from './items.ts';
export { findStaged, pictureOut, type StagedOutput, stageForBoard } from './staged.ts';

export const BoardCanvas = lazy(() => import('./BoardCanvas.tsx'), PaneWaiting);
