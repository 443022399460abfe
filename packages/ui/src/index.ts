import { loadView } from './frame/app/index.ts';
import { installAppearance } from './kit/appearance/index.ts';
import './features.ts';

export { App } from './frame/app/index.ts';
export { BUILD, hostOutdated, installTapRescue, parseBuild } from './kit/boot/index.ts';
export { installHaptics } from './kit/controls/index.ts';
export { QuickOpenRoot as QuickMd, QuickOpenRoot as QuickOpen } from './library/quick-open/index.ts';

/** The first screen of a phone, which can be fetched before the phone is connected. */
export const loadChats = () => loadView('main', 'zarize');
/** For the hidden window that reads documents for the search. */
export const loadSearch = () => import('./library/search/index.ts');
/** For the hidden window in which bots use the library. */
export const loadLibraryWindow = () => import('./bots/library-window/index.ts');

// At once, so that the first thing painted already has the chosen look.
installAppearance();
