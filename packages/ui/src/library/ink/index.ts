/*
 * Gathers the handwriting components, hooks and helpers in one entry for other parts of the
 * application, and loads their styles as a side effect of the import.
 */
import './ink.css';
import { lazy, PaneWaiting } from '../../kit/controls/index.ts';

export { InkProblem } from './document/InkProblem.tsx';
export { NewInkDialog } from './document/NewInkDialog.tsx';
export { readInkText } from './document/read-ink.ts';
export { type UpdateInk, useInkDoc, withInkDoc } from './document/use-ink-doc.ts';
export { INK_BAND_DEFAULTS, InkBand } from './InkBand.tsx';
export type { InkChange } from './layer/content.ts';
export { PAGE_BASE, shifted, strokeRect, TEXT_SIZE, union } from './layer/content.ts';
export { drawStrokes, MARKER_OPACITY, pathOf } from './layer/draw.ts';
export { InkLayer } from './layer/InkLayer.tsx';
export { drawsWith } from './layer/pointer.ts';
export { useInkSurface } from './native/use-ink-surface.ts';
export { GapSlider } from './paper/PaperControls.tsx';
export { isDarkPaper, paperBackground, paperColor, paperStyle, SQUARE_STEP } from './paper/paper.ts';
export { InkTools, useInkToggle } from './tools/InkTools.tsx';
export { inkColor } from './tools/palette.ts';
export { setInkActive, useInkStore } from './tools/store.ts';

/**
 * The dynamic import leaves the reader's module out until it is needed. A static export of the
 * same module in this entry would load it along with everything else.
 */
export const CanvasReader = lazy(() => import('./canvas/CanvasReader.tsx'), PaneWaiting);
