/*
 * Shows a piece of HTML in a small picture-in-picture window that belongs to a concealed opener
 * window. The opener comes first, then asks for the banner window, which is moved to where the
 * caller's `place` wants it before it gets its content. Messages from the content reach the caller
 * through `tell`. Closing works through the opener, whose end takes the banner with it, and one
 * shared flag separates a wanted close from a loss.
 */
import { type Fields, hasDisplay } from '../browser/index.ts';
import { blankAddress } from '../server/index.ts';
import type { Banner, BannerOptions, Bounds, Point } from '../types.ts';
import { concealWindow, expectPage, hearSession, openPage, type Stage, stage, type Target } from '../windows/index.ts';

/** A real window that nobody sees: the browser lets only such a one open a picture-in-picture window. */
async function openOpener(there: Stage, gone: () => void) {
  const opener = await openPage(there, {
    address: blankAddress,
    bounds: { width: 200, height: 100 },
    hidden: true,
    background: false,
    focused: false,
    prepare: () => [],
    // A paused request waits until it is told to go on; a failure here is ignored.
    hear({ method, params: { requestId }, sessionId }) {
      if (method === 'Fetch.requestPaused')
        there.browser.send('Fetch.continueRequest', { requestId }, sessionId).catch(() => {});
    },
    gone,
  });
  // Minimised it would still stand among the user's windows.
  await concealWindow(opener);
  return opener;
}

/** It takes the keyboard as it opens; the caller gives that back. */
export async function openBanner({ html, width, height, place, tell, closed }: BannerOptions): Promise<Banner> {
  // Off-screen it would protect nobody.
  if (!hasDisplay()) throw new Error('Nobody would see a banner here.');
  const there = await stage;
  const { browser } = there;
  let isClosed = false;
  // Both the opener's end and the banner's detaching lead here. The flag lets `closed` be called
  // at most once, and not after the caller's own `close`.
  const lost = () => {
    if (isClosed) return;
    void close();
    closed();
  };
  const opener = await openOpener(there, lost);
  async function close(): Promise<void> {
    // Set before the target is closed, so that the events this causes are not taken for a loss.
    isClosed = true;
    await browser.send('Target.closeTarget', { targetId: opener.id }).catch(() => {});
  }

  async function open(): Promise<Target> {
    // Registered before the request, so that the window can't arrive unnoticed.
    const arrived = new Promise<Target>((resolve) => expectPage(opener.id, resolve));
    const options = { width, height, disallowReturnToOpener: true, preferInitialWindowPlacement: true };
    const request = `documentPictureInPicture.requestWindow(${JSON.stringify(options)}).then(() => 0)`;
    // The browser grants such a window only upon a user's gesture, which this flag simulates.
    const opened = opener.evaluate(request, { userGesture: true });
    // If the request fails, `arrived` may never resolve; the second entry brings that failure into
    // the race.
    const target = await Promise.race([arrived, opened.then(() => arrived)]);
    // The new page is held until this command, so `opened` is awaited beside it and not before it.
    await Promise.all([browser.send('Runtime.runIfWaitingForDebugger', {}, target.session), opened]);
    return target;
  }

  try {
    const { id, session } = await open();
    const send = (method: string, params: Fields) => browser.send(method, params, session);
    const stop = hearSession(session, ({ method, params }) => {
      if (method === 'Runtime.bindingCalled') tell(String(params.payload));
      if (method !== 'Target.detachedFromTarget') return;
      stop();
      lost();
    });
    const { windowId } = await browser.send('Browser.getWindowForTarget', { targetId: id });
    const bounds = async (): Promise<Bounds> => {
      const { bounds: found } = await browser.send('Browser.getWindowBounds', { windowId });
      return { x: found.left, y: found.top, width: found.width, height: found.height };
    };
    const move = async ({ x, y }: Point) => {
      // Window bounds are whole numbers: 100.6 becomes 101.
      await browser.send('Browser.setWindowBounds', { windowId, bounds: { left: Math.round(x), top: Math.round(y) } });
    };
    await move(await place(await bounds()));
    // The binding has to exist before the content, whose scripts may call `tell` at once.
    await send('Runtime.addBinding', { name: 'tell' });
    await send('Page.setDocumentContent', { frameId: id, html });
    return { bounds, move, close };
  } catch (error) {
    await close();
    throw error;
  }
}
