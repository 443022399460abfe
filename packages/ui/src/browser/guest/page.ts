import type { Api } from '@lumivane/core/capabilities';
import type { GuestInput, GuestNews, GuestOrder, GuestRoom, GuestStatus } from '@lumivane/core/channels';
import { createStore } from 'zustand';
import { cleanErrorText, noteGuard, painted } from '../../frame/app/index.ts';

export interface GuestPageState extends GuestStatus {
  /** The guest's number, while there is one. */
  id: number | null;
  /** Why no guest could be had. */
  failure: string;
}

export interface GuestPageOptions {
  /** Loaded when the page is first shown or asked for. */
  url?: string;
  /** A guest that the main process has given to this window, such as a popup. */
  id?: number;
  /** The page has closed itself. */
  onClosed?(): void;
  /** Shows the page, which asks before it is left. */
  bringToFront?(): void;
}

/** A window that paints nothing still takes a picture now and then. */
const FRAME_PATIENCE = 100;

const BLANK: GuestPageState = {
  ...{ id: null, failure: '', url: '', title: '', icon: '', error: '', zoom: 1, question: null },
  ...{ loading: false, canBack: false, canForward: false, crashed: false, fullScreen: false, touched: false },
};

export type GuestPage = ReturnType<typeof createGuestPage>;

/** One web page, wherever and whether it is shown: it outlives its views, until `close`. */
export function createGuestPage(guests: NonNullable<Api['guests']>, options: GuestPageOptions = {}) {
  const store = createStore<GuestPageState>(() => ({ ...BLANK, url: options.url ?? '', id: options.id ?? null }));
  const canvas = document.createElement('canvas');
  const listeners = new Set<(news: GuestNews) => void>();
  const quietly = (request: Promise<unknown>) => request.then(() => {}, console.error);
  let opening = options.id === undefined ? undefined : Promise.resolve<number | null>(options.id);
  let isClosed = false;
  let isShown = false;
  let painting = Promise.resolve();
  let seen = Promise.resolve();

  function hear(id: number, news: GuestNews): void {
    if (id !== store.getState().id) return;
    // Until the first load has got somewhere, the wanted address says more than none.
    if ('status' in news) store.setState(({ url }) => ({ ...news.status, url: news.status.url || url }));
    else if ('closed' in news) {
      opening = undefined;
      store.setState({ id: null, crashed: true, loading: false, fullScreen: false, touched: false, question: null });
      if (!news.closed.lost) options.onClosed?.();
    }
    // The last picture must not pass for the page that is loaded anew.
    if (store.getState().crashed) canvas.getContext('bitmaprenderer')?.transferFromImageBitmap(null);
    for (const listener of listeners) listener(news);
  }

  /** Frames are decoded side by side, and painted in their order, each for the screen to show it. */
  function paint(id: number, jpeg: Uint8Array): void {
    if (id !== store.getState().id) return;
    const decoded = createImageBitmap(new Blob([jpeg as Uint8Array<ArrayBuffer>])).catch(() => null);
    painting = painting.then(async () => {
      const bitmap = await decoded;
      await seen;
      if (bitmap && (canvas.width !== bitmap.width || canvas.height !== bitmap.height))
        Object.assign(canvas, { width: bitmap.width, height: bitmap.height });
      if (bitmap) canvas.getContext('bitmaprenderer')?.transferFromImageBitmap(bitmap);
      seen = painted(FRAME_PATIENCE);
      void quietly(guests.painted(id));
    });
  }

  async function open(): Promise<number | null> {
    store.setState({ loading: true, crashed: false, failure: '', error: '' });
    try {
      const id = await guests.open();
      if (isClosed) return guests.order(id, { close: true }).then(() => null);
      store.setState({ id });
      await guests.order(id, { load: store.getState().url || 'about:blank' });
      return id;
    } catch (error) {
      if (store.getState().id === null) opening = undefined;
      store.setState({ loading: false, failure: cleanErrorText(error) });
      return null;
    }
  }

  async function order(given: GuestOrder): Promise<void> {
    const { id } = store.getState();
    if (id !== null) await quietly(guests.order(id, given));
  }

  /** Gives the guest's number, after starting it if need be; null when that fails. */
  function ready(): Promise<number | null> {
    opening ??= isClosed ? Promise.resolve(null) : open();
    return opening;
  }

  function close(): void {
    void order({ close: true });
    isClosed = true;
    opening = undefined;
    noteGuard(store, null);
    for (const stop of stops) stop();
    removeEventListener('pagehide', close);
  }

  /** False when the page would lose what the user did in it and they stay, or are not to be asked. */
  async function mayLeave(asks = true): Promise<boolean> {
    const { id, touched } = store.getState();
    if (id === null || !touched) return true;
    const stop = store.subscribe(({ question }) => {
      if (question?.kind === 'beforeunload' && !isShown) options.bringToFront?.();
    });
    return guests
      .mayLeave(id, asks)
      .catch(() => true)
      .finally(stop);
  }

  const stops = [
    guests.onNews(hear),
    guests.onFrame(paint),
    store.subscribe(({ touched }, before) => touched !== before.touched && noteGuard(store, touched ? mayLeave : null)),
  ];
  addEventListener('pagehide', close);
  const { id: given } = options;
  if (given !== undefined)
    guests.status(given).then(
      (status) => hear(given, { status }),
      () => hear(given, { closed: { lost: false } }),
    );

  return {
    store,
    canvas,
    ready,
    close,
    order,
    mayLeave,

    /** Web addresses only. */
    async load(url: string): Promise<void> {
      const { id } = store.getState();
      store.setState({ url, failure: '' });
      if (id === null) await ready();
      else await guests.order(id, { load: url }).catch((error) => store.setState({ failure: cleanErrorText(error) }));
    },

    /** Also brings back a page that has crashed, or whose browser has. */
    async reload(ignoreCache = false): Promise<void> {
      store.setState({ failure: '' });
      await (store.getState().id === null ? ready() : order({ reload: { ignoreCache } }));
    },

    async input(input: GuestInput): Promise<void> {
      const { id } = store.getState();
      if (id !== null) await quietly(guests.input(id, input));
    },

    /** Hands the page files that were dropped on it. */
    async drop(x: number, y: number, dropped: File[]): Promise<void> {
      const files = dropped.flatMap((file) => guests.pathFor(file) ?? []);
      if (files.length > 0) await this.input({ drop: { x, y, files } });
    },

    show(id: number, room: GuestRoom | null): void {
      isShown = room !== null;
      void quietly(guests.show(id, room));
    },

    onNews(listener: (news: GuestNews) => void): () => void {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  };
}
