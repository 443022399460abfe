import { type ComponentType, useEffect, useReducer } from 'react';

/**
 * A component whose code is fetched when it first shows; until then `Waiting` stands in its place. Unlike React's own
 * `lazy` it does not suspend, since React holds a suspended view back for 300 ms however soon its code is there.
 */
export function lazy<P extends object>(
  load: () => Promise<{ default: ComponentType<P> }>,
  Waiting?: ComponentType,
): ComponentType<P> {
  let Loaded: ComponentType<P> | undefined;
  return function Lazy(props: P) {
    const [result, settle] = useReducer((_: unknown, next: { error?: unknown }) => next, {});
    const missing = !Loaded;
    useEffect(() => {
      if (!missing) return;
      load().then(
        (module) => {
          Loaded = module.default;
          settle({});
        },
        (error) => settle({ error }),
      );
    }, [missing]);
    if (Loaded) return <Loaded {...props} />;
    if ('error' in result) throw result.error;
    return Waiting && <Waiting />;
  };
}

/** Fills a pane while its view is on the way. */
export const PaneWaiting = () => <div className="pane-waiting" aria-busy="true" />;
