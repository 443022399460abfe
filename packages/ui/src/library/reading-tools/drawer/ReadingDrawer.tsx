/*
 * Renders a side panel with a tab switch, a close button and whatever panels the parent passes in.
 * The parent owns the chosen tab and the open state; the drawer only reports changes through its
 * callbacks, and handles focus itself when it unmounts.
 */
import { tx } from '@lumivane/core/i18n';
import { X } from 'lucide-react';
import { type ReactNode, type SyntheticEvent, useEffect, useRef, useState } from 'react';
import { IconButton, isWholePage, Segments, useOutsideClick } from '../../../kit/controls/index.ts';

export type DrawerTab = 'contents' | 'search';

interface ReadingDrawerProps {
  tab: DrawerTab;
  onTab: (tab: DrawerTab) => void;
  onClose: () => void;
  /** Both panels: they stay built, so that a search outlives a look at the contents. */
  children: ReactNode;
}

/**
 * Stops presses at the drawer, so that press handlers of React ancestors don't also act on them.
 */
const keep = (event: SyntheticEvent) => event.stopPropagation();

/** Contents and search beside what is read. */
export function ReadingDrawer({ tab, onTab, onClose, children }: ReadingDrawerProps) {
  const drawer = useRef<HTMLElement>(null);
  useOutsideClick(drawer, true, onClose, true, { belonging: '.read-tools', around: '.read-body', covers: false });
  // Read during the first render, because effects of the children run before this component's own
  // and may already have moved the focus.
  const [former] = useState(() => document.activeElement);
  useEffect(
    () => () => {
      // Removing a focused element drops the focus to the body. The `instanceof` test also covers
      // a null `former`, and `preventScroll` keeps the reading position.
      if (isWholePage(document.activeElement) && former instanceof HTMLElement) former.focus({ preventScroll: true });
    },
    [former],
  );
  const tabs = [
    { value: 'contents' as const, label: tx('目录') },
    { value: 'search' as const, label: tx('搜索') },
  ];
  return (
    <aside ref={drawer} className="read-drawer" aria-label={tx('目录 / 大纲')} onMouseDown={keep} onPointerDown={keep}>
      <header>
        <Segments label={tx('目录 / 大纲')} value={tab} options={tabs} onChange={onTab} />
        <IconButton label={tx('关闭（Esc）')} onClick={onClose}>
          <X size={16} aria-hidden />
        </IconButton>
      </header>
      {children}
    </aside>
  );
}
