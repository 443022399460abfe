import './cards.css';

export { reportPanePage, SourceView } from '../source-view/index.ts';
export { type AddedCard, addExcerptCard, addToMap, addTopicCard, type Excerpt } from './add-card.ts';
export { CardNodeMenu, useCardNodeActions } from './CardNodeMenu.tsx';
export { type CardClip, copyCards, pasteCards, useCardClipboard } from './clipboard.ts';
export { type ImportFile, importSourceFile } from './import-file.ts';
export { importFiles } from './import-files.ts';
export { pasteAsCard, pasteFromClipboard, pictureName } from './paste-as-card.ts';
export { type CardPlace, freePlace, newCardPlace, pastePlace } from './placement.ts';
export { ocrCard, ocrPdfExcerpt } from './recognise.ts';
export { type CardTextField, useCardDraft } from './use-card-draft.ts';
export { saveWebLink } from './web-link.ts';
