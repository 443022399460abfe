import type { NavSource } from '../../frame/history/index.ts';
import { activateTab, activeTab, loadInTab, pageOf, tabById, useTabs } from '../tabs/index.ts';

/** A slow page holds up the next step no longer than this. */
const PATIENCE = 3000;

const partsOf = (entry: string) => entry.split('\n') as [id: string, url: string];

function arrival(id: string, url: string): Promise<void> {
  return new Promise((resolve) => {
    const end = () => {
      stop();
      clearTimeout(timer);
      resolve();
    };
    const stop = useTabs.subscribe(() => (tabById(id)?.url ?? url) === url && end());
    const timer = setTimeout(end, PATIENCE);
  });
}

/** A place is a tab with the page it showed, so going back leads through pages and tabs alike. */
export const browserPlaces: NavSource = {
  current() {
    const { id, url, loading } = activeTab();
    // An address that is still on its way may only lead to another.
    const { id: guest, title } = pageOf(id).store.getState();
    return url && (loading || guest === null || !title) ? null : `${id}\n${url}`;
  },
  exists(entry) {
    const [id, url] = partsOf(entry);
    const tab = tabById(id);
    return tab !== undefined && (url === '') === (tab.url === '');
  },
  go(entry) {
    const [id, url] = partsOf(entry);
    activateTab(id);
    if (tabById(id)?.url === url) return undefined;
    const page = pageOf(id);
    void (page.store.getState().id === null ? loadInTab(id, url) : page.order({ revisit: url }));
    return arrival(id, url);
  },
  subscribe: (listener) => useTabs.subscribe(listener),
};
