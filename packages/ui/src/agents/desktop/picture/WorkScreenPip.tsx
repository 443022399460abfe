/*
 * Shows the agents' screen as a floating view that can be dragged, resized, expanded or shrunk to
 * a dot. Status and agent activity from the desktop bridge become pip actions, and the mode and
 * place in the pip store decide what is drawn. During a drag the rectangle is local state; only
 * its end writes a place to the store. The listeners sit in the outer component, so they go on
 * while the view is hidden and can bring it back.
 */
import type { DesktopStatus, Rect } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { Maximize2, Minimize2, Minus, MonitorPlay, ShieldAlert, X } from 'lucide-react';
import { type CSSProperties, type PointerEvent, useEffect, useRef, useState, useSyncExternalStore } from 'react';
import { useAppStore } from '../../../frame/app/index.ts';
import { IconButton, type MenuItem, PopupMenu, useLayer } from '../../../kit/controls/index.ts';
import { followDrag } from '../../../kit/drag/index.ts';
import type { Platform } from '../../../kit/platform/index.ts';
import { PipPicture } from './PipPicture.tsx';
import { expandedRect, keptInside, pipRect, posOf, resizedPos, type Size } from './pip-state.ts';
import { tellPip, usePip } from './pip-store.ts';
import { useWorkScreenStream } from './stream.ts';
import { followUse, isUsedLast } from './used-last.ts';
import './pip.css';

const CLICK_ROOM = 4;
/**
 * Stands in until the status names a display.
 */
const USUAL_ASPECT = 16 / 9;

const tell = (error: Error) => useAppStore.getState().showToast(error.message);

/**
 * Width and height are read as two separate numbers because `useSyncExternalStore` compares
 * snapshots by identity: a new object from each read would render without end.
 */
function useViewSize(): Size {
  const onResize = (listener: () => void) => {
    window.addEventListener('resize', listener);
    return () => window.removeEventListener('resize', listener);
  };
  const width = useSyncExternalStore(onResize, () => window.innerWidth);
  const height = useSyncExternalStore(onResize, () => window.innerHeight);
  return { width, height };
}

/** Follows the work screen and what agents do there. */
function useWorkScreen({ desktop }: Platform): DesktopStatus | undefined {
  const [status, setStatus] = useState<DesktopStatus>();
  useEffect(() => {
    if (!desktop) return undefined;
    // Used for the first status and for each change. Repeats do no harm, since `pipReducer`
    // returns the same state when `open` hasn't changed.
    const take = (next: DesktopStatus) => {
      setStatus(next);
      tellPip({ type: 'screen', open: next.screen.open, mayPop: isUsedLast() });
    };
    // Subscribes before asking for the first status, so a change that comes in between isn't
    // missed.
    const stops = [
      followUse(() => tellPip({ type: 'focus' })),
      desktop.onChange(take),
      desktop.onActivity(({ phase }) => tellPip({ type: 'activity', phase, mayPop: isUsedLast() })),
    ];
    // A failed request is dropped quietly: the status stays undefined and nothing is drawn until a
    // change event brings one.
    desktop.quickStatus().then(take, () => {});
    return () => {
      for (const stop of stops) stop();
    };
  }, [desktop]);
  return status;
}

/** Lets the pointer drag the view, and its grip resize it. */
function useDragging(rect: Rect, view: Size, aspect: number) {
  // Set only while a drag is under way; otherwise the caller falls back to the rectangle made from
  // the stored place.
  const [shown, setShown] = useState<Rect>();
  // A plain read without a subscription. `Pip` already subscribes through `usePip()`, so a new
  // place renders this again.
  const { pos } = usePip.getState();
  /** Shows the places to which the pointer leads, and keeps the last one. */
  function follow(press: PointerEvent<HTMLElement>, lead: (dx: number, dy: number) => [Rect, typeof pos]): void {
    // Starts as the old place, so a drag that ends without a move stores what was there.
    let last = pos;
    followDrag(press, {
      element: press.currentTarget,
      threshold: CLICK_ROOM,
      move({ clientX, clientY }) {
        // Measured from the press and not from the last move, so a view held at the window's edge
        // follows again as soon as the pointer comes back.
        const [next, nextPos] = lead(clientX - press.clientX, clientY - press.clientY);
        last = nextPos;
        setShown(next);
      },
      done() {
        // Stores the place before the local rectangle goes, so the view doesn't fall back to where
        // it began.
        tellPip({ type: 'move', pos: last });
        setShown(undefined);
      },
      // Nothing was stored during the drag, so dropping the local rectangle undoes it.
      cancel: () => setShown(undefined),
    });
  }
  const drag = (press: PointerEvent<HTMLElement>) => {
    // Presses on the header's buttons stay clicks, and the grip has its own handler.
    if (press.button !== 0 || (press.target as Element).closest('button, .pip-grip')) return;
    follow(press, (dx, dy) => {
      // Clamped before `posOf`, so the distances can't be negative. In a window 1000 wide, a view
      // of 360 at x 624 dragged by -50 lies at 574, and its distance from the right grows from 16
      // to 66.
      const next = keptInside({ ...rect, x: rect.x + dx, y: rect.y + dy }, view);
      // Passes `pos.w`, not the drawn width: a view squeezed by a narrow window keeps its wanted
      // width for later.
      return [next, posOf(next, view, pos.w)];
    });
  };
  const resize = (press: PointerEvent<HTMLElement>) => {
    if (press.button !== 0) return;
    // Keeps the press from the section around it, whose handler starts a move.
    press.stopPropagation();
    follow(press, (dx) => {
      // Begins with the width on screen, which may be less than `pos.w`, so the edge follows the
      // pointer from where it is seen. Vertical movement is ignored, as the height follows from
      // `aspect`.
      const next = resizedPos(pos, rect.width, dx, view.width);
      return [pipRect(next, view, aspect), next];
    });
  };
  return { shown, drag, resize };
}

