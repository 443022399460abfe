/*
 * Shows the picture held by the open-image store over the whole page, in a portal on the body, and
 * zooms or moves it by wheel, pointers, keys and toolbar. Gestures compute their next view from
 * `latest`, and `move` passes it through `settled` before storing it. While `moved` is null the
 * view is derived from the sizes of picture and window, so a resize or a newly loaded size fits it
 * again. Closing empties the store, which unmounts the dialog.
 */
import { percentText, tx } from '@lumivane/core/i18n';
import { Maximize, Minus, Plus, X } from 'lucide-react';
import { type KeyboardEvent, type PointerEvent, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import { IconButton, useFocusInside, useLayer } from '../../kit/controls/index.ts';
import { imageActions } from './image-actions.tsx';
import { closeImage, useOpenImage } from './open-image.ts';
import { fitScale, type PictureView, type Size, settled, zoomedAt } from './view-geometry.ts';

/**
 * Zooming multiplies, so a step in and a step out (1.4 and 1 / 1.4) cancel out unless a limit of
 * the scale cut one short.
 */
const STEP = 1.4;
const MOVE = 80;

export default function ImageViewer() {
  const image = useOpenImage((open) => open.image);
  // The key gives a picture with another address a new Viewer, so zoom, size and ground do not
  // carry over.
  return image && createPortal(<Viewer key={image.src} image={image} />, document.body);
}

/** The ground that a transparent picture was drawn for. */
function groundOf(image: HTMLImageElement): string {
  // Starts at the image itself and climbs past fully clear backgrounds such as rgba(0, 0, 0, 0); a
  // half-clear one already counts as ground.
  for (let at: Element | null = image; at; at = at.parentElement) {
    const { backgroundColor } = getComputedStyle(at);
    if (!/^(?:transparent|rgba\(.*, 0\))$/.test(backgroundColor)) return backgroundColor;
  }
  return 'var(--card)';
}

const windowSize = (): Size => ({ width: window.innerWidth, height: window.innerHeight });

function Viewer({ image }: { image: HTMLImageElement }) {
  const box = useRef<HTMLDivElement>(null);
  // The natural size is 0 until the image has loaded; its laid-out size stands in until `onLoad`
  // corrects it.
  const [picture, setPicture] = useState<Size>({
    width: image.naturalWidth || image.width,
    height: image.naturalHeight || image.height,
  });
  const [seen, setSeen] = useState(windowSize);
  const fit = fitScale(picture, seen);
  // Until it is moved, the picture follows the window's size.
  const [moved, setMoved] = useState<PictureView | null>(null);
  // Settled again on every render, so a moved view also stays within the limits after the window
  // shrinks.
  const view = settled(moved ?? { x: 0, y: 0, scale: fit }, picture, seen);
  // Several events can arrive before the next render. Each builds on this ref, not on the rendered
  // view, so no step gets lost.
  const latest = useRef(view);
  latest.current = view;
  const [ground] = useState(() => groundOf(image));
  // The pointers now pressed, by id, each with its last place measured from the window's middle.
  const fingers = useRef(new Map<number, { x: number; y: number }>());
  const dragged = useRef(false);

  useLayer(box, true, closeImage);
  useFocusInside(box);
  useEffect(() => {
    const follow = () => setSeen(windowSize());
    window.addEventListener('resize', follow);
    return () => window.removeEventListener('resize', follow);
  }, []);

  const move = (next: PictureView) => {
    latest.current = settled(next, picture, seen);
    setMoved(latest.current);
  };
  // Views are measured from the window's middle, so events must be too: in a window 1000 wide,
  // clientX 600 becomes x 100.
  const fromMiddle = ({ clientX, clientY }: { clientX: number; clientY: number }) => ({
    x: clientX - seen.width / 2,
    y: clientY - seen.height / 2,
  });
  const zoom = (factor: number, at = { x: 0, y: 0 }) =>
    move(zoomedAt(latest.current, at, latest.current.scale * factor));

  const onWheel = (event: WheelEvent) => {
    event.preventDefault();
    // Mode 1 counts lines, taken here as 16 pixels each. The limit of 60 keeps one event to a
    // factor of about 1.27, or 1.82 with Ctrl, which browsers also set for a trackpad pinch.
    const lines = event.deltaMode === 1 ? 16 : 1;
    const step = Math.min(60, Math.max(-60, event.deltaY * lines));
    zoom(Math.exp(-step * (event.ctrlKey ? 0.01 : 0.004)), fromMiddle(event));
  };
  const wheel = useRef(onWheel);
  wheel.current = onWheel;
  // React listens for wheel events passively, where preventDefault has no effect, so the listener
  // is added by hand. It is added once and calls through the ref, which holds the handler of the
  // latest render with its current sizes.
  useLayoutEffect(() => {
    const listener = (event: WheelEvent) => wheel.current(event);
    const element = box.current;
    element?.addEventListener('wheel', listener, { passive: false });
    return () => element?.removeEventListener('wheel', listener);
  }, []);

  const onPointerMove = (event: PointerEvent) => {
    const before = fingers.current.get(event.pointerId);
    if (!before) return;
    const now = fromMiddle(event);
    const other = [...fingers.current].find(([id]) => id !== event.pointerId)?.[1];
    fingers.current.set(event.pointerId, now);
    // Remembered until the next press, so that the click which ends a drag does not close the
    // viewer.
    dragged.current ||= Math.hypot(now.x - before.x, now.y - before.y) > 0;
    const { x, y, scale } = latest.current;
    if (!other) return move({ x: x + now.x - before.x, y: y + now.y - before.y, scale });
    // The lower limit of 20 pixels keeps the ratio from jumping when the fingers nearly touch.
    // Going from 100 to 150 apart scales by 1.5.
    const span = (point: typeof now) => Math.max(20, Math.hypot(point.x - other.x, point.y - other.y));
    const middle = { x: (now.x + other.x) / 2, y: (now.y + other.y) / 2 };
    // An event moves just one finger, so the middle between the two moves half as far.
    const shift = { x: (now.x - before.x) / 2, y: (now.y - before.y) / 2 };
    move(zoomedAt({ x: x + shift.x, y: y + shift.y, scale }, middle, (scale * span(now)) / span(before)));
  };
  const onPointerEnd = (event: PointerEvent) => fingers.current.delete(event.pointerId);

  const onKeyDown = (event: KeyboardEvent) => {
    // Keys pressed here do not reach handlers further out; Escape, which has no entry below,
    // passes on.
    if (event.key !== 'Escape') event.stopPropagation();
    if (event.ctrlKey || event.metaKey || event.altKey) return;
    const { x, y, scale } = latest.current;
    const moves: Record<string, () => void> = {
      '+': () => zoom(STEP),
      '=': () => zoom(STEP),
      '-': () => zoom(1 / STEP),
      '0': () => setMoved(null),
      '1': () => move({ x, y, scale: 1 }),
      // The picture moves against the arrow, so that what lies on that side comes into sight.
      ArrowLeft: () => move({ x: x + MOVE, y, scale }),
      ArrowRight: () => move({ x: x - MOVE, y, scale }),
      ArrowUp: () => move({ x, y: y + MOVE, scale }),
      ArrowDown: () => move({ x, y: y - MOVE, scale }),
    };
    const act = moves[event.key];
    if (!act) return;
    event.preventDefault();
    act();
  };

  const name = image.alt || tx('图片');
  return (
    <div
      ref={box}
      className="image-viewer"
      role="dialog"
      aria-modal="true"
      aria-label={name}
      tabIndex={-1}
      onKeyDown={onKeyDown}
      onPointerDown={(event) => {
        // Capture sends the pointer's later events to the dialog, even from outside it. Buttons
        // are left out so that they get their own clicks.
        if (event.button !== 0 || (event.target as Element).closest('button')) return;
        event.currentTarget.setPointerCapture(event.pointerId);
        fingers.current.set(event.pointerId, fromMiddle(event));
        dragged.current = false;
      }}
      onPointerMove={onPointerMove}
      onPointerUp={onPointerEnd}
      onPointerCancel={onPointerEnd}
      onClick={({ clientX, clientY }) => {
        // After a capture the click's target may be the dialog although the picture was pressed,
        // so the topmost element at the point decides.
        const under = document.elementsFromPoint(clientX, clientY);
        if (!dragged.current && under[0] === box.current) closeImage();
      }}
      onDoubleClick={(event) => {
        if ((event.target as Element).closest('button')) return;
        // From the fitted view it goes to full size or twice the fit, whichever is larger: 0.3
        // gives 1, 0.8 gives 1.6.
        if (moved) setMoved(null);
        else move(zoomedAt(view, fromMiddle(event), Math.max(1, fit * 2)));
      }}
    >
      <img
        src={image.currentSrc || image.src}
        alt={image.alt}
        draggable={false}
        style={{
          width: picture.width,
          height: picture.height,
          background: ground,
          transform: `translate(-50%, -50%) translate(${view.x}px, ${view.y}px) scale(${view.scale})`,
        }}
        onLoad={({ currentTarget: { naturalWidth: width, naturalHeight: height } }) => {
          // An image without a natural size reports 0 and keeps the size taken at first.
          if (width && height && (width !== picture.width || height !== picture.height)) setPicture({ width, height });
        }}
      />
      <div className="image-viewer-bar" role="toolbar" aria-label={tx('图片')}>
        <IconButton label={tx('缩小')} onClick={() => zoom(1 / STEP)}>
          <Minus size={16} aria-hidden />
        </IconButton>
        <span className="image-viewer-zoom">{percentText(Math.round(view.scale * 100))}</span>
        <IconButton label={tx('放大')} onClick={() => zoom(STEP)}>
          <Plus size={16} aria-hidden />
        </IconButton>
        <IconButton label={tx('显示整张图片')} onClick={() => setMoved(null)}>
          <Maximize size={15} aria-hidden />
        </IconButton>
        <hr />
        {imageActions()
          .filter(({ when }) => when?.(image) ?? true)
          .map(({ id, label, icon, run }) => (
            <IconButton key={id} label={label} onClick={(event) => void run(image, event.nativeEvent)}>
              {icon}
            </IconButton>
          ))}
        <hr />
        <IconButton label={tx('关闭')} onClick={closeImage}>
          <X size={16} aria-hidden />
        </IconButton>
      </div>
    </div>
  );
}
