import './pan-zoom.css';

export { type Box, Camera, MIN_ZOOM, type Point, sightIn, type Viewport } from './camera.ts';
export { FINE_WHEEL, panAndZoom } from './pan-zoom.ts';
export { ZOOM_STEP, ZoomBar } from './ZoomBar.tsx';
