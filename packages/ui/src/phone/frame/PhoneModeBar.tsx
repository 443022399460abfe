/*
 * Draws the row of mode buttons on the phone layout. The modes come from the surrounding phone app
 * when it supplies a `phoneNav`, else from those available in this page. A tap goes the same way:
 * to the app's `select`, or to a mode switch here.
 */
import { tx } from '@lumivane/core/i18n';
import { BookOpen, Bot, Globe, MessagesSquare, Music } from 'lucide-react';
import { useShallow } from 'zustand/react/shallow';
import { useBotsHere } from '../../bots/presence.ts';
import { type AppMode, availableModes, type Icon, switchMode, useAppStore } from '../../frame/app/index.ts';
import { currentPlace } from '../../frame/history/index.ts';

interface BarMode {
  id: string;
  label: string;
  icon: Icon;
}

/** What the phone app can show, whether this page has it or not. */
const catalogue = (): BarMode[] => [
  { id: 'reading', label: tx('阅读'), icon: BookOpen },
  { id: 'zarize', label: 'Zarize', icon: MessagesSquare },
  { id: 'browser', label: tx('浏览器'), icon: Globe },
  { id: 'bot', label: tx('Bot⟨模式⟩'), icon: Bot },
  { id: 'music', label: tx('音乐'), icon: Music },
];

/** The phone layout's modes, at the foot of the page. */
export function PhoneModeBar() {
  const phoneNav = useAppStore((app) => app.platform?.viaRemote?.phoneNav);
  // Compares the list by its elements, so an equal list in a new array causes no new render.
  const here = useAppStore(useShallow(availableModes));
  // Off the library screen the bar marks `reading`, whatever the stored mode is.
  const current = useAppStore((app) => (app.screen === 'library' ? app.mode : 'reading'));
  const offered: readonly string[] = phoneNav?.modes ?? here.map(({ id }) => id);
  // Filtering the catalogue keeps its order and drops ids it doesn't know, whatever order they
  // were offered in.
  const modes = catalogue().filter(({ id }) => offered.includes(id));
  if (modes.length < 2) return null;

  const choose = (id: string) => {
    // The app navigates by itself, so this page's own mode and sidebar stay as they are.
    if (phoneNav) {
      phoneNav.select(id);
      return;
    }
    switchMode(id as AppMode);
    // Without an open conversation there is nothing to see but the list of bots.
    const showsList = id === 'bot' && useBotsHere.getState().here && currentPlace('bot') === null;
    // Set on each switch, so choosing another mode also closes a sidebar left open.
    useAppStore.getState().patch({ sidebarOpen: showsList });
  };
  return (
    <nav className="phone-modes" aria-label={tx('模式')}>
      {modes.map(({ id, label, icon: ModeIcon }) => (
        <button
          key={id}
          type="button"
          data-mode-id={id}
          title={label}
          aria-label={label}
          aria-current={id === current ? 'page' : undefined}
          onClick={() => choose(id)}
        >
          <ModeIcon size={24} strokeWidth={id === current ? 2.6 : 1.8} aria-hidden />
        </button>
      ))}
    </nav>
  );
}
