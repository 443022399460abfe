import type { PageMessage, PagePassage } from '@lumivane/core/channels';
import type { DocAnchor } from '@lumivane/core/formats';
import { createStore } from 'zustand';
import { setAppMode, useAppStore } from '../../frame/app/index.ts';
import { createGuestPage } from '../guest/index.ts';
import { tellPage } from '../translation/index.ts';

/** A page that was left waits this long, so that a look at the map loses neither its place nor its translation. */
const KEPT_FOR = 5 * 60_000;
const MOST_KEPT = 2;

export interface WebReadingState {
  /** Rises with every new document; 0 before the first. */
  documents: number;
  /** Where the link has led, after redirects. */
  landing: string;
  /** What is to be shown as soon as its page is there. */
  sought: (PagePassage & { url?: string }) | null;
}

export type WebReading = ReturnType<typeof createWebReading>;

/** Without the place in the page, unless that is a route of a web application. */
export const pageAddress = (url: string): string => url.replace(/#(?![/!]).*/s, '');
const withoutQuery = (url: string): string => pageAddress(url).replace(/\?[^#]*/, '');

function createWebReading(set: string, path: string, address: string) {
  function bringToFront(): void {
    const { openSet, openSource } = useAppStore.getState();
    setAppMode('reading');
    openSet(set);
    openSource(path);
  }
  const { guests, pageScript } = useAppStore.getState().platform!;
  const page = createGuestPage(guests!, { url: address, bringToFront });
  const store = createStore<WebReadingState>(() => ({ documents: 0, landing: '', sought: null }));
  const onMessage = (listener: (message: PageMessage) => void) =>
    pageScript!.onMessage((guest, message) => guest === page.store.getState().id && listener(message));
  const stop = onMessage(({ ready }) => {
    const { url } = page.store.getState();
    if (ready) store.setState(({ documents, landing }) => ({ documents: documents + 1, landing: landing || url }));
  });
  const homes = () => [address, store.getState().landing];
  return {
    ...{ set, path, address, page, store, onMessage },
    /** Whether the link's own page shows. */
    isHome: () => homes().map(pageAddress).includes(pageAddress(page.store.getState().url)),
    /** Many pages change their query by themselves, so the link's own page is known without it. */
    shows({ url }: Pick<DocAnchor, 'url'>): boolean {
      const shown = page.store.getState().url;
      return url ? url === pageAddress(shown) : homes().map(withoutQuery).includes(withoutQuery(shown));
    },
    close(): void {
      stop();
      page.close();
    },
  };
}

const kept = new Map<WebReading, ReturnType<typeof setTimeout>>();

function take(reading: WebReading): WebReading {
  clearTimeout(kept.get(reading));
  kept.delete(reading);
  return reading;
}

/** The page of a link, for one reader until that gives it back. */
export function takeReading(set: string, path: string, address: string): WebReading {
  const { vault } = useAppStore.getState();
  const isThis = (other: WebReading) =>
    other.set === set && other.address === address && (vault?.presentPath(set, other.path) ?? other.path) === path;
  const left = kept.keys().find(isThis);
  // It may have been renamed meanwhile.
  return left ? Object.assign(take(left), { path }) : createWebReading(set, path, address);
}

/** A page with a half-filled form stays until its window goes. */
async function forget(reading: WebReading): Promise<void> {
  const mayGo = await reading.page.mayLeave(false);
  if (mayGo && kept.has(reading)) take(reading).close();
}

export function leaveReading(reading: WebReading): void {
  tellPage(reading.page, { pause: true });
  kept.set(
    reading,
    setTimeout(() => void forget(reading), KEPT_FOR),
  );
  if (kept.size > MOST_KEPT) void forget(kept.keys().next().value!);
}
