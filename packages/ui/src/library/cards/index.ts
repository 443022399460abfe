import './cards.css';

export { addExcerptCard, addToMap, addTopicCard, titlePassage } from './add-card.ts';
export { anchorPlace, pageMark } from './anchor-place.ts';
export { CardNodeMenu } from './CardNodeMenu.tsx';
export {
  type CardText,
  changeCard,
  changeTags,
  colorCard,
  saveCardTitle,
  splitOffPart,
  textOf,
} from './change-card.ts';
export { copyCardInto } from './clip/copy-card.ts';
export { type ClipNode, clipOutlineText, copyMapNodes, type MapClip } from './clip/map-clip.ts';
export { pasteClipTrees, pasteCut } from './clip/paste.ts';
export { copyCards, pasteCards, useCardClipboard } from './clipboard.ts';
export { firstNames, type ImportFile, importSourceFile } from './import-file.ts';
export { importFiles, useIsImporting } from './import-files.ts';
export { keepImageAfterOcr } from './keep-image.ts';
export { pasteAsCard, pasteFromClipboard, pictureName } from './paste-as-card.ts';
export { freePlace, newCardPlace, pastePlace, placeAfter } from './placement.ts';
export { ocrCard, toBase64 } from './recognise.ts';
export { TagChips } from './TagChips.tsx';
export { textName } from './text-name.ts';
export { useCardDraft, useSaveTitle, useWrittenTexts } from './use-card-draft.ts';
export { saveWebLink, webLinkName } from './web-link.ts';
