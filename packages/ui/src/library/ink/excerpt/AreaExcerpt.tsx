/*
 * Turns a drag over the parent element into a rectangle in window pixels, hands it to the caller's
 * `capture`, and makes a card from what comes back. The press fixes one corner, each move redraws
 * the box, and the release runs `finish`. That either makes a picture card at once or opens the
 * popup that asks what to do. Both ways end in `make`, which ends area mode before the card is
 * stored.
 */
import { tx } from '@lumivane/core/i18n';
import { type PointerEvent, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import { cleanErrorText, useAppStore } from '../../../frame/app/index.ts';
import { useLayer } from '../../../kit/controls/index.ts';
import { followDrag } from '../../../kit/drag/index.ts';
import { type InkCapture, type InkPick, makeInkCard } from './capture.ts';
import { AreaBox, InkBoxPopup } from './InkBoxPopup.tsx';

/** A smaller box, in pixels, was not meant. */
const LEAST = 4;

interface AreaExcerptProps {
  set: string;
  path: string;
  capture: (box: DOMRect) => Promise<InkCapture | null>;
  onEnd: () => void;
}

/** Area mode: lies over its positioned parent, where a drag draws a box that becomes a card. */
export function AreaExcerpt({ set, path, capture, onEnd }: AreaExcerptProps) {
  const cover = useRef<HTMLDivElement>(null);
  const [box, setBox] = useState<DOMRect | null>(null);
  const [pending, setPending] = useState<(InkCapture & { screen: DOMRect }) | null>(null);
  useLayer(cover, true, onEnd, false);

  const make = (captured: InkCapture, pick: InkPick) => {
    onEnd();
    void makeInkCard(set, path, captured, pick);
  };
  const finish = async (screen: DOMRect) => {
    const { platform, showToast } = useAppStore.getState();
    setBox(null);
    // A plain click or a tiny drag stops here without calling `onEnd`, so the mode stays on and
    // another box can be drawn.
    if (screen.width < LEAST || screen.height < LEAST) return;
    const captured = await capture(screen).catch((error) => showToast(cleanErrorText(error)));
    if (!captured) return;
    // The question needs both an AI platform and a picture to read. A box with text boxes only has
    // no `png`, so it becomes a card straight away.
    if (platform?.ai && captured.png) setPending({ ...captured, screen });
    else make(captured, { recognize: false });
  };
  function draw(press: PointerEvent<HTMLElement>): void {
    if (press.button !== 0 || !press.isPrimary) return;
    const { clientX: x, clientY: y } = press;
    // The minimum and the absolute difference let the drag go in any direction: a press at (300,
    // 200) released at (100, 260) gives left 100, top 200, width 200, height 60.
    const boxTo = ({ clientX, clientY }: MouseEvent) =>
      new DOMRect(Math.min(x, clientX), Math.min(y, clientY), Math.abs(clientX - x), Math.abs(clientY - y));
    followDrag(press, {
      element: press.currentTarget,
      move: (event) => setBox(boxTo(event)),
      done: (event) => void finish(boxTo(event)),
      cancel: () => setBox(null),
    });
  }
  return (
    <>
      <div ref={cover} className="ink-area" onPointerDown={draw} />
      {box && createPortal(<AreaBox box={box} />, document.body)}
      {pending && <InkBoxPopup pending={pending} onPick={(pick) => (pick ? make(pending, pick) : setPending(null))} />}
    </>
  );
}

export function AreaHint() {
  const touch = matchMedia('(pointer: coarse)').matches;
  return (
    <div className="ink-tools" role="status">
      <span className="ink-group ink-hint">
        {touch ? tx('拖出要摘录的区域 · 再点框选按钮取消') : tx('拖出要摘录的区域 · Esc 取消')}
      </span>
    </div>
  );
}
