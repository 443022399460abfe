import { setTabCloser } from '../../frame/app/index.ts';
import { registerNavSource } from '../../frame/history/index.ts';
import { followBookmarks } from '../bookmarks/index.ts';
import { followHistory } from '../history/index.ts';
import { activeTab, groupFiles, leaveTabs } from '../tabs/index.ts';
import { browserPlaces } from './places.ts';

let hasStarted = false;

/** Joins the browser to the window and to the library. Later calls do nothing. */
export function startBrowser(): void {
  if (hasStarted) return;
  hasStarted = true;
  setTabCloser(() => void leaveTabs(activeTab().id));
  registerNavSource('browser', browserPlaces);
  followBookmarks();
  followHistory();
  groupFiles.follow();
}
