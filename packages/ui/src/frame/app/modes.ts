import { tx } from '@lumivane/core/i18n';
import { BookOpen } from 'lucide-react';
import { typeAhead, type Writing } from '../../kit/controls/index.ts';
import type { Platform } from '../../kit/platform/index.ts';
import { preference } from '../../kit/preferences/index.ts';
import type { AppMode, AppState, Screen } from './app-state.ts';
import { useAppStore } from './app-store.ts';
import { isOffered, type Registered, registered } from './feature-failures.ts';
import { readLibrary } from './opening/open-library.ts';
import { leaveField } from './saving/unsaved.ts';
import type { Icon } from './views.ts';

/** A mode that the window can be switched to. */
export interface ModeEntry {
  id: AppMode;
  label: () => string;
  icon: Icon;
  /** Whether it is offered now; always when left out. */
  when?: (app: AppState) => boolean;
  /** Which text field its screen begins in, if any. */
  writes?: () => Writing | undefined;
}

const ORDER: readonly AppMode[] = ['reading', 'zarize', 'browser', 'bot', 'music'];
const modes = new Map<AppMode, Registered<ModeEntry>>();
registerMode({ id: 'reading', label: () => tx('阅读'), icon: BookOpen });

/** Offers a mode. Its screens are registered as views of the place `main`. */
export function registerMode(mode: ModeEntry): void {
  modes.set(mode.id, registered(mode));
}

export const availableModes = (app: AppState): ModeEntry[] =>
  ORDER.flatMap((id) => modes.get(id) ?? []).filter((mode) => isOffered(mode, app));

let readingScreen: Screen = 'library';
/** Sets the screen that the reading mode returns to. */
export function rememberReadingScreen(screen: Screen): void {
  readingScreen = screen;
}

export function setAppMode(mode: AppMode): void {
  const isOther = mode !== useAppStore.getState().mode;
  if (isOther) leaveField();
  useAppStore.setState({ mode });
  if (isOther) typeAhead(modes.get(mode)?.writes?.());
  if (mode === 'reading') readLibrary();
}

const lastMode = preference<string>('last-mode', 'reading');

/** Returns to the mode of the last visit, and remembers it from now on. Gives the function that ends this. */
export function resumeMode(platform: Platform): () => void {
  const find = (app: AppState) => availableModes(app).find(({ id }) => id === lastMode.get());
  const last = find({ ...useAppStore.getState(), platform });
  if (last) useAppStore.setState({ mode: last.id });
  typeAhead(last?.writes?.());
  // Some modes are offered a moment later, when the main process has told of them. Whoever has begun elsewhere stays.
  const waiting = new AbortController();
  const stop = () => waiting.abort();
  if (last) stop();
  for (const act of ['pointerdown', 'keydown'])
    window.addEventListener(act, stop, { capture: true, signal: waiting.signal });
  const end = useAppStore.subscribe((now, before) => {
    if (now.mode !== before.mode) {
      stop();
      lastMode.set(now.mode);
    } else if (!waiting.signal.aborted && find(now)) switchMode(lastMode.get() as AppMode);
  });
  return () => {
    stop();
    end();
  };
}

/** Switches the window's mode; the mode that shows already returns to its overview. */
export function switchMode(mode: AppMode): void {
  const { mode: former, screen, set, vault, goLibrary } = useAppStore.getState();
  if (mode === former) {
    if (screen !== 'library') goLibrary();
    return;
  }
  if (former === 'reading') readingScreen = screen;
  setAppMode(mode);
  if (mode === 'reading' && readingScreen !== 'library' && set !== null && vault?.sets.has(set)) {
    useAppStore.setState({ screen: readingScreen });
  } else if (screen !== 'library') goLibrary();
}
