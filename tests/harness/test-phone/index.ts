/*
 * Plays a phone for tests, with one touch-enabled browser context as the device and one page for
 * each app. A caller's lane picks the app in front of it, and every reading, step and hand-over
 * goes to that app's page. An act reads the screen, then for each step finds the place, touches or
 * types there, and waits until the page is still and the step's wish holds or times out. The
 * lanes, the opened pages, the reading count and the stop flag are shared by all callers. A lane
 * needs a launched app before it can act or be handed over. The context closes with the current
 * scope.
 */
import { readFileSync } from 'node:fs';
import { setTimeout as sleep } from 'node:timers/promises';
import type { BrowserContext, Page } from 'playwright-core';
import type {
  PhoneActed,
  PhoneClock,
  PhoneEl,
  PhoneNative,
  PhoneNativeStep,
  PhonePoint,
  PhoneRoute,
  PhoneSnap,
  PhoneStepResult,
} from '../../../packages/ai/src/phone/index.ts';
import { plainBrowser } from '../pages.ts';
import { currentScope } from '../scope.ts';
import { readScreen } from './read-screen.ts';

/**
 * In CSS pixels. It is the viewport, the size that `prepare` reports, and the source of the point
 * [180, 380] for steps that name no place.
 */
const SIZE = { width: 360, height: 760 };
/**
 * Each key serves as the page's path, the file name below `apps/` and the end of the package name,
 * so a new app needs an entry here and its HTML file.
 */
const APPS = { messenger: '信使', shop: '小店', settings: '设置' };
const ADDRESS = 'http://phone.test/';
/**
 * The longest that `settled` looks for a still screen before it makes do with the newest reading.
 */
const SETTLE_MS = 2500;

type App = keyof typeof APPS;
/** Whatever names the caller's background screen. */
interface Caller {
  /**
   * Callers that give none share the lane with the empty name.
   */
  lane?: string;
}

export interface TestPhoneOptions {
  /** Refuses what came later: `ensure`, `interrupt`, `release`, `routes`, sharing and clocks. */
  old?: boolean;
  /** How many background screens it has; one that can't say it has one. */
  screens?: number;
}

export interface TestPhone {
  native: PhoneNative;
  /** The operations' names, in the order in which they were asked for. */
  calls: string[];
  /** What a paired phone answers over its line, `routes` included. */
  answer(command: string, args: unknown): Promise<unknown>;
  /**
   * By route id; `answer` fills and empties it, and a test may also change it directly.
   */
  routes: Map<string, PhoneRoute>;
  clocks: PhoneClock[];
  /** The app's page, for a look at its state or for the hand of its user. */
  page(app: App): Promise<Page>;
  /** Everything that the shop was paid by. */
  payments(): Promise<string[]>;
  /** The user's own messages in a chat. */
  sent(name: string): Promise<string[]>;
}

/**
 * For example, the box [10, 20, 110, 60] gives [60, 40].
 */
const centre = ([left, top, right, bottom]: PhoneEl['b']): PhonePoint => [(left + right) / 2, (top + bottom) / 2];
const packageOf = (app: string) => `test.${app}`;
/**
 * One line for each element, by which two readings are compared. The flag `f` is left out, so that
 * its coming or going alone is no change; the top edge is in, so that scrolling is one.
 */
const textsOf = ({ elements }: PhoneSnap) =>
  elements.map(({ text, desc, label, f, b }) => [text, desc, label, f?.replace('f', ''), b[1]].join('|'));

