export {
  AskButton,
  type AskSubject,
  askAssistant,
  hasAssistant,
  registerAssistant,
  type SourceSelection,
} from './ask.tsx';
export { cardToPdf, pdfToCard } from './card-source-link.ts';
export { registerSetPane } from './panes.ts';
export { epubTurning, readBar } from './reader-preferences.ts';
export { canRead, type ReaderProps, readerFor, registerReader } from './readers.ts';
export { CARD_W, FOLD_LINE, INK_UNITS, MAP_GAP_X, MAP_GAP_Y, ROW_STEP } from './sizes.ts';
export { registerSourceAction, sourceActions } from './source-actions.ts';
export { documentPlaces, mediaPlaces, moveSourceMemory, pdfPlaces, sourcePasswords } from './source-memory.ts';
export {
  closeSplitPane,
  focusSplitPane,
  leaveSplit,
  moveDividers,
  reportPanePage,
  restoreSplit,
  type SplitLayout,
  type SplitPane,
  setSplitLayout,
  showFocused,
  showInSplit,
  useSplitStore,
} from './split-store.ts';
export { UnreadableFiles, useUnreadable } from './UnreadableFiles.tsx';
export { useWebPictures, WebPicturesBar, WebPicturesOnClick } from './web-pictures.tsx';
