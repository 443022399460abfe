import './ink.css';

export { type UpdateInk, useInkDoc } from './document/use-ink-doc.ts';
export type { InkChange, InkContent } from './layer/content.ts';
export { InkLayer, type InkLayerProps } from './layer/InkLayer.tsx';
export { drawsWith } from './layer/pointer.ts';
export { INK_BAND_DEFAULTS, InkBand } from './paper/InkBand.tsx';
export { GapSlider, PaperControls } from './paper/PaperControls.tsx';
export { type Paper, paperBackground, paperStyle } from './paper/paper.ts';
export { drawStrokes, renderInkRegion } from './pictures/draw.ts';
export { InkTools, useInkToggle } from './tools/InkTools.tsx';
export { setInkActive, useInkStore } from './tools/store.ts';
