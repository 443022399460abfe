import './canvas.css';

export { contrast, parseCssColor, readable } from './css-color.ts';
export { type Layer, musicFrames } from './frames.ts';
export { PaletteProbes } from './PaletteProbes.tsx';
export { type CanvasPainter, canvasDensity, createPainter, prepareCanvas, warmCanvas } from './painter.ts';
export {
  type CanvasPalette,
  createPaletteSource,
  type PaletteSource,
  probeColor,
  type SlotColors,
  TRACK_SLOTS,
} from './palette.ts';
export { PlayheadLine } from './playhead-line.ts';