/** Brings windows back to the user’s own screen: the only one at once, of several those that are chosen. */
function BringBack({ platform, screen }: { platform: Platform; screen: DesktopStatus['screen'] }) {
  const [at, setAt] = useState<{ x: number; y: number }>();
  const { windows } = screen;
  if (windows.length === 0) return null;
  // Without an id the call is for all windows, as the menu's first item uses it.
  const bring = (id?: string) => void platform.desktop!.moveBack(id).catch(tell);
  const items: MenuItem[] = [
    { id: 'all', label: tx('全部窗口'), run: () => bring() },
    { separator: true },
    ...windows.map(({ id, app, title }) => ({ id, label: title || app, run: () => bring(id) })),
  ];
  return (
    <>
      <button
        type="button"
        className="btn s"
        title={tx('把窗口拿回主屏')}
        aria-haspopup={windows.length > 1 ? 'menu' : undefined}
        onClick={({ currentTarget }) => {
          // The menu opens at the button's lower left corner.
          const { left, bottom } = currentTarget.getBoundingClientRect();
          if (windows.length === 1) bring();
          else setAt({ x: left, y: bottom });
        }}
      >
        {tx('拿回主屏')}
      </button>
      {at && <PopupMenu {...at} items={items} label={tx('把窗口拿回主屏')} onClose={() => setAt(undefined)} />}
    </>
  );
}

function Pip({ platform, status }: { platform: Platform; status: DesktopStatus }) {
  const { mode, running, pos } = usePip();
  const view = useViewSize();
  const { display } = status.screen;
  const aspect = display ? display.bounds.width / display.bounds.height : USUAL_ASPECT;
  const isExpanded = mode === 'expanded';
  const rect = isExpanded ? expandedRect(view, aspect) : pipRect(pos, view, aspect);
  // `shown` wins during a drag; the default applies at other times.
  const { shown = rect, drag, resize } = useDragging(rect, view, aspect);
  const isDenied = status.screenLive === 'denied';
  // The stream gets its width in device pixels: a view 360 wide at a ratio of 1.5 asks for 540. A
  // dot shows no picture and asks for 0.
  const width = mode === 'dot' ? 0 : Math.ceil(rect.width * window.devicePixelRatio);
  const picture = useWorkScreenStream(platform.desktop!, { width, isDenied });
  const box = useRef<HTMLElement>(null);
  // The layer is active only while expanded, and its callback leads back to the small view.
  useLayer(box, isExpanded, () => tellPip({ type: 'restore' }));
  const grant = () => void platform.desktop!.permission('screen-live').catch(tell);
  const state = running > 0 ? 'busy' : undefined;

  // Comes after all the hooks, since a return above them would change their number when the mode
  // changes.
  if (mode === 'dot')
    return (
      <IconButton
        className="pip-dot"
        label={tx('看画面')}
        data-state={state}
        style={{ [pos.side]: pos.dx, [pos.vside]: pos.dy }}
        onClick={() => tellPip({ type: 'restore' })}
      >
        <MonitorPlay size={18} aria-hidden />
      </IconButton>
    );
  const place: CSSProperties = { left: shown.x, top: shown.y, width: shown.width, height: shown.height };
  return (
    <section
      ref={box}
      className="pip"
      data-mode={mode}
      data-state={state}
      aria-label={tx('工作屏')}
      style={place}
      onPointerDown={isExpanded ? undefined : drag}
    >
      <header>
        <i className="pip-light" title={state && tx('正在操作')} />
        <b>{tx('工作屏')}</b>
        {isDenied && picture.state === 'live' && (
          <IconButton label={`${tx('需要录屏权限')}: ${tx('去授权')}`} onClick={grant}>
            <ShieldAlert size={15} aria-hidden />
          </IconButton>
        )}
        <BringBack platform={platform} screen={status.screen} />
        <IconButton label={isExpanded ? tx('缩回小画面') : tx('放大查看')} onClick={() => tellPip({ type: 'expand' })}>
          {isExpanded ? <Minimize2 size={15} aria-hidden /> : <Maximize2 size={15} aria-hidden />}
        </IconButton>
        <IconButton label={tx('收成圆点')} onClick={() => tellPip({ type: 'collapse' })}>
          <Minus size={15} aria-hidden />
        </IconButton>
        <IconButton label={tx('关闭')} onClick={() => tellPip({ type: 'close' })}>
          <X size={15} aria-hidden />
        </IconButton>
      </header>
      <PipPicture picture={picture} onGrant={grant} />
      {!isExpanded && <div className="pip-grip" data-side={pos.side} data-vside={pos.vside} onPointerDown={resize} />}
    </section>
  );
}

/** A small live view of the agents’ own screen, while that is open. */
export default function WorkScreenPip() {
  const platform = useAppStore((app) => app.platform)!;
  const status = useWorkScreen(platform);
  // Selects a boolean, so moves and activity don't render this component. While it is true `Pip`
  // is unmounted, and its stream hook with it.
  const isHidden = usePip(({ mode }) => mode === 'hidden');
  return status && !isHidden ? <Pip platform={platform} status={status} /> : null;
}
