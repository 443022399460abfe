import { recordsIn } from '@lumivane/core/formats';
import { isWebAddress } from '../addresses/index.ts';
import { libraryPreference } from '../device-files/index.ts';

export interface QuickSite {
  name: string;
  url: string;
}

const DEFAULTS: QuickSite[] = [
  { name: 'Wikipedia', url: 'https://www.wikipedia.org/' },
  { name: 'arXiv', url: 'https://arxiv.org/' },
  { name: 'Google Scholar', url: 'https://scholar.google.com/' },
  { name: 'GitHub', url: 'https://github.com/' },
  { name: 'YouTube', url: 'https://www.youtube.com/' },
  { name: 'bilibili', url: 'https://www.bilibili.com/' },
];

const readSites = (list: unknown): QuickSite[] =>
  recordsIn(list).flatMap(({ name, url }) => (typeof name === 'string' && isWebAddress(url) ? [{ name, url }] : []));

const sites = libraryPreference('browser-quick', DEFAULTS, (stored) =>
  Array.isArray(stored) ? readSites(stored) : undefined,
);
const changed = libraryPreference('browser-quick-changed', 0, (stored) =>
  typeof stored === 'number' ? stored : undefined,
);
const editListeners = new Set<() => void>();

export const useQuickSites = sites.use;

/** `changed` is 0 for a list that nobody has edited. */
export const quickSitesState = () => ({ v: sites.get(), changed: changed.get() });

/** For a list from another device. */
export function applyQuickSites(list: unknown, time: number): void {
  changed.set(time);
  sites.set(readSites(list));
}

export function setQuickSites(list: QuickSite[]): void {
  applyQuickSites(list, Math.max(Date.now(), changed.get() + 1));
  for (const listener of editListeners) listener();
}

export function onQuickSitesEdited(listener: () => void): () => void {
  editListeners.add(listener);
  return () => void editListeners.delete(listener);
}
