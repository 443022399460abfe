import type { DesktopLiveFrame } from '@lumivane/core/channels';
import { useEffect, useState, useSyncExternalStore } from 'react';
import type { Platform } from '../../../kit/platform/index.ts';

const FPS = 15;
const FPS_BEHIND = 2;
const RENEWAL = 3000;
/** The picture keeps showing the last one until the next is there. */
const KEPT_FRAMES = 3;

export type StreamPicture =
  { state: 'live'; kind: 'frames'; url: string } | { state: 'need-permission' | 'error' | 'coming' };

function onAttention(listener: () => void): () => void {
  const events = ['focus', 'blur', 'visibilitychange'];
  for (const event of events) window.addEventListener(event, listener, true);
  return () => {
    for (const event of events) window.removeEventListener(event, listener, true);
  };
}

/** How many pictures a second are worth their price in this window now. */
function wantedFps(): number {
  if (document.hidden) return 0;
  return document.hasFocus() ? FPS : FPS_BEHIND;
}

interface StreamWish {
  /** Pixels of the picture; 0 while none is shown. */
  width: number;
  /** The system refuses the fast picture. */
  isDenied: boolean;
}

/** The work screen’s picture, for as long as the component is there. */
export function useWorkScreenStream(
  desktop: NonNullable<Platform['desktop']>,
  { width, isDenied }: StreamWish,
): StreamPicture {
  const [url, setUrl] = useState<string>();
  const [isFailing, setFailing] = useState(false);
  const attention = useSyncExternalStore(onAttention, wantedFps);
  const fps = width > 0 ? attention : 0;

  useEffect(() => {
    const urls: string[] = [];
    const stops = [
      desktop.onFrame((frame) => {
        const { jpeg } = frame as DesktopLiveFrame;
        urls.push(URL.createObjectURL(new Blob([jpeg as Uint8Array<ArrayBuffer>], { type: 'image/jpeg' })));
        if (urls.length > KEPT_FRAMES) URL.revokeObjectURL(urls.shift()!);
        setUrl(urls.at(-1));
        setFailing(false);
      }),
      desktop.onLiveState((state) => setFailing(state === 'failing')),
    ];
    return () => {
      for (const stop of stops) stop();
      for (const old of urls) URL.revokeObjectURL(old);
      desktop.live({ on: false }).catch(() => {});
    };
  }, [desktop]);

  useEffect(() => {
    const ask = () => void desktop.live({ on: true, width, fps }).catch(() => setFailing(true));
    ask();
    // A line that breaks for a moment takes the subscription with it.
    const timer = fps > 0 ? setInterval(ask, RENEWAL) : undefined;
    return () => clearInterval(timer);
  }, [desktop, width, fps]);

  if (isFailing) return { state: 'error' };
  if (url) return { state: 'live', kind: 'frames', url };
  return { state: isDenied ? 'need-permission' : 'coming' };
}
