import { tx } from '@lumivane/core/i18n';
import { type ComponentType, useEffect, useReducer, useState } from 'react';

/** Milliseconds between the tries. On a phone the line may break while code is on its way. */
const PAUSES = [500, 1000, 2000, 4000, 8000];
/** On a busy computer a single file may fail. */
const DESKTOP_PAUSES = PAUSES.slice(0, 2);
const UNREACHABLE = /dynamically imported module|module script failed|Unable to preload CSS/i;

const brokenLinks = new Set<HTMLLinkElement>();
const onError = ({ target }: Event) => {
  if (target instanceof HTMLLinkElement && target.rel === 'stylesheet') brokenLinks.add(target);
};
globalThis.document?.addEventListener('error', onError, true);

/**
 * The build's loader takes a style sheet that did not arrive for one that it has. One that is still on its way stays: the
 * view that waits for this very element would never show.
 */
function fetchMissingStyles(): void {
  for (const link of brokenLinks) link.replaceWith(link.cloneNode());
  brokenLinks.clear();
}

/** A phone waits here while it has no line. Whatever the computer answers will do. */
async function untilReached(): Promise<void> {
  for (;;) {
    try {
      await fetch('/', { method: 'HEAD', cache: 'no-store', signal: AbortSignal.timeout(5000) });
      return;
    } catch {
      await new Promise((resolve) => setTimeout(resolve, 2000));
    }
  }
}

/** Whether this page runs on a phone beside the computer, also before the two are connected. */
export const isPhoneBrowser = (): boolean => document.documentElement.classList.contains('remote');

/** Loads code, again for as long as the line or a busy computer may have kept its files back. */
export async function loadPatiently<Module>(load: () => Promise<Module>): Promise<Module> {
  const isPhone = isPhoneBrowser();
  for (const pause of isPhone ? PAUSES : DESKTOP_PAUSES) {
    try {
      return await load();
    } catch (error) {
      if (!UNREACHABLE.test(String(error))) throw error;
    }
    await new Promise((resolve) => setTimeout(resolve, pause));
    if (isPhone) await untilReached();
    fetchMissingStyles();
  }
  return load();
}

export type LazyComponent<P> = ComponentType<P> & {
  /** Fetches the code, so that the component shows at once afterwards. */
  load(): Promise<void>;
};

/**
 * A component whose code is fetched when it first shows; until then `Waiting` stands in its place. Unlike React's own
 * `lazy` it does not suspend, since React holds a suspended view back for 300 ms however soon its code is there.
 */
export function lazy<P extends object>(
  load: () => Promise<{ default: ComponentType<P> }>,
  Waiting?: ComponentType<P>,
): LazyComponent<P> {
  let Loaded: ComponentType<P> | undefined;
  let loading: Promise<void> | undefined;
  const loadOnce = () =>
    (loading ??= loadPatiently(load).then(
      (module) => {
        Loaded = module.default;
      },
      (error) => {
        loading = undefined;
        throw error;
      },
    ));

  function Lazy(props: P) {
    const [result, settle] = useReducer((_: unknown, next: { error?: unknown }) => next, {});
    const missing = !Loaded;
    useEffect(() => {
      if (!missing) return;
      // What stands around it is drawn first: the build's loader is slow to begin.
      const timer = setTimeout(() =>
        loadOnce().then(
          () => settle({}),
          (error) => settle({ error }),
        ),
      );
      return () => clearTimeout(timer);
    }, [missing]);
    if (Loaded) return <Loaded {...props} />;
    if ('error' in result) throw result.error;
    return Waiting && <Waiting {...props} />;
  }
  return Object.assign(Lazy, { load: loadOnce });
}

/** Milliseconds after which a phone says why a pane is empty. */
const WORDLESS = 2000;

/** Fills a pane while its view is on the way, which on a phone may wait for the line. */
export function PaneWaiting() {
  const [isLong, setLong] = useState(false);
  useEffect(() => {
    const timer = isPhoneBrowser() && setTimeout(() => setLong(true), WORDLESS);
    return () => void (timer && clearTimeout(timer));
  }, []);
  return (
    <div className="pane-waiting" aria-busy="true">
      {isLong && (
        <p className="empty" role="status">
          {tx('正在等电脑传来这一页…')}
        </p>
      )}
    </div>
  );
}