/** A phone to operate: its apps are pages, touched, typed into and scrolled as on a real screen. */
export async function startTestPhone({ old = false, screens }: TestPhoneOptions = {}): Promise<TestPhone> {
  const scope = currentScope();
  const context: BrowserContext = await (await plainBrowser()).newContext({
    viewport: SIZE,
    hasTouch: true,
    isMobile: true,
    locale: 'zh-CN',
  });
  scope.resources.defer(() => context.close());
  await scope.watch(context);
  // Answers the pages from disk, so the host need not exist: `/shop` gives `apps/shop.html`. A
  // path that is no app gets an empty document.
  await context.route(`${ADDRESS}**`, (route) => {
    const app = new URL(route.request().url()).pathname.slice(1);
    return route.fulfill({
      contentType: 'text/html; charset=utf-8',
      body: app in APPS ? readFileSync(new URL(`apps/${app}.html`, import.meta.url)) : '<!doctype html>',
    });
  });

  // Holds promises rather than pages, so that two calls at the same time share one page instead of
  // opening the app twice.
  const pages = new Map<string, Promise<Page>>();
  const pageOf = (app: string): Promise<Page> => {
    const page =
      pages.get(app) ??
      context.newPage().then(async (opened) => {
        await opened.goto(ADDRESS + app);
        return opened;
      });
    pages.set(app, page);
    return page;
  };

  /** The app on each background screen. */
  const fronts = new Map<string, App | null>();
  const calls: string[] = [];
  const clocks: PhoneClock[] = [];
  const routes = new Map<string, PhoneRoute>();
  // Numbers the readings across all lanes; an empty screen uses up a number too.
  let readings = 0;
  let stopped = false;
  let handedOver: Page | undefined;
  const stop = () => {
    stopped = true;
  };
  const laneOf = (caller: unknown) => (caller as Caller | undefined)?.lane ?? '';

  async function read(caller: unknown, { shot = false, ocr = false, tree = true } = {}): Promise<PhoneSnap> {
    const app = fronts.get(laneOf(caller));
    const gen = ++readings;
    // A lane that was prepared but has no app yet, or was never prepared, reads as an empty screen
    // and not as an error.
    if (!app) return { app: null, gen, elements: [] };
    const page = await pageOf(app);
    const elements = tree ? await page.evaluate(readScreen, ocr) : [];
    const jpeg = shot ? (await page.screenshot({ type: 'jpeg', quality: 60 })).toString('base64') : undefined;
    // Reported only when one and the same element carries both flags, `e` and `f`.
    const ime = elements.some(({ f }) => f?.includes('e') && f.includes('f'));
    return { app: packageOf(app), gen, elements, ...(ime && { ime }), ...(jpeg && { jpeg }) };
  }

  // Takes readings 40 ms apart until two in a row give the same lines. On a page that never rests
  // it returns the last one after the time is up, without an error.
  async function settled(caller: unknown): Promise<PhoneSnap> {
    let last = await read(caller);
    for (const until = Date.now() + SETTLE_MS; Date.now() < until; ) {
      await sleep(40);
      const next = await read(caller);
      if (String(textsOf(next)) === String(textsOf(last))) return next;
      last = next;
    }
    return last;
  }

  /** A finger that rests where it is, or moves on to another point. */
  async function touch(page: Page, from: PhonePoint, ms: number, to = from): Promise<void> {
    const session = await context.newCDPSession(page);
    const send = (type: 'touchStart' | 'touchMove' | 'touchEnd', ...points: PhonePoint[]) =>
      session.send('Input.dispatchTouchEvent', { type, touchPoints: points.map(([x, y]) => ({ x, y })) });
    await send('touchStart', from);
    // Compares the arrays themselves: without `to` the default is the same array, and the finger
    // doesn't move. Otherwise it goes in eight equal parts, so from y 580 to 180 it moves by 50
    // each time.
    const moves = to === from ? 0 : 8;
    for (let move = 1; move <= moves; move++)
      await send('touchMove', from.map((start, axis) => start + ((to[axis]! - start) * move) / moves) as PhonePoint);
    await sleep(ms);
    await send('touchEnd');
    await session.detach();
  }

  /** Where a step acts, or why it can't be known. */
  async function placeOf(step: PhoneNativeStep, caller: unknown): Promise<PhoneStepResult & { at?: PhonePoint }> {
    // A given point wins over an element's number, and a number over a target text.
    if (step.at) return { ok: true, at: step.at };
    const page = await pageOf(fronts.get(laneOf(caller))!);
    // The number counts in the list that the page itself keeps in `shownElements`. An element that
    // has since left the document is stale, even if a similar one took its place.
    if (step.i !== undefined) {
      const box = await page.evaluate((i) => {
        const element = window.shownElements?.[i];
        const { left, top, right, bottom } = element?.getBoundingClientRect() ?? {};
        return element?.isConnected ? [left!, top!, right!, bottom!] : null;
      }, step.i);
      return box ? { ok: true, at: centre(box as PhoneEl['b']) } : { ok: false, error: 'stale element' };
    }
    // Success without a point: `carryOut` then acts in the middle of the screen, and `type` keeps
    // to the field that has the focus.
    if (!step.target) return { ok: true };
    const { elements } = await read(caller, { ocr: true });
    const labels = ({ text, desc, label }: PhoneEl) => [text, desc, label].filter(Boolean);
    // Whole labels go before parts of them: with "Pay" and "Pay later" on the screen, the target
    // "Pay" finds just the first and isn't ambiguous.
    const exact = elements.filter((element) => labels(element).includes(step.target));
    const found =
      exact.length > 0 ? exact : elements.filter((element) => labels(element).join().includes(step.target!));
    if (found.length === 0) return { ok: false, error: 'target_not_found' };
    // Nothing is touched when several fit; the caller gets up to six of them with their centres,
    // to choose by point.
    if (found.length > 1) {
      const candidates = found.slice(0, 6).map((element) => {
        const [x, y] = centre(element.b);
        return { label: labels(element)[0]!, x, y };
      });
      return { ok: false, error: 'ambiguous_target', candidates };
    }
    const src = found[0]!.f === 'o' ? 'ocr' : 'tree';
    return { ok: true, at: centre(found[0]!.b), resolved: { src, label: labels(found[0]!)[0]! } };
  }

  async function carryOut(step: PhoneNativeStep, caller: unknown): Promise<PhoneStepResult> {
    const page = await pageOf(fronts.get(laneOf(caller))!);
    // The point is split off so that it stays out of the step's result.
    const { at, ...place } = await placeOf(step, caller);
    if (!place.ok) return place;
    const middle: PhonePoint = at ?? [SIZE.width / 2, SIZE.height / 2];
    // The way of the finger, which is opposite to the direction asked for: "down" drags from [180,
    // 580] up to [180, 180], which brings lower content into view.
    const [dx, dy] = { down: [0, -400], up: [0, 400], right: [-200, 0], left: [200, 0] }[
      step.direction ?? 'down'
    ] as PhonePoint;
    switch (step.action) {
      case 'tap':
        await page.touchscreen.tap(...middle);
        break;
      case 'long_press':
        await touch(page, middle, 600);
        break;
      case 'type': {
        if (at) await page.touchscreen.tap(...at);
        // Only an `input` element counts as a field. Otherwise nothing is typed, but the result
        // stays `ok`, so the steps after it still run.
        const isField = await page.evaluate(() => document.activeElement instanceof HTMLInputElement);
        if (!isField) return { ...place, typed: false, typedCheck: 'mismatch' };
        // Selects what the field holds, so that the new text replaces it.
        await page.keyboard.press('Control+A');
        await page.keyboard.insertText(step.text ?? '');
        return { ...place, typed: true };
      }
      case 'scroll':
        await touch(page, [middle[0] - dx / 2, middle[1] - dy / 2], 80, [middle[0] + dx / 2, middle[1] + dy / 2]);
        break;
      case 'swipe':
        await touch(page, step.from!, 80, step.to!);
        break;
      case 'back':
        await page.evaluate(() => history.back());
        break;
      case 'enter':
        await page.keyboard.press('Enter');
        break;
      case 'wait':
        await sleep(Math.min(5000, step.ms ?? 1000));
    }
    return place;
  }

  /** Whether what a step waits for holds; nothing when it waits for nothing. */
  function isMet({ expect, expect_gone, expect_app }: PhoneNativeStep, snap: PhoneSnap): boolean | undefined {
    const shows = (text: string) => textsOf(snap).some((line) => line.includes(text));
    // A wish that is absent leaves `undefined` here and is filtered out. All that remain must
    // hold: with `expect` shown but `expect_gone` still there, the answer is false.
    const met = [
      expect && shows(expect),
      expect_gone && !shows(expect_gone),
      expect_app && snap.app === expect_app,
    ].filter((one) => typeof one === 'boolean');
    return met.length > 0 ? met.every(Boolean) : undefined;
  }

  async function act(given: { steps: PhoneNativeStep[] }): Promise<PhoneActed> {
    // A stop counts only for the act that is under way; one from before is forgotten here.
    stopped = false;
    const steps: PhoneStepResult[] = [];
    let last = await read(given);
    if (!last.app) throw new Error('no app');
    // Reading anew has moved the elements' numbers to the same places, as long as nothing has changed.
    for (const step of given.steps) {
      const before = last;
      // Tells a wish that held before the step from one that the step brought about.
      const pre = isMet(step, before);
      const result = await carryOut(step, given);
      last = await settled(given);
      // Goes round only while a wish is unmet; `undefined`, for no wish, ends it at once. Without
      // `timeout_s` it gives up after 8 seconds.
      for (const until = Date.now() + (step.timeout_s ?? 8) * 1000; isMet(step, last) === false && Date.now() < until; )
        last = await settled(given);
      const met = isMet(step, last);
      const [was, is] = [textsOf(before), textsOf(last)];
      // Counts lines that came and lines that went, so one altered element counts twice: three
      // give 6 and are "small", four give 8 and are "big".
      const changes = is.filter((line) => !was.includes(line)).length + was.filter((line) => !is.includes(line)).length;
      const effect = changes === 0 ? 'none' : changes > 6 ? 'big' : 'small';
      steps.push({
        ...result,
        ...(old ? { changed: changes > 0 } : { effect }),
        ...(last.app !== before.app && { switched: true }),
        ...(met !== undefined && { wait: { met, ...(pre && { pre }) } }),
      });
      // The step that ends the run is already in the results. A stop is noticed only here, so the
      // current step is finished first.
      if (!result.ok || met === false || stopped) break;
    }
    return { ...last, steps };
  }

  async function launch(app: string, caller: unknown, place = ''): Promise<PhoneSnap> {
    // Takes both `test.shop` and `shop`.
    const name = app.replace('test.', '') as App;
    if (!(name in APPS)) throw new Error('app not installed');
    const page = await pageOf(name);
    await page.evaluate((hash) => {
      location.hash = hash;
    }, place);
    // Must come before `settled`, which reads whatever app the lane has in front. The page isn't
    // loaded anew, so an app keeps its state from launch to launch.
    fronts.set(laneOf(caller), name);
    return settled(caller);
  }

  const refuse = async (): Promise<never> => {
    throw new Error('not allowed');
  };
  const status = { supported: true, a11y: true, helper: true, maker: 'test' };
  const plain: PhoneNative = {
    status: async () => ({
      ...status,
      display: fronts.size > 0 ? 1 : -1,
      act: old ? 1 : 3,
      ...(screens && { screens }),
    }),
    wireless: async () => ({ paired: true }),
    startHelper: async () => ({}),
    ensure: async () => ({ ok: true, act: 3, epoch: 1, display: -1, ...(screens && { screens }) }),
    async prepare(caller?: Caller) {
      const lane = laneOf(caller);
      // A lane that already has a screen may prepare again and keeps its app; a new one is refused
      // until `release` frees a place.
      if (!fronts.has(lane) && fronts.size >= (screens ?? 1)) throw new Error('screens:busy');
      if (!fronts.has(lane)) fronts.set(lane, null);
      return { w: SIZE.width, h: SIZE.height };
    },
    apps: async () => Object.entries(APPS).map(([app, name]) => ({ pkg: packageOf(app), name })),
    launch: async (app) => launch(app.pkg, app),
    share: async (given) => launch(given.pkg, given, encodeURIComponent(`share:${given.text}`)),
    async clock(entry) {
      clocks.push(entry);
      return { pkg: packageOf('settings') };
    },
    // The same object names the lane and says what to read.
    observe: (wish) => read(wish, wish),
    act,
    async handOver(caller?: Caller) {
      const app = fronts.get(laneOf(caller));
      if (!app) throw new Error('no app');
      const page = await pageOf(app);
      // Counts the touches from here on, for `takeBack` to report.
      await page.evaluate(() => {
        Object.assign(window, { touches: 0 });
        addEventListener('pointerdown', () =>
          Object.assign(window, { touches: Number(Reflect.get(window, 'touches')) + 1 }),
        );
      });
      handedOver = page;
      return { task: 7 };
    },
    async takeBack({ task, ...caller }) {
      if (task !== 7 || !handedOver) throw new Error('unknown task');
      const inputCount = await handedOver.evaluate(() => Number(Reflect.get(window, 'touches')));
      // A hand-over can be taken back once; a second try is an unknown task.
      handedOver = undefined;
      return { ...(await settled(caller)), inputCount };
    },
    cancel: async () => stop(),
    interrupt: async () => stop(),
    release: async (caller?: Caller) => void fronts.delete(laneOf(caller)),
  };
  const lacks = old ? { ensure: refuse, interrupt: refuse, release: refuse, share: refuse, clock: refuse } : {};
  // Each name is noted before its operation runs, so refused and failed calls are in `calls` as
  // well. Work that the operations do among themselves isn't.
  const logged = Object.entries({ ...plain, ...lacks }).map(([name, run]) => [
    name,
    (args: unknown) => {
      calls.push(name);
      return (run as (args: unknown) => Promise<unknown>)(args);
    },
  ]);
  const native: PhoneNative = Object.fromEntries(logged);

  // Reads the app's own storage, and opens its page if need be. A key that was never written gives
  // an empty list.
  const stored = async (app: App, key: string) =>
    JSON.parse((await (await pageOf(app)).evaluate((name) => localStorage.getItem(name), key)) ?? '[]');
  return {
    native,
    calls,
    clocks,
    routes,
    async answer(command, args) {
      // Everything but `routes` goes through `native` and is logged there; an unknown command is
      // refused.
      if (command !== 'routes') {
        const run = native[command as keyof PhoneNative] as ((args: unknown) => Promise<unknown>) | undefined;
        return (run ?? refuse)(args);
      }
      if (old) return refuse();
      const { op, route, id } = args as { op: string; route: PhoneRoute; id: string };
      // Saving under an id that exists replaces that route.
      if (op === 'save') routes.set(route.id, route);
      if (op === 'remove') routes.delete(id);
      return op === 'load' ? { on: true, routes: [...routes.values()] } : {};
    },
    page: pageOf,
    payments: () => stored('shop', 'paid'),
    async sent(name) {
      const messages: { from?: string; text: string }[] = await stored('messenger', `chat ${name}`);
      // A message with a `from` came from somebody else.
      return messages.filter(({ from }) => !from).map(({ text }) => text);
    },
  };
}
