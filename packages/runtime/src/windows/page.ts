import type { ProtocolEvent } from '../browser/index.ts';
import { evaluate, type Fields, HelperLost } from '../browser/index.ts';
import { guardSession } from '../guard/index.ts';
import { ticketFor } from '../server/index.ts';
import type { Bounds } from '../types.ts';
import { canConceal } from './conceal.ts';
import { fitDisplay, workAreas } from './placement.ts';
import { expectPage, giveKey, hearSession, mayHaveDied, type Stage, type Target } from './stage.ts';
import { openOwnWindow } from './web-app.ts';

export interface PageOptions {
  address: string;
  bounds: Partial<Bounds>;
  hidden: boolean;
  background: boolean;
  /** Goes without a title bar of the system's, where that can be had. */
  isOwn?: boolean;
  focused: boolean;
  /** Gives orders while the page still stands before its first request. */
  prepare(page: Page): Promise<unknown>[];
  /** Events of the page, and of the frames that run apart from it. */
  hear(event: ProtocolEvent, fromFrame: boolean): void;
  gone(): void;
}

/** One page of the browser, in a window of its own or in none. */
export interface Page {
  readonly id: string;
  send(method: string, params?: Fields): Promise<Fields>;
  evaluate(expression: string, more?: Fields): Promise<unknown>;
}

export async function openPage(stage: Stage, options: PageOptions): Promise<Page> {
  return options.background ? openUnseen(stage, options) : openInWindow(stage, options);
}

/** Of two windows for one ticket the later is closed at once. */
async function insist<Answer>(ask: () => Promise<Answer>): Promise<Answer> {
  for (;;) {
    try {
      return await ask();
    } catch (error) {
      if (!(error instanceof HelperLost)) throw error;
    }
  }
}

async function openInWindow({ browser, helper, offScreen }: Stage, options: PageOptions): Promise<Page> {
  // A window needs a network process; but the first one can be made while that starts.
  const isSure = !mayHaveDied();
  const keyGiven = giveKey(browser);
  // Another debugger may let the page go on before it has its bridge script, so its first address waits for that.
  const ready = Promise.withResolvers<void>();
  const ticket = ticketFor(options.address, ready.promise);
  const arrived = new Promise<Page>((resolve) => {
    expectPage(ticket, (target) => {
      const { page, prepared } = welcome(browser, target, options);
      Promise.allSettled([prepared, keyGiven]).then(() => ready.resolve());
      resolve(page);
    });
  });
  const fit = async (place: Partial<Bounds>) =>
    fitDisplay({ ...place, ...options.bounds }, await insist(() => workAreas(helper)));
  if (!isSure) await keyGiven;
  const { x: left, width: wide, height: high } = options.bounds;
  // Such a place is the last window's. The browser keeps it on a display by itself, and the helper need not load for it.
  const fitOwn = async (place: Bounds) =>
    left === undefined && wide === place.width && high === place.height ? place : fit(place);
  const mayBeOwn = options.isOwn && !(options.hidden && canConceal());
  if (mayBeOwn && (await openOwnWindow(ticket, fitOwn))) return arrived;
  const { x, y, width, height } = await fit({});
  // Only on a desktop can a window begin minimised; off-screen that comes a moment later.
  const place =
    options.hidden && !offScreen
      ? { state: 'minimized' }
      : { left: x, top: y, width, height, focused: options.focused };
  const make = `chrome.windows.create(${JSON.stringify({ type: 'popup', url: ticket, ...place })}).then(() => 0)`;
  await insist(() => helper.evaluate(make));
  return arrived;
}

async function openUnseen({ browser }: Stage, options: PageOptions): Promise<Page> {
  const blank = browser.send('Target.createTarget', { url: 'about:blank', hidden: true });
  const [{ targetId }] = await Promise.all([blank, giveKey(browser)]);
  const { sessionId } = await browser.send('Target.attachToTarget', { targetId, flatten: true });
  const { page, prepared } = welcome(browser, { id: targetId, session: sessionId }, options);
  // An order that is still on its way when the page changes its process is lost.
  await prepared;
  await page.send('Page.navigate', { url: options.address });
  return page;
}

function welcome(browser: Stage['browser'], { id, session }: Target, options: PageOptions) {
  const page: Page = {
    id,
    send: (method, params) => browser.send(method, params, session),
    evaluate: (expression, more) => evaluate(browser, session, expression, more),
  };
  const stops = new Map<string, () => void>();
  const hear = (event: ProtocolEvent) => {
    const { method, params } = event;
    if (method === 'Target.attachedToTarget') {
      begin(params.sessionId);
      return;
    }
    if (method !== 'Target.detachedFromTarget') return options.hear(event, event.sessionId !== session);
    stops.get(params.sessionId)?.();
    stops.delete(params.sessionId);
    if (params.sessionId !== session) return;
    for (const stop of stops.values()) stop();
    options.gone();
  };
  // Frames of other sites run apart from their page, each with a session of its own.
  const begin = (part: string) => {
    stops.set(part, hearSession(part, hear));
    const orders = [browser.send('Page.enable', {}, part), ...guardSession(browser, part)];
    if (part === session) orders.push(...options.prepare(page));
    orders.push(browser.send('Runtime.runIfWaitingForDebugger', {}, part));
    return Promise.allSettled(orders);
  };
  return { page, prepared: begin(session) };
}
