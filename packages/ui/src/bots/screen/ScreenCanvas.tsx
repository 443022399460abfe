/*
 * Draws a bot's screen on a canvas and supplies the veil that callers lay over it. One effect
 * creates the painter, draws the newest known frame and, given a wish, subscribes to new ones. A
 * second effect fetches the last picture when the screen isn't live and the known frame is too
 * old. Both feed the same painter, which drops frames older than the one it has drawn.
 */
import type { BotFrame, BotId, ScreenState } from '@lumivane/core/bots';
import { tx } from '@lumivane/core/i18n';
import { Monitor, Moon, RotateCw } from 'lucide-react';
import { type Ref, useEffect, useEffectEvent, useImperativeHandle, useRef } from 'react';
import {
  canUseScreens,
  type FrameWish,
  isAwake,
  lastFrame,
  newestFrame,
  useBotsStore,
  viewScreen,
} from '../store/index.ts';
import { framePainter } from './painter.ts';

interface ScreenCanvasProps {
  botId: BotId;
  /** Without one it shows the last picture only. */
  wish: FrameWish | undefined;
  onDrawn: (frame: BotFrame) => void;
  ref?: Ref<HTMLCanvasElement>;
}

/** A bot's screen: live while it is awake, else as it was last. */
export function ScreenCanvas({ botId, wish, onDrawn, ref }: ScreenCanvasProps) {
  const canvas = useRef<HTMLCanvasElement>(null);
  const state = useBotsStore(({ screens }) => screens[botId]);
  const isLive = wish !== undefined && isAwake(state) && canUseScreens();
  // Callers may pass a new function on each render; this calls the latest one without restarting
  // the effect below.
  const drawn = useEffectEvent(onDrawn);
  // Taken apart so that the effect depends on plain numbers. A new wish object with the same
  // values doesn't subscribe again.
  const { fps, maxWidth, quality } = wish ?? {};
  useImperativeHandle(ref, () => canvas.current!, []);

  const painter = useRef<ReturnType<typeof framePainter>>(undefined);
  useEffect(() => {
    const paint = framePainter(canvas.current!, (frame) => drawn(frame));
    painter.current = paint;
    const known = newestFrame(botId);
    if (known) paint(known);
    const stop = fps && maxWidth && quality ? viewScreen(botId, { fps, maxWidth, quality }, paint) : undefined;
    // A frame may still be decoding at this point. Stopping the painter keeps it off the canvas.
    return () => {
      stop?.();
      paint.stop();
    };
  }, [botId, fps, maxWidth, quality]);

  const hasState = state !== undefined;
  const lastAt = state?.lastAt ?? 0;
  useEffect(() => {
    const known = newestFrame(botId);
    // With `lastAt` at 800, a known frame from 500 leads to a fetch, while one from 800 is good
    // enough.
    if (!hasState || isLive || (known && known.at >= lastAt)) return;
    let isGone = false;
    // The painter is looked up when the frame arrives, not when it is asked for, since the effect
    // above may have replaced it meanwhile.
    void lastFrame(botId).then((frame) => frame && !isGone && painter.current?.(frame));
    return () => {
      isGone = true;
    };
  }, [botId, hasState, isLive, lastAt]);

  return <canvas ref={canvas} width={1280} height={800} aria-hidden />;
}

/** What lies over a screen that shows nothing of its own. */
export function ScreenVeil({ state, drawn }: { state: ScreenState | undefined; drawn: boolean }) {
  if (!state)
    return drawn ? null : (
      <span className="screen-veil">
        <Monitor size={22} aria-hidden />
      </span>
    );
  switch (state.status) {
    case 'starting':
      return (
        <span className="screen-veil">
          <i className="screen-spinner" />
        </span>
      );
    case 'asleep':
      return (
        <span className="screen-veil">
          <Moon size={18} aria-hidden />
          {tx('休眠中')}
        </span>
      );
    case 'error':
      return (
        <span className="screen-veil" title={state.error}>
          {tx('连不上')}
          <b>
            <RotateCw size={14} aria-hidden />
            {tx('重试')}
          </b>
        </span>
      );
    // Any other status leaves the picture uncovered.
    default:
      return null;
  }
}
