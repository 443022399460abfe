/*
 * Shows a picture of the work screen while the bot is using it, and enlarges it on a click.
 * `useWorkScreen` asks for previews in a loop and hands out an object URL, which `Peek` shows
 * small and `LargeView` shows across the page. Without a URL both disappear. The loop runs only
 * for a bot whose host has the capability and whose settings allow the desktop tool.
 */
import type { BotId } from '@lumivane/core/bots';
import { tx } from '@lumivane/core/i18n';
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import { useFocusInside, useLayer } from '../../kit/controls/index.ts';
import { askBots, hostOf, useBotsStore } from '../store/index.ts';
import './screen.css';

const [SOON, LATER] = [1000, 3000];
const [WIDTH, LARGE_WIDTH] = [480, 1280];

/** The work screen’s picture while the bot uses it. */
function useWorkScreen(botId: BotId, isLarge: boolean): string | undefined {
  const [url, setUrl] = useState<string>();
  // A pixel ratio of 1.5 asks for 720 pixels, and a ratio of 3 is held to 2 and asks for 960. As
  // an effect event it is read at each look, so enlarging doesn't restart the loop; the sharper
  // picture comes with the next look.
  const width = useEffectEvent(() =>
    isLarge ? LARGE_WIDTH : Math.round(WIDTH * Math.min(2, window.devicePixelRatio || 1)),
  );
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout>;
    let isGone = false;
    let shown: string | undefined;
    // At most one object URL is held at a time. The former one is revoked here, or its picture
    // would stay in memory.
    function show(next: string | undefined): void {
      if (shown) URL.revokeObjectURL(shown);
      shown = next;
      setUrl(next);
    }
    async function look(): Promise<number> {
      // A hidden page asks for nothing and keeps the picture it has.
      if (document.hidden) return LATER;
      const { open, mine, jpeg } = await askBots('desktop.preview', { botId, maxWidth: width() });
      if (isGone) return LATER;
      const isWorking = open && mine;
      // If the bot is working but no picture came, neither branch applies and the former one
      // stays.
      if (!isWorking) show(undefined);
      else if (jpeg) show(URL.createObjectURL(new Blob([jpeg as Uint8Array<ArrayBuffer>], { type: 'image/jpeg' })));
      return isWorking ? SOON : LATER;
    }
    const next = () =>
      void look()
        .catch(() => LATER)
        .then((pause) => {
          // The next look is planned only after this one has ended, so requests don't overlap. A
          // failed look counts as a pause of 3000 milliseconds.
          if (!isGone) timer = setTimeout(next, pause);
        });
    next();
    return () => {
      // Clearing the timer isn't enough: a look may be under way, and it must neither set a
      // picture nor plan another look.
      isGone = true;
      clearTimeout(timer);
      if (shown) URL.revokeObjectURL(shown);
    };
  }, [botId]);
  return url;
}

function LargeView({ url, onClose }: { url: string; onClose: () => void }) {
  const box = useRef<HTMLDivElement>(null);
  useLayer(box, true, onClose);
  useFocusInside(box);
  return createPortal(
    // biome-ignore lint/a11y/useKeyWithClickEvents: Escape closes it
    <div
      ref={box}
      className="work-screen-view"
      role="dialog"
      aria-modal="true"
      aria-label={tx('工作屏')}
      tabIndex={-1}
      onClick={onClose}
    >
      <img src={url} alt="" />
    </div>,
    document.body,
  );
}

function Peek({ botId }: { botId: BotId }) {
  const [isLarge, setLarge] = useState(false);
  const url = useWorkScreen(botId, isLarge);
  if (!url) {
    // Resets the large view when the picture ends. Otherwise it would spring open by itself with
    // the next picture.
    if (isLarge) setLarge(false);
    return null;
  }
  return (
    <>
      <button
        type="button"
        className="screen-thumb work-screen-peek"
        aria-label={tx('工作屏')}
        onClick={() => setLarge(true)}
      >
        <img src={url} alt="" decoding="sync" />
        <span className="screen-flag">{tx('工作屏')}</span>
      </button>
      {isLarge && <LargeView url={url} onClose={() => setLarge(false)} />}
    </>
  );
}

/** A small picture of the work screen, for a bot that operates other programs there. */
export function WorkScreenPeek({ botId }: { botId: BotId }) {
  // A host, bot or setting that isn't known yet compares as false, so nothing is asked for until
  // both conditions are met.
  const mayUse = useBotsStore(
    (bots) =>
      hostOf(bots, botId)?.caps.includes('desktop-v1') === true && bots.bots[botId]?.config?.tools.desktop === true,
  );
  return mayUse ? <Peek botId={botId} /> : null;
}
