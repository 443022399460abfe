export { copyCardInto } from './clip/copy-card.ts';
export { type ClipNode, clipOutlineText, copyMapNodes, type MapClip, type MapSource } from './clip/map-clip.ts';
export { type PasteTarget, pasteClipTrees, pasteCut } from './clip/paste.ts';
