import { debugPort, hasDisplay, type ProtocolEvent } from '../browser/index.ts';
import { origins } from '../server/index.ts';
import type { Page } from './page.ts';

interface Happenings {
  loaded(): void;
  crashed(): void;
  /** The address could not be reached. */
  unreached(): void;
  /** The user wants the window closed; the page stays until it is closed from here. */
  closeAsked(): void;
  /** The application's pages have other things in their local storage; with no key, none at all. */
  stored(key?: string): void;
}

/** Turns a page's events into what matters to its window. */
export function followPage(page: Page, happenings: Happenings): (event: ProtocolEvent) => void {
  let navigating = false;
  let here = '';

  const answerDialog = (type: string) => {
    const answer = (accept: boolean) => page.send('Page.handleJavaScriptDialog', { accept }).catch(() => {});
    if (type === 'beforeunload') {
      // A page that loads anew asks as well, but always says so first.
      answer(navigating);
      if (!navigating) happenings.closeAsked();
    } else if (!hasDisplay() && !debugPort()) {
      // Nobody sees a page's own dialog off-screen, and the page would stand still.
      answer(true);
    }
  };

  return ({ method, params }) => {
    const own = params.frameId === page.id;
    switch (method) {
      case 'Page.frameStartedNavigating':
      case 'Page.frameRequestedNavigation':
        if (own) navigating = true;
        break;
      case 'Page.frameStoppedLoading':
        if (!own) break;
        // It has come to nothing, not even to an error in its place.
        if (navigating && !here) happenings.unreached();
        navigating = false;
        break;
      case 'Page.frameNavigated':
        if (params.frame.id !== page.id) break;
        here = params.frame.url;
        if (params.frame.unreachableUrl) happenings.unreached();
        // Only a page that the user has touched may hold its closing; this counts as a touch.
        page.evaluate('0', { userGesture: true }).catch(() => {});
        break;
      case 'Page.loadEventFired':
        if (here.startsWith(origins.app)) happenings.loaded();
        break;
      case 'Page.javascriptDialogOpening':
        answerDialog(params.type);
        break;
      case 'DOMStorage.domStorageItemAdded':
      case 'DOMStorage.domStorageItemRemoved':
      case 'DOMStorage.domStorageItemUpdated':
      case 'DOMStorage.domStorageItemsCleared':
        if (params.storageId.isLocalStorage && here.startsWith(origins.app)) happenings.stored(params.key);
        break;
      case 'Inspector.targetCrashed':
        happenings.crashed();
        break;
    }
  };
}
