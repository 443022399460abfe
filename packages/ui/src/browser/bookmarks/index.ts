export {
  addBookmarks,
  type Bookmark,
  type BookmarkSort,
  bookmarks,
  followBookmarks,
  moveBookmark,
  removeBookmark,
  renameBookmark,
  setBookmarkSort,
  useBookmarkSort,
  useBookmarks,
} from './bookmarks.ts';
export { type QuickSite, quickSitesState, setQuickSites, useQuickSites } from './quick-sites.ts';
