/*
 * Turns an HTML file into the bytes of a PDF by letting a borrowed browser lay it out. The file is
 * served at a temporary address and a fresh target attached to it; then it is loaded, left to
 * settle and printed, in that order, over one session. Printing sooner could miss fonts or
 * pictures. The target and the address are given up when this work ends, fails or is cancelled.
 */
import { evaluate, type Fields, type Instance } from '../browser/index.ts';
import { serveDocument } from './document.ts';
import { withPainter } from './painter.ts';

/** Lengths in inches. Without a size the document is paginated on A4. */
export interface PrintOptions {
  width?: number;
  height?: number;
  margin?: number;
  /** Zoom of the document's body. */
  zoom?: number;
  signal?: AbortSignal;
  /** Comes from elsewhere: it runs no scripts, shows no other pages, and loads only data and the application's files. */
  untrusted?: boolean;
}

/**
 * Millimetres over 25.4 give inches, so about 8.27 by 11.69.
 */
const a4 = { width: 210 / 25.4, height: 297 / 25.4 };

/** Lays out an HTML file off-screen and gives it as a PDF whose text can be selected. */
export function printHtml(file: string, options: PrintOptions = {}): Promise<Uint8Array> {
  return withPainter(async (painter) => {
    const served = await serveDocument(file, options.untrusted);
    const { targetId } = await painter.send('Target.createTarget', {
      url: 'about:blank',
      newWindow: true,
      width: 1200,
      height: 900,
    });
    const work = async () => {
      const { sessionId } = await painter.send('Target.attachToTarget', { targetId, flatten: true });
      await load(painter, sessionId, served.address);
      // `settled` travels as source text, so it may use nothing from this module; the zoom is
      // written into the call as a literal.
      await evaluate(painter, sessionId, `(${settled})(${options.zoom ?? 1})`);
      return print(painter, sessionId, options);
    };
    try {
      const { signal } = options;
      // A signal that has already been aborted fires no event, so the listener below would miss
      // it.
      signal?.throwIfAborted();
      const cancelled = new Promise<never>((_, reject) =>
        signal?.addEventListener('abort', () => reject(signal.reason)),
      );
      // Cancelling only ends the wait. The work itself fails once its target is closed below, and
      // the race has already taken charge of that late rejection.
      return await Promise.race([work(), cancelled]);
    } finally {
      served.end();
      painter.send('Target.closeTarget', { targetId }).catch(() => {});
    }
  });
}

async function load(painter: Instance, session: string, url: string): Promise<void> {
  // Both domains must be on before navigating, or their events would not be reported.
  await Promise.all(['Page.enable', 'Inspector.enable'].map((method) => painter.send(method, {}, session)));
  const loaded = Promise.withResolvers<void>();
  const brokeDown = () => loaded.reject(new Error('The page broke down while it was laid out.'));
  const stop = painter.on(({ method, sessionId }) => {
    if (sessionId !== session) return;
    if (method === 'Page.loadEventFired') loaded.resolve();
    if (method === 'Inspector.targetCrashed') brokeDown();
  });
  // A browser that has ended sends no crash event, so its end must reject the wait as well.
  painter.ended.then(brokeDown);
  // The rejection may come while `Page.navigate` is still awaited, or after an `errorText` has
  // left nobody waiting; this keeps it from counting as unhandled.
  loaded.promise.catch(() => {});
  try {
    const { errorText } = await painter.send('Page.navigate', { url }, session);
    if (errorText) throw new Error(`The page can't be laid out: ${errorText}`);
    await loaded.promise;
  } finally {
    stop();
  }
}

/** Runs in the page: waits for fonts and for every image, loaded or failed. */
const settled = async (zoom: number) => {
  await document.fonts.ready;
  const pending = [...document.images].filter((image) => !image.complete);
  // A lazy image outside the viewport might never start loading, and the wait below would not end.
  for (const image of pending) image.loading = 'eager';
  const ended = (image: HTMLImageElement) =>
    new Promise((resolve) => {
      image.addEventListener('load', resolve);
      // A failed image resolves too, so one broken picture doesn't hold up the print.
      image.addEventListener('error', resolve);
    });
  await Promise.all(pending.map(ended));
  if (zoom !== 1) document.body.style.zoom = String(zoom);
};

async function print(painter: Instance, session: string, options: PrintOptions): Promise<Uint8Array> {
  const { width = a4.width, height = a4.height, margin = 0 } = options;
  const margins = { marginTop: margin, marginBottom: margin, marginLeft: margin, marginRight: margin };
  const page = { paperWidth: width, paperHeight: height, printBackground: true, ...margins };
  const { stream } = await painter.send('Page.printToPDF', { ...page, transferMode: 'ReturnAsStream' }, session);
  const parts: Buffer[] = [];
  // The stream comes in pieces of at most 16 MiB (2 ** 24 bytes); the piece that reports `eof` may
  // still carry data and is added before the loop ends.
  for (let part: Fields = { eof: false }; !part.eof; ) {
    part = await painter.send('IO.read', { handle: stream, size: 2 ** 24 }, session);
    parts.push(Buffer.from(part.data, part.base64Encoded ? 'base64' : 'utf8'));
  }
  await painter.send('IO.close', { handle: stream }, session);
  return new Uint8Array(Buffer.concat(parts));
}
