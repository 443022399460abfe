import './reading-tools.css';

export { ContentsRow } from './drawer/ContentsRow.tsx';
export { type DrawerTab, ReadingDrawer } from './drawer/ReadingDrawer.tsx';
export { hitCount, SearchResults } from './drawer/SearchResults.tsx';
export { ExcerptChoices, ExcerptColors, ExcerptPopup, type PopupPlace } from './excerpt/ExcerptPopup.tsx';
export { lastColor } from './excerpt/last-color.ts';
export { followSelectionKeys, selectShown } from './excerpt/selection-keys.ts';
export { type SourceAnchor, sourceAnchors } from './excerpt/source-anchors.ts';
export { BELOW_FINGERS, followTouchSelection, isTouched } from './excerpt/touch-selection.ts';
export { writeNote } from './excerpt/write-note.ts';
export { revealAcross } from './reveal-across.ts';
export { endsWay, isScrolledTo, type ScrollAim } from './scroll-aim.ts';
export { useScrollRest } from './scroll-rest.ts';
export { useSearchKey } from './search-key.ts';
export { markRanges } from './text/marks.ts';
export {
  MOST_HITS,
  occurrences,
  type SearchText,
  searchedFor,
  searchText,
  searchTextSteps,
} from './text/search-text.ts';
export { MoreMenu } from './toolbar/MoreMenu.tsx';
export { ReadingBar } from './toolbar/ReadingBar.tsx';
export { type ToolbarTool, useToolOverflow } from './toolbar/tool-overflow.ts';
