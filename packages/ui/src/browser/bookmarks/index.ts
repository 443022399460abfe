export { BookmarkList } from './BookmarkList.tsx';
export { addBookmarks, bookmarks, followBookmarks, useBookmarks } from './bookmarks.ts';
export { BookmarkEditor, type EditedSite } from './editors.tsx';
export { ImportDialog } from './ImportDialog.tsx';
export { type QuickSite, quickSitesState, useQuickSites } from './quick-sites.ts';
