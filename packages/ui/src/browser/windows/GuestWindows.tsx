/*
 * Shows guest pages in floating windows that can be dragged by their header. The page objects live
 * in a module-wide map by guest number, so a window that mounts again finds the same page. Closing
 * by button or key first asks the page whether it may be left; then the page is closed, its entry
 * removed and the owner told. The stored place may lie outside the screen, as it is limited only
 * when drawn.
 */
import './windows.css';
import type { GuestWindow } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { X } from 'lucide-react';
import { type PointerEvent, useEffect, useRef, useState } from 'react';
import { useStore } from 'zustand';
import { useAppStore } from '../../frame/app/index.ts';
import { IconButton, isComposing, mayTakeFocus } from '../../kit/controls/index.ts';
import { followDrag } from '../../kit/drag/index.ts';
import { matchShortcut } from '../../kit/shortcuts/index.ts';
import { isWebAddress } from '../addresses/index.ts';
import { createGuestPage, type GuestPage, GuestView } from '../guest/index.ts';
import { SignInBar } from '../sign-in/index.ts';

/**
 * Added to the guest's height, so that the page itself keeps the height it asked for.
 */
const HEADER = 38;
/**
 * For a width of 500, the left edge may go from 8px to 100vw - 508px. If the screen is too small
 * for both limits, CSS lets the lower one win, so the window's start stays in view.
 */
const MARGIN = 8;
/**
 * Moves later windows down and to the right: the third one, with order 2, by 48 pixels.
 */
const STAGGER = 24;

const pages = new Map<number, GuestPage>();

/** Keeps a box of this length inside the window, also when that is resized. */
const within = (wanted: number, length: number, whole: string) =>
  `clamp(${MARGIN}px, ${wanted}px, ${whole} - ${length + MARGIN}px)`;

function FloatingWindow({
  guest,
  title,
  width,
  height,
  isPopup,
  order,
  onGone,
}: GuestWindow & { order: number; onGone(): void }) {
  function close(): void {
    pages.get(guest)?.close();
    pages.delete(guest);
    onGone();
  }
  const [page] = useState(() => {
    const { guests } = useAppStore.getState().platform!;
    // The map is asked first, so that a repeated mount does not create a second page for one
    // guest.
    if (!pages.has(guest)) pages.set(guest, createGuestPage(guests!, { id: guest, onClosed: close }));
    return pages.get(guest)!;
  });
  const leave = async () => (await page.mayLeave()) && close();
  const { url, loading } = useStore(page.store);
  const [place, setPlace] = useState({
    x: (innerWidth - width) / 2 + order * STAGGER,
    y: (innerHeight - height - HEADER) / 2 + order * STAGGER,
  });
  const view = useRef<{ focus(): void }>(null);
  // Runs once, on mount, and leaves the focus alone when it may not be taken.
  useEffect(() => void (mayTakeFocus() && view.current?.focus()), []);

  function take(press: PointerEvent<HTMLElement>): void {
    const { button, target, currentTarget: element, clientX, clientY } = press;
    // A press on the close button must stay a click and not begin a drag.
    if (button !== 0 || (target as Element).closest('button')) return;
    // Starts from the place as drawn, not as stored: a window held back at the edge would
    // otherwise leap when dragged.
    const { left, top } = element.getBoundingClientRect();
    followDrag(press, {
      element,
      move: (event) => setPlace({ x: left + event.clientX - clientX, y: top + event.clientY - clientY }),
      // `place` is still the value from when the press began, so cancelling puts the window back.
      cancel: () => setPlace(place),
    });
  }
  return (
    <section
      className="web-window"
      role="dialog"
      aria-label={title}
      style={{
        ...{ width, height: height + HEADER },
        ...{ left: within(place.x, width, '100vw'), top: within(place.y, height + HEADER, '100vh') },
      }}
      onKeyDownCapture={(event) => {
        // Escape closes popups, but not while an input method is composing, where it belongs to
        // that. Handling the key in the capture phase keeps it from the elements inside.
        const isEscape = isPopup && event.key === 'Escape' && !isComposing(event);
        if (!isEscape && !matchShortcut(event.nativeEvent, 'web.closeTab')) return;
        event.preventDefault();
        event.stopPropagation();
        void leave();
      }}
    >
      <header onPointerDown={take}>
        <strong>{title}</strong>
        <span title={url}>
          <bdi>{isWebAddress(url) && new URL(url).origin}</bdi>
        </span>
        <IconButton label={tx('关闭')} onClick={leave}>
          <X size={16} aria-hidden />
        </IconButton>
      </header>
      <SignInBar url={url} loading={loading} open={page.load} />
      <GuestView ref={view} page={page} />
    </section>
  );
}

/** Sign-in popups and the pages of extensions, each in a small window above whatever shows. */
export const GuestWindows = ({ windows, onGone }: { windows: GuestWindow[]; onGone(guest: number): void }) =>
  windows.map((each, order) => (
    <FloatingWindow key={each.guest} {...each} order={order} onGone={() => onGone(each.guest)} />
  ));
