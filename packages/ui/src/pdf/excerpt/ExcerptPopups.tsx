/*
 * Shows a small toolbar beside a text selection or a drawn area, as the reader's store says. For a
 * selection, choosing a colour makes the excerpt at once; for an area it only stores the colour,
 * and a separate button makes the excerpt. Both cases share one popup, which measures itself and
 * finds a place within the visible part of the pages. Closing it sets the matching store entry to
 * null.
 */
import { tx } from '@lumivane/core/i18n';
import { Crop, NotebookPen, ScanText } from 'lucide-react';
import { type ReactNode, type SyntheticEvent, useLayoutEffect, useRef } from 'react';
import { CARD_COLORS } from '../../appearance/index.ts';
import { IconButton, useOutsideClick } from '../../controls/index.ts';
import { useReader, useReaderState } from '../reader/reader.ts';
import { excerptArea, excerptSelection, lastColor } from './make-cards.ts';
import { useRecognition } from './recognition.ts';

/** What a selected text or a drawn area offers, each beside its place. */
export function ExcerptPopups() {
  const reader = useReader();
  const selection = useReaderState((state) => state.selectionPopup);
  const area = useReaderState((state) => state.areaPopup);
  const latest = lastColor.use();
  const canRead = useRecognition();
  // A selection goes before an area when both are set. The key is the place, so a popup for
  // another place is mounted anew.
  if (selection)
    return (
      <Popup
        key={`${selection.x} ${selection.y}`}
        {...selection}
        onClose={() => reader.store.setState({ selectionPopup: null })}
      >
        <Colors onChoose={(color) => void excerptSelection(reader, color)} />
        <IconButton label={tx('摘录并写笔记')} onClick={() => void excerptSelection(reader, latest, true)}>
          <NotebookPen size={16} aria-hidden />
        </IconButton>
      </Popup>
    );
  if (!area) return null;
  // Choosing a colour copies the area with the same x and y, so the key holds and the popup stays
  // mounted.
  return (
    <Popup key={`${area.x} ${area.y}`} {...area} onClose={() => reader.store.setState({ areaPopup: null })}>
      <Colors
        chosen={area.color ?? 'blue'}
        onChoose={(color) => reader.store.setState({ areaPopup: { ...area, color } })}
      />
      <button type="button" className="btn p" onClick={() => void excerptArea(reader, area)}>
        <Crop size={15} aria-hidden />
        {tx('摘录图片')}
      </button>
      {canRead && (
        <button type="button" className="btn s" onClick={() => void excerptArea(reader, area, true)}>
          <ScanText size={15} aria-hidden />
          {tx('识别文字')}
        </button>
      )}
    </Popup>
  );
}

/**
 * Without `chosen` the swatches are plain buttons: `aria-pressed` is left out instead of being
 * false.
 */
function Colors({ chosen, onChoose }: { chosen?: string; onChoose: (color: string) => void }) {
  return CARD_COLORS.map(({ name, label, swatch }) => (
    <button
      key={name}
      type="button"
      className="pdf-color"
      title={label()}
      aria-label={label()}
      aria-pressed={chosen === undefined ? undefined : chosen === name}
      style={{ background: swatch }}
      onClick={() => onChoose(name)}
    />
  ));
}

const keep = (event: SyntheticEvent) => event.stopPropagation();

/**
 * Pixels between the popup and what it belongs to, then between the popup and the edges of the
 * view.
 */
const GAP = 10;
const EDGE = 8;

interface PopupProps {
  /**
   * In window pixels, as is y; the popup is centred on it where the view leaves room.
   */
  x: number;
  /** The upper edge of what it belongs to, and the lower one when it may also stand below. */
  y: number;
  bottom?: number;
  onClose: () => void;
  children: ReactNode;
}

/** Lies in the column of pages, so that it moves with them, and opens inside the view. */
function Popup({ x, y, bottom, onClose, children }: PopupProps) {
  const { column, view } = useReader();
  const popup = useRef<HTMLDivElement>(null);
  useOutsideClick(popup, true, onClose);
  // A layout effect, because the size is known only once the popup is in the page, and it must be
  // placed before the browser paints.
  useLayoutEffect(() => {
    const [frame, room] = [column.current, view.current].map((element) => element?.getBoundingClientRect());
    const element = popup.current;
    if (!frame || !room || !element) return;
    const { offsetWidth: width, offsetHeight: height } = element;
    const [first, last] = [room.top + EDGE, room.bottom - EDGE - height];
    const above = y - height - GAP;
    const below = bottom === undefined ? last : bottom + GAP;
    // Above is preferred. In a view from 100 to 700, a popup 40 high has its top between 108 and
    // 652. With y 120 and bottom 300, above would be 70, so it goes below at 310. With bottom 660,
    // below would be 670, which is too low as well, so it stays at 108.
    const top = above < first && below <= last ? below : Math.max(first, Math.min(above, last));
    // The left limit is applied last, so a popup wider than the view keeps its left edge visible.
    const left = Math.max(room.left + EDGE, Math.min(x - width / 2, room.right - EDGE - width));
    // Window coordinates become offsets from the column's corner, which stay right while the
    // column scrolls.
    element.style.left = `${left - frame.left}px`;
    element.style.top = `${top - frame.top}px`;
  }, [x, y, bottom, column, view]);
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: only keeps presses from the page below
    <div ref={popup} className="pdf-popup" role="toolbar" aria-label={tx('摘录')} onClick={keep}>
      {children}
    </div>
  );
}
