/*
 * Puts a page's canvas on the screen and connects it with the window. Input goes to the page
 * through `forwardInput`; news from the page comes back through `onNews` to `hear`, which moves
 * the cursor and the hidden field, opens menus and pickers, or fills the clipboard. The page's
 * store decides what lies over the canvas, a problem or a question, and whether the view is full
 * screen. `pointer` is shared: the input side writes it, and `hear` places menus by it.
 */
import './guest.css';
import type { GuestNews, GuestTarget } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { type Ref, useEffect, useEffectEvent, useImperativeHandle, useLayoutEffect, useRef, useState } from 'react';
import { useStore } from 'zustand';
import { isWholePage, type MenuItem, PopupMenu } from '../../kit/controls/index.ts';
import { forwardInput } from './input.ts';
import { contextItems, listItems, openPicker } from './menus.ts';
import { Problem, Question } from './notices.tsx';
import type { GuestPage } from './page.ts';
import { followRoom } from './room.ts';

export interface GuestViewProps {
  page: GuestPage;
  /** What this place adds to the page's context menu. */
  menuItems?(target: GuestTarget): MenuItem[];
  ref?: Ref<{ focus(): void }>;
}

function writeClipboard({ text, html }: { text: string; html: string }): void {
  const item = new ClipboardItem({ 'text/plain': text, ...(html && { 'text/html': html }) });
  navigator.clipboard.write([item]).catch(console.error);
}

/**
 * Shows a page in all the room of its parent; a page has one view at a time. Whatever else may lie above it needs the
 * role of a menu, dialog, list box, tooltip, status or alert, or the attribute `data-floating`.
 */
export function GuestView({ page, menuItems, ref }: GuestViewProps) {
  const state = useStore(page.store);
  const { id, question, fullScreen } = state;
  const whole = useRef<HTMLDivElement>(null);
  const screen = useRef<HTMLDivElement>(null);
  const field = useRef<HTMLTextAreaElement>(null);
  // One mutable point for the life of the view: moves change it in place and so cause no render.
  const [pointer] = useState(() => new DOMPoint());
  const [menu, setMenu] = useState<{ x: number; y: number; items: MenuItem[] }>();
  const hasProblem = state.crashed || Boolean(state.error || state.failure);
  useImperativeHandle(ref, () => ({ focus: () => field.current?.focus({ preventScroll: true }) }), []);

  // Sees the newest `menuItems` without being a dependency, so a new function from the parent does
  // not detach the canvas and the input.
  const hear = useEffectEvent((news: GuestNews) => {
    const view = screen.current!;
    const openMenu = (at: { x: number; y: number }, items: MenuItem[]) => {
      const { left, top } = view.getBoundingClientRect();
      setMenu({ x: left + at.x, y: top + at.y, items });
    };
    if ('hover' in news) {
      view.style.cursor = news.hover.cursor;
      view.title = news.hover.tooltip || news.hover.link;
    } else if ('caret' in news) {
      // An input method shows its candidates beside the field.
      const { x, y } = news.caret ?? pointer;
      // The field sits 16 pixels above the reported place, but not beyond the view's top or left
      // edge: a caret at y 10 gives 0.
      field.current!.style.translate = `${Math.max(0, x)}px ${Math.max(0, y - 16)}px`;
    } else if ('menu' in news) openMenu(pointer, contextItems(page, news.menu, menuItems?.(news.menu) ?? []));
    else if ('list' in news) openMenu(news.at ?? pointer, listItems(page, news.list));
    else if ('picker' in news) openPicker(page, view, news.picker, news.at ?? pointer);
    else if ('copied' in news) writeClipboard(news.copied);
  });

  // Runs before the effect that calls `page.show`, so the canvas is attached by then. On a change
  // of page the cleanup stops the input and the news, takes the old canvas away, and closes a menu
  // whose items belong to the old page.
  useLayoutEffect(() => {
    screen.current!.append(page.canvas);
    const { crashed, failure } = page.store.getState();
    if (!crashed && !failure) void page.ready();
    const stops = [forwardInput(page, screen.current!, field.current!, pointer), page.onNews((news) => hear(news))];
    return () => {
      for (const stop of stops) stop();
      page.canvas.remove();
      setMenu(undefined);
    };
  }, [page, pointer]);

  useLayoutEffect(() => {
    if (id !== null && !hasProblem) return followRoom(screen.current!, (room) => page.show(id, room));
  }, [page, id, hasProblem]);

  useEffect(() => {
    if (!fullScreen) return;
    const element = whole.current!;
    const leave = () => void page.input({ leaveFullScreen: true });
    const onChange = () => document.fullscreenElement !== element && leave();
    element.requestFullscreen().catch(leave);
    document.addEventListener('fullscreenchange', onChange);
    return () => {
      // The listener goes first, so that the exit on the next line is not taken for the user
      // leaving full screen.
      document.removeEventListener('fullscreenchange', onChange);
      if (document.fullscreenElement === element) void document.exitFullscreen();
    };
  }, [page, fullScreen]);

  // As a boolean it stays true from one question to the next, so the focus goes back to the page's
  // field after the last one and not in between.
  const isAsking = question !== null;
  useEffect(() => {
    if (!isAsking) return;
    return () => {
      if (isWholePage(document.activeElement)) field.current?.focus({ preventScroll: true });
    };
  }, [isAsking]);

  return (
    <div ref={whole} className="guest">
      <div ref={screen} className="guest-screen" />
      <textarea ref={field} className="guest-keys" aria-label={tx('网页')} autoComplete="off" spellCheck={false} />
      {hasProblem && <Problem page={page} state={state} />}
      {question && <Question key={question.kind + question.message} page={page} question={question} />}
      {menu && (
        <PopupMenu
          {...menu}
          className="guest-menu"
          within={document.fullscreenElement}
          onClose={() => setMenu(undefined)}
        />
      )}
    </div>
  );
}
