import { langTag } from '@lumivane/core/i18n';
import { cleanErrorText } from '../../../frame/app/index.ts';
import { onThemeChange, reduceMotion } from '../../../kit/appearance/index.ts';
import { guardFocus } from './focus.ts';
import { detectWidgetLibs } from './libraries.ts';
import { librarySources } from './library-sources.ts';
import { injectLoopGuard } from './loop-guard.ts';
import { parseHostMessage } from './messages.ts';
import {
  createLoadMeter,
  PINGS_BEFORE_START,
  type RunningFrame,
  recoveryDelay,
  type WatchedFrame,
  WidgetRunLimiter,
  watchFrame,
} from './running.ts';
import { dropSpareFrame, keepSpareFrame, placeFrame, takeFrame } from './spare-frame.ts';
import { themeSnapshot } from './theme.ts';

export interface FrameOptions {
  title: string;
  /** The finished page. Without one the frame shows previews. */
  html?: string;
  savedState: () => unknown;
  onReady: () => void;
  onHeight: (height: number) => void;
  onState: (state: Record<string, unknown>) => void;
  /** `clicked`: it follows a click of the user inside this frame. */
  onPrompt: (text: string, clicked: boolean) => void;
  /** A link of the page was clicked, as far as a recent click can show. */
  onLink: (url: string) => void;
  onError: (message: string) => void;
  /** The caller is to dispose of the frame. `lost`: its process may have ended while it waited for a page. */
  onEnd: (reason: 'evicted' | 'lost' | 'stuck' | 'intrusive') => void;
}

export interface Frame {
  setVisible: (visible: boolean) => void;
  showPreview: (html: string) => void;
  dispose: () => void;
}

const limiter = new WidgetRunLimiter(() => (matchMedia('(pointer: coarse)').matches ? 3 : 6));

/** A page that loads itself anew without end starts no more often than this. */
const RESTART_MS = 500;

/** A frame that has waited for a page answers within a few milliseconds, unless its process has ended meanwhile. */
const ANSWER_MS = 700;

/** A page has the computer for itself while it starts. */
const SPARE_AFTER_MS = 500;

const newNonce = () => crypto.getRandomValues(new Uint32Array(4)).join('-');

async function prepare(page = '') {
  const [html, sources] = await Promise.all([injectLoopGuard(page), librarySources(detectWidgetLibs(page))]);
  return { html, ...sources };
}

/** The sender's own activation, as the browser vouches for it. The chat's would not do: any click in the window gives it. */
const isActivated = (event: MessageEvent): boolean =>
  (event as { userActivation?: UserActivation | null }).userActivation?.isActive === true;

/** The chat's own frame in which a message's sender lies: a page can make frames of its own. */
function outermostFrame(source: MessageEventSource | null): Window | undefined {
  let sender = source as Window | null | undefined;
  while (sender && sender.parent !== window && sender.parent !== sender) sender = sender.parent;
  return sender ?? undefined;
}

