import { tx } from '@lumivane/core/i18n';
import { type PointerEvent, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import { cleanErrorText, useAppStore } from '../../../frame/app/index.ts';
import { useLayer } from '../../../kit/controls/index.ts';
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
  const start = useRef<{ x: number; y: number } | null>(null);
  const [box, setBox] = useState<DOMRect | null>(null);
  const [pending, setPending] = useState<(InkCapture & { screen: DOMRect }) | null>(null);
  useLayer(cover, true, onEnd, false);

  const boxTo = ({ clientX, clientY }: PointerEvent) => {
    const { x, y } = start.current!;
    return new DOMRect(Math.min(x, clientX), Math.min(y, clientY), Math.abs(clientX - x), Math.abs(clientY - y));
  };
  const drop = () => {
    start.current = null;
    setBox(null);
  };
  const make = (captured: InkCapture, pick: InkPick) => {
    onEnd();
    void makeInkCard(set, path, captured, pick);
  };
  const finish = async (screen: DOMRect) => {
    const { platform, showToast } = useAppStore.getState();
    drop();
    if (screen.width < LEAST || screen.height < LEAST) return;
    const captured = await capture(screen).catch((error) => showToast(cleanErrorText(error)));
    if (!captured) return;
    if (platform?.ai && captured.png) setPending({ ...captured, screen });
    else make(captured, { recognize: false });
  };
  return (
    <>
      <div
        ref={cover}
        className="ink-area"
        onPointerDown={(event) => {
          if (event.button !== 0 || !event.isPrimary) return;
          event.currentTarget.setPointerCapture(event.pointerId);
          start.current = { x: event.clientX, y: event.clientY };
        }}
        onPointerMove={(event) => start.current && setBox(boxTo(event))}
        onPointerUp={(event) => start.current && void finish(boxTo(event))}
        onPointerCancel={drop}
      />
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
