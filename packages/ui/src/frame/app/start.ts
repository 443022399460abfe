import {
  installAppearance,
  installFontLoader,
  installWindowsFontFaces,
  isNarrow,
  probeHighlightSupport,
  setAppearancePlatform,
} from '../../kit/appearance/index.ts';
import {
  followComposing,
  installMenuClamp,
  installMenuFitting,
  installSelectSheets,
} from '../../kit/controls/index.ts';
import { installGlass } from '../../kit/glass/index.ts';
import type { Platform } from '../../kit/platform/index.ts';
import type { AppMode, AppState } from './app-state.ts';
import { useAppStore } from './app-store.ts';
import { installErrorNotices } from './error-notices.ts';
import { keepFocusInPage } from './focus-keeper.ts';
import { installGlobalKeys } from './global-keys.ts';
import { availableModes, resumeMode, switchMode } from './modes.ts';
import { readLibrary } from './opening/open-library.ts';
import { rememberPlaces } from './opening/restore-screen.ts';
import { keepPanelsBeside } from './panel-room.ts';
import { markShell, markTyping } from './shell-marks.ts';
import { runStartSteps } from './start-steps.ts';
import { runUndo } from './undo/run-undo.ts';
import { loadView, viewsFor } from './views.ts';
import { closeTabOrWindow } from './window-actions.ts';

const LATER = 15_000;
/** Milliseconds that a phone's frame waits at most for its contents. */
const PATIENCE = 300;

const wait = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

/** What every page needs once, in this order. */
const installers = [
  installMenuClamp,
  installMenuFitting,
  installFontLoader,
  installErrorNotices,
  followComposing,
  installGlass,
];

/** The mode of a phone's page, for as long as its tab is open. */
const TAB_MODE = 'kq:tab-mode';

/**
 * A phone that is connected to a computer starts with the conversations there. A page that is loaded again stays with its
 * bots, and one that had to renew itself, as after minutes without a line, also with the book that was open.
 */
function startPhone(platform: Platform): void {
  const app = useAppStore.getState();
  const isOffered = (mode: AppMode) => availableModes(app).some(({ id }) => id === mode);
  const { phoneNav, renewed } = platform.viaRemote ?? {};
  const staysWith = (['bot', ...(renewed ? ['reading'] : [])] as AppMode[]).find(
    (mode) => phoneNav === undefined && sessionStorage.getItem(TAB_MODE) === mode && isOffered(mode),
  );
  const first = staysWith ?? 'zarize';
  if (isOffered(first) && app.mode !== first) switchMode(first);
  app.patch({ screen: 'library', ...(isNarrow() && { sidebarOpen: false }) });
  if (useAppStore.getState().mode !== 'zarize') readLibrary();
}

/**
 * Brings the window's frame to life: look, page-wide services, keys and menu, then the library and its last place.
 * `show` puts the frame on the page. Gives the function that takes it all down again.
 */
export function startFrame(platform: Platform, show: (onShown: () => void) => void): () => void {
  const ends: (() => void)[] = [];
  let stopped = false;

  ends.push(markShell(platform));
  if (platform.shell === 'desktop' && platform.os === 'win') installWindowsFontFaces();
  installAppearance();
  setAppearancePlatform(platform);
  for (const install of installers) install();
  if (platform.shell === 'mobile') {
    installSelectSheets();
    ends.push(markTyping());
  }
  ends.push(...runStartSteps('start', platform));
  ends.push(installGlobalKeys(), keepFocusInPage(), rememberPlaces());
  ends.push(keepPanelsBeside());
  if (platform.shell === 'desktop') ends.push(resumeMode(platform));
  const offMenu = platform.onMenu?.((command) => {
    if (command === 'undo' || command === 'redo') void runUndo(command === 'redo');
    else if (command === 'close') closeTabOrWindow();
  });
  if (offMenu) ends.push(offMenu);

  const open = async () => {
    await useAppStore.getState().init(platform);
    if (stopped) return;
    if (platform.viaRemote) {
      startPhone(platform);
      const remember = (now: AppState, before: AppState) =>
        now.mode !== before.mode && sessionStorage.setItem(TAB_MODE, now.mode);
      ends.push(useAppStore.subscribe(remember));
      const [first] = viewsFor('main', useAppStore.getState());
      if (first) await loadView('main', first.id).catch(() => {});
      if (stopped) return;
      // The first frame then has the view's contents at once. An empty one before it would cost as much again.
      await Promise.race([first?.prepare?.().catch(() => {}), wait(PATIENCE)]);
      if (stopped) return;
    }
    show(() => {
      if (stopped) return;
      ends.push(...runStartSteps('ready', platform));
      setTimeout(probeHighlightSupport);
      const timer = setTimeout(() => ends.push(...runStartSteps('later', platform)), LATER);
      ends.push(() => clearTimeout(timer));
    });
  };
  void open();

  return () => {
    stopped = true;
    for (const end of ends.splice(0)) end();
  };
}
