/*
 * Shows a bot's screen as a small button. It asks for live frames only while it is in sight;
 * scrolled away, it passes no wish and keeps its last picture. The time of the newest drawn frame
 * is kept in `at` and is shown when the screen is neither live nor starting.
 */
import type { BotId } from '@lumivane/core/bots';
import { langTag, tx } from '@lumivane/core/i18n';
import { type CSSProperties, type ReactNode, useEffect, useRef, useState } from 'react';
import { mayDo } from '../../frame/app/index.ts';
import { isAwake, newestFrame, tryBots, useBotsStore } from '../store/index.ts';
import { ScreenCanvas, ScreenVeil } from './ScreenCanvas.tsx';

/** One frame a second doesn't keep a screen awake. */
const WISH = { fps: 1, maxWidth: 640, quality: 60 };

interface ScreenThumbProps {
  botId: BotId;
  onOpen: () => void;
  style?: CSSProperties;
  flag?: ReactNode;
}

export function ScreenThumb({ botId, onOpen, style, flag }: ScreenThumbProps) {
  const button = useRef<HTMLButtonElement>(null);
  const state = useBotsStore(({ screens }) => screens[botId]);
  const [isSeen, setSeen] = useState(false);
  const [at, setAt] = useState(() => newestFrame(botId)?.at);
  useEffect(() => {
    // One batch may hold several changes for the button, and only the last tells how things stand
    // now.
    const watcher = new IntersectionObserver((entries) => setSeen(entries.at(-1)!.isIntersecting));
    watcher.observe(button.current!);
    return () => watcher.disconnect();
  }, []);

  async function open(): Promise<void> {
    // A click on a screen that isn't awake wakes it and opens nothing. Without a known state, or
    // without the right to operate, the click opens the view instead.
    if (state && !isAwake(state) && mayDo('operate')) await tryBots('screen.wake', { botId });
    else onOpen();
  }
  const status = state?.status;
  return (
    <button
      ref={button}
      type="button"
      className="screen-thumb"
      style={style}
      aria-label={tx('打开电脑')}
      onClick={() => void open()}
    >
      <ScreenCanvas botId={botId} wish={isSeen ? WISH : undefined} onDrawn={(frame) => setAt(frame.at)} />
      <ScreenVeil state={state} drawn={at !== undefined} />
      {flag && <span className="screen-flag">{flag}</span>}
      {at !== undefined && status !== 'live' && status !== 'starting' && (
        <time className="screen-time">
          {new Date(at).toLocaleString(langTag(), { dateStyle: 'short', timeStyle: 'short' })}
        </time>
      )}
    </button>
  );
}
