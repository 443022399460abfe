import './map.css';
import { lazy } from 'react';
import { registerSetPane } from '../reading/index.ts';

export { CardBody, type CardBodyProps } from './card/CardBody.tsx';
export { type CardText, changeCard, textOf, textSaver } from './card/change-card.ts';
export { copyCardInto } from './clip/copy-card.ts';
export { type ClipNode, clipOutlineText, copyMapNodes, type MapClip, type MapSource } from './clip/map-clip.ts';
export { type PasteTarget, pasteClipTrees, pasteCut } from './clip/paste.ts';
export { saveBytes } from './export/save-bytes.ts';

/** One mind map, shown and edited; its code is loaded when the first one shows. */
export const MindMapView = lazy(() => import('./view/MindMapView.tsx'));

registerSetPane('map', MindMapView);