/** Runs a page in a sandboxed frame inside `host`. */
export function startFrame(host: HTMLElement, options: FrameOptions): Frame {
  const { frame, greeted } = takeFrame();
  frame.title = options.title;

  const prepared = prepare(options.html).catch((error) => {
    options.onError(cleanErrorText(error));
    return prepare();
  });
  /** Tells of presses. Only the frame's own script has the other end, not the page. */
  const presses = new MessageChannel();
  let nonce = '';
  let preview = '';
  let ready = false;
  let greeting = false;
  let pings = 0;
  let asked: ReturnType<typeof setTimeout> | undefined;

  const post = (message: object) => frame.contentWindow?.postMessage({ ...message, nonce }, '*');
  const running: RunningFrame = { visible: true, seen: performance.now(), evict: () => options.onEnd('evicted') };
  const watched: WatchedFrame = {
    missedPings: PINGS_BEFORE_START,
    ping: () => post({ t: 'ping', n: ++pings }),
    stop() {
      // It may share the stuck process.
      dropSpareFrame();
      options.onEnd('stuck');
    },
  };

  /** Takes the frame away at once: until the caller has rendered, it could go on with what it is stopped for. */
  function stop(reason: 'stuck' | 'intrusive'): void {
    frame.remove();
    options.onEnd(reason);
  }

  const focus = guardFocus(frame, () => stop('intrusive'));
  presses.port1.onmessage = focus.pressed;

  function currentTheme() {
    const snapshot = themeSnapshot(host);
    // A frame is transparent only while it has the colour scheme of its page.
    frame.style.colorScheme = snapshot.dark ? 'dark' : 'light';
    return snapshot;
  }

  async function greet(): Promise<void> {
    greeting = true;
    const page = await prepared;
    greeting = false;
    nonce = newNonce();
    const init = {
      t: 'init',
      nonce,
      ...page,
      ...currentTheme(),
      state: options.savedState() ?? null,
      lang: langTag(),
      reduceMotion: reduceMotion(),
      preview: options.html === undefined,
    };
    frame.contentWindow?.postMessage(init, '*', [presses.port2]);
  }

  function answer(): void {
    clearTimeout(asked);
    watched.missedPings = 0;
    if (greeting) return;
    // Whether the frame has loaded anew or its page only says so, a page that has run must not get the port.
    if (nonce) asked = setTimeout(options.onEnd, RESTART_MS, 'lost');
    else greet();
  }

  const isOverloaded = createLoadMeter();

  function receive(event: MessageEvent): void {
    if (outermostFrame(event.source) !== frame.contentWindow) return;
    const began = performance.now();
    if (event.source === frame.contentWindow) handle(event);
    if (isOverloaded(performance.now() - began)) stop('stuck');
  }

  function handle(event: MessageEvent): void {
    const message = parseHostMessage(event.data, nonce);
    if (!message) return;
    switch (message.t) {
      case 'hello':
        answer();
        break;
      case 'ready':
        ready = true;
        if (preview) post({ t: 'preview', html: preview });
        if (!running.visible) post({ t: 'pause' });
        options.onReady();
        setTimeout(keepSpareFrame, SPARE_AFTER_MS);
        break;
      case 'pong':
        watched.missedPings = 0;
        break;
      case 'height':
        options.onHeight(message.h);
        break;
      case 'state':
        options.onState(message.data);
        break;
      case 'prompt':
        options.onPrompt(message.text, isActivated(event) && focus.hasEarnedFocus());
        break;
      case 'link':
        if (isActivated(event)) options.onLink(message.url);
        break;
      case 'error':
        options.onError(message.message);
    }
  }

  window.addEventListener('message', receive);
  const unfollowTheme = onThemeChange(() => post({ t: 'theme', ...currentTheme() }));
  const unwatch = watchFrame(watched);
  const delay = recoveryDelay();
  const starting = delay > 0 ? setTimeout(placeFrame, delay, frame, host) : void placeFrame(frame, host);
  if (greeted) {
    frame.contentWindow?.postMessage({ t: 'hello' }, '*');
    // After a pause of the chat itself, the answer is read first.
    asked = setTimeout(() => {
      asked = setTimeout(options.onEnd, 0, 'lost');
    }, ANSWER_MS);
  }
  limiter.claim(running);

  return {
    setVisible(visible) {
      if (visible === running.visible) return;
      Object.assign(running, { visible, seen: performance.now() });
      post({ t: visible ? 'resume' : 'pause' });
    },
    showPreview(html) {
      preview = html;
      if (ready) post({ t: 'preview', html });
    },
    dispose() {
      clearTimeout(starting);
      clearTimeout(asked);
      window.removeEventListener('message', receive);
      unfollowTheme();
      unwatch();
      presses.port1.close();
      focus.dispose();
      limiter.release(running);
      frame.remove();
    },
  };
}
