export { reportPanePage, SourceView } from '../source-view/index.ts';
export { type AddedCard, addExcerptCard, addTopicCard, type Excerpt } from './add-card.ts';
export { type ImportFile, importSourceFile } from './import-file.ts';
export { importFiles, importPickedFiles } from './import-files.ts';
export { type CardPlace, freePlace, newCardPlace, pastePlace } from './placement.ts';
