import { tx } from '@lumivane/core/i18n';
import { NotebookPen } from 'lucide-react';
import { type ReactNode, type RefObject, type SyntheticEvent, useEffect, useLayoutEffect, useRef } from 'react';
import { useMayDo } from '../../../frame/app/index.ts';
import { CARD_COLORS } from '../../../kit/appearance/index.ts';
import { IconButton, useOutsideClick } from '../../../kit/controls/index.ts';
import { lastColor } from './last-color.ts';

/** Where a popup belongs to, in pixels of the window. */
export interface PopupPlace {
  x: number;
  /** The upper edge of what it belongs to, and the lower one when it may also stand below. */
  y: number;
  bottom?: number;
}

interface ExcerptPopupProps extends PopupPlace {
  /** What it moves with; its positioned parent. */
  column: RefObject<HTMLElement | null>;
  /** What it has to open inside of. */
  view: RefObject<HTMLElement | null>;
  /** It belongs to the selected text, and closes when nothing is selected any more. */
  ofSelection?: boolean;
  onClose: () => void;
  children: ReactNode;
}

const keep = (event: SyntheticEvent) => event.stopPropagation();

const GAP = 10;
const EDGE = 8;

/** A press on the popup itself may clear the selection before its click arrives, so that does not count. */
function useSelectionEnd(popup: RefObject<HTMLElement | null>, active: boolean, ended: () => void): void {
  const latest = useRef(ended);
  latest.current = ended;
  useEffect(() => {
    if (!active) return;
    const listening = new AbortController();
    const options = { capture: true, signal: listening.signal };
    let pressedInside = false;
    const pressed = ({ target }: Event) => {
      pressedInside = popup.current?.contains(target as Node) ?? false;
    };
    const changed = () => {
      if (!pressedInside && getSelection()?.isCollapsed !== false) latest.current();
    };
    document.addEventListener('pointerdown', pressed, options);
    document.addEventListener('selectionchange', changed, options);
    changed();
    return () => listening.abort();
  }, [popup, active]);
}

/** Tab leads from the text straight into the popup, and the text has the keys again when that closes. */
function useKeysFrom(view: RefObject<HTMLElement | null>, popup: RefObject<HTMLElement | null>): void {
  useLayoutEffect(() => {
    const [text, element] = [view.current, popup.current];
    if (!text || !element) return;
    const enter = (event: KeyboardEvent) => {
      if (event.key !== 'Tab' || event.shiftKey || event.target !== text) return;
      event.preventDefault();
      element.querySelector('button')?.focus();
    };
    text.addEventListener('keydown', enter);
    return () => {
      text.removeEventListener('keydown', enter);
      if (element.contains(document.activeElement)) text.focus({ preventScroll: true });
    };
  }, [view, popup]);
}

/** What can be made of something in a source, beside it. */
export function ExcerptPopup({
  x,
  y,
  bottom,
  column,
  view,
  ofSelection = false,
  onClose,
  children,
}: ExcerptPopupProps) {
  const popup = useRef<HTMLDivElement>(null);
  const mayWrite = useMayDo('operate');
  useOutsideClick(popup, true, onClose, true, { covers: false });
  useSelectionEnd(popup, ofSelection, onClose);
  useKeysFrom(view, popup);
  useLayoutEffect(() => {
    const [frame, room] = [column.current, view.current].map((element) => element?.getBoundingClientRect());
    const element = popup.current;
    if (!frame || !room || !element) return;
    // Without the scroll bar.
    const right = room.left + view.current!.clientWidth;
    element.style.maxWidth = `${right - room.left - 2 * EDGE}px`;
    const { offsetWidth: width, offsetHeight: height } = element;
    const [first, last] = [room.top + EDGE, room.bottom - EDGE - height];
    const above = y - height - GAP;
    const below = bottom === undefined ? last : bottom + GAP;
    const top = above < first && below <= last ? below : Math.max(first, Math.min(above, last));
    const left = Math.max(room.left + EDGE, Math.min(x - width / 2, right - EDGE - width));
    element.style.left = `${left - frame.left}px`;
    element.style.top = `${top - frame.top}px`;
  }, [x, y, bottom, column, view]);
  // Who may only look can make nothing of a text.
  if (ofSelection && !mayWrite) return null;
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: only keeps presses from the page below
    <div ref={popup} className="excerpt-popup" role="toolbar" aria-label={tx('摘录')} data-floating onClick={keep}>
      {children}
    </div>
  );
}

/** The colours that a card can get, one button each, which makes it. */
export function ExcerptColors({ onChoose }: { onChoose: (color: string) => void }) {
  return CARD_COLORS.map(({ name, label, swatch }) => (
    <button
      key={name}
      type="button"
      className="excerpt-color"
      title={label()}
      aria-label={label()}
      style={{ background: swatch }}
      onClick={() => onChoose(name)}
    />
  ));
}

/** A card of any colour, or one of the last colour whose note is written at once. */
export function ExcerptChoices({ onExcerpt }: { onExcerpt: (color: string, withNote: boolean) => void }) {
  return (
    <>
      <ExcerptColors onChoose={(color) => onExcerpt(color, false)} />
      <IconButton label={tx('摘录并写笔记')} onClick={() => onExcerpt(lastColor.get(), true)}>
        <NotebookPen size={16} aria-hidden />
      </IconButton>
    </>
  );
}
