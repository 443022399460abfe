import { installAppearance } from './appearance/index.ts';
import './features.ts';

export { App } from './app/index.ts';
export { BUILD, hostOutdated, installTapRescue, parseBuild } from './boot/index.ts';
export { installHaptics } from './controls/index.ts';
export { QuickOpenRoot as QuickMd, QuickOpenRoot as QuickOpen } from './quick-open/index.ts';

// At once, so that the first thing painted already has the chosen look.
installAppearance();
