/*
 * Gathers what other code may use of the maps, and has two effects when imported: it loads the
 * stylesheet and registers the map as a pane. The view itself stays behind a dynamic import.
 */
import './map.css';
import { lazy } from 'react';
import { registerSetPane } from '../reading/index.ts';

export { CardBody, type CardBodyProps } from './card/CardBody.tsx';
export { type CardText, changeCard, changeTags, textOf } from './card/change-card.ts';
export { copyCardInto } from './clip/copy-card.ts';
export { type ClipNode, clipOutlineText, copyMapNodes, type MapClip, type MapSource } from './clip/map-clip.ts';
export { type PasteTarget, pasteClipTrees, pasteCut } from './clip/paste.ts';
export { StepRunsSlider, type StepRunsSliderProps } from './controls/StepRunsSlider.tsx';
export { StepSlider, type StepSliderProps } from './controls/StepSlider.tsx';
export { saveBytes } from './export/save-bytes.ts';
export { type LaidNode, layoutMap, layoutMapBanded, type Size, type SizeOf } from './layout/layout-map.ts';

/** One mind map, shown and edited; its code is loaded when the first one shows. */
export const MindMapView = lazy(() => import('./view/MindMapView.tsx'));

// Hands over the lazy component, so registering doesn't load the view's code.
registerSetPane('map', MindMapView);
