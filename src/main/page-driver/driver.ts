/*
 * Builds the object through which an agent works a tab: runs that answer with text or a picture,
 * and queries about elements, focus and secret fields. A tab's name goes through `hooks.resolve`
 * to a `DrivenPage` made for that one call. Most runs pass through `onTab`, which waits for the
 * gate, keeps the tab awake and adds a fresh reading when the page has changed. `describe` and
 * `focused` share `readings`, so an element keeps the facts it was first judged by until they
 * really change.
 */
import { changeAround } from '@lumivane/ai/guard';
import {
  type AroundInfo,
  type ElementInfo,
  normalizeBrowserUrl,
  SCROLL,
  SECRET_NOTE,
  SECRET_RECTS,
} from '@lumivane/ai/page-scripts';
import { isSameText } from '@lumivane/ai/ui-labels';
import { mt } from '@lumivane/core/i18n';
import type { Guest } from '@lumivane/runtime/guests';
import { type Action, asText, createActions } from './actions.ts';
import { fillSecret } from './fill.ts';
import { closedTab, type DrivenPage, drivenPage } from './page.ts';
import { focusInfo, isAsRead, PageChanged } from './recheck.ts';
import type { PageDriver, PageHooks, PageOut, PageRun, PageTab, PageTabEntry } from './types.ts';

const MAX_PICTURE_WIDTH = 1280;

function tabLine({ id, title, url, active, mine }: PageTabEntry, bot = false): string {
  const current = bot ? mt('（当前）', ' (current)') : mt('（用户当前）', " (user's current)");
  const marks = (active ? current : '') + (mine && !bot ? mt('（你开的）', ' (opened by you)') : '');
  return `${id}${marks}${mt('：', ': ')}${title || mt('新标签页', 'New tab')} — ${url || mt('空白页', 'blank page')}`;
}

async function screenshot(page: DrivenPage, { capture, jpeg, bot }: PageHooks): Promise<PageOut> {
  await page.settle(5000);
  // The fallback is used when there is no hook or it returns null or undefined directly. A promise
  // from the hook is taken as it is, even if it resolves to nothing.
  const bytes = await page.wait(() => capture?.(page.tab) ?? page.wc.capture());
  if (bot && bytes.length === 0)
    throw new Error(
      mt(
        '截不到图：页面还没画出来，等一下再试',
        'No screenshot: the page has not been drawn yet; try again in a moment',
      ),
    );
  const picture = (await import('sharp')).default(bytes);
  // `metadata` describes the captured bytes, not the resized picture: a capture of 2560×1440 is
  // reported as such while the image is sent at 1280×720. Narrower ones keep their size.
  const { width, height } = await picture.metadata();
  picture.resize({ width: MAX_PICTURE_WIDTH, withoutEnlargement: true });
  const image = await (jpeg ? picture.jpeg({ quality: jpeg }) : picture.png()).toBuffer();
  const { title, url } = page.where();
  const { id } = page.tab;
  return {
    text: mt(
      `标签页 ${id}：${title} — ${url}（${width}×${height}）`,
      `Tab ${id}: ${title} — ${url} (${width}×${height})`,
    ),
    image: image.toString('base64'),
    mime: jpeg ? 'image/jpeg' : 'image/png',
  };
}

const scroll: Action = async (page, { direction, amount }) => {
  const isUp = direction === 'up';
  // A missing, zero or unreadable amount means one screen; 0.1 becomes 0.25 and 50 becomes 10. A
  // negative amount also becomes 0.25, so the sign comes from `direction` alone.
  const screens = Math.min(10, Math.max(0.25, Number(amount) || 1));
  const { moved } = await page.json<{ moved: number }>(SCROLL(isUp ? -screens : screens));
  const done = isUp ? mt('已向上滚动', 'Scrolled up') : mt('已向下滚动', 'Scrolled down');
  return page.answer(moved ? done : mt('滚不动了（已经到头）', 'Cannot scroll further (already at the end)'));
};

const back: Action = async (page) => {
  if (!page.wc.state.canBack) return mt('已经是第一页，没法后退', 'Already at the first page; cannot go back');
  await page.wc.go(-1);
  return page.answer(mt('已后退', 'Went back'));
};

const MOST_READINGS = 200;
interface Reading extends Pick<ElementInfo, 'words'> {
  name?: string;
  around: AroundInfo;
}
/** By tab and element, how it was when it was judged first. */
const readings = new WeakMap<Guest, Map<string, Reading>>();

/** A clock that has gone on makes no other reading: cards wait for hours, and their answers hold for one reading. */
function settled<Facts extends Partial<ElementInfo>>(wc: Guest, facts: Facts): Facts {
  const { identity, name, words, around: now } = facts;
  // Without an identity there is no key to store under, and without surroundings nothing to
  // compare, so such facts pass unchanged.
  if (!identity || !now) return facts;
  const known = readings.get(wc) ?? new Map<string, Reading>();
  readings.set(wc, known);
  const before = known.get(identity);
  const change = before && changeAround(before.around, now);
  // If nothing changed, the first surroundings overlay the new ones, so `at` stays that of the
  // first reading. After a change the new ones count, with the difference attached.
  const around = before && !change ? { ...now, ...before.around } : { ...now, ...(change && { change }) };
  const seconds = before ? (now.at - before.around.at) / 1000 : 0;
  const isNamedSo = (was = '', is = '') => isSameText(was, is, seconds, true);
  // Name and words are kept or replaced together. Both must match, given the seconds since the
  // stored reading, or the new pair is taken.
  const own = before && isNamedSo(before.name, name) && isNamedSo(before.words, words) ? before : { name, words };
  // Undefined values are left out, or the spread at the end would wipe the facts' own.
  const reading = {
    ...(own.name !== undefined && { name: own.name }),
    ...(own.words !== undefined && { words: own.words }),
    around,
  };
  // A full map is emptied at once, and its elements then count as judged for the first time.
  if (known.size >= MOST_READINGS) known.clear();
  known.set(identity, reading);
  return { ...facts, ...reading };
}

export function pageDriver(hooks: PageHooks): PageDriver {
  function pageOf(tab: PageTab, signal?: AbortSignal, pin?: string): DrivenPage {
    if (!tab.wc || tab.wc.isDestroyed()) throw closedTab();
    // Holds even for a tab that `hooks.resolve` itself has returned.
    if (hooks.session && tab.wc.session !== hooks.session)
      throw new Error(
        mt(
          '这个标签页不归这个浏览器管：先 browser_tabs 看看',
          'This tab does not belong to this browser: run browser_tabs first',
        ),
      );
    return drivenPage(hooks, tab, signal, pin);
  }
  const resolve = async (tab: unknown, signal?: AbortSignal, pin?: string) =>
    pageOf(await hooks.resolve(asText(tab), signal), signal, pin);

  /** A tab that nobody looks at takes no input unless it is kept awake. */
  const onTab =
    (act: (...args: Parameters<Action>) => Promise<PageOut>): PageRun =>
    async (args, signal, { expect = {} } = {}) => {
      // The tab is resolved after the gate, which may take long, so that the run starts from the
      // tab as it is then.
      await hooks.gate?.(signal);
      const page = await resolve(args.tab, signal);
      using held = new DisposableStack();
      held.use(await page.wc.keepAwake());
      held.defer(page.watchNewTabs());
      // The `await` matters: without it `held` would be disposed as soon as the promise was
      // returned, and the tab could lose its wakefulness and its watch on new tabs in mid-action.
      return await act(page, args, expect).catch(async (error) => {
        if (!(error instanceof PageChanged)) throw error;
        // What the model wanted to press next was meant for the page as it was.
        const now = await page.readAnew().catch(() => '');
        throw new PageChanged([error.message, now].filter(Boolean).join('\n\n'));
      });
    };

  const { click, type, press } = createActions(hooks);
  return {
    run: {
      async browser_tabs(_, signal) {
        await hooks.gate?.(signal);
        return (
          (await hooks.list(signal)).map((tab) => tabLine(tab, hooks.bot)).join('\n') || mt('没有标签页', 'No tabs')
        );
      },
      async browser_open(args, signal) {
        await hooks.gate?.(signal);
        const url = normalizeBrowserUrl(asText(args.url));
        if (!URL.canParse(url))
          throw new Error(mt('网址要以 http:// 或 https:// 开头', 'The URL must start with http:// or https://'));
        const { id, wc, mine = true } = await hooks.open(url, Boolean(args.new_tab), signal);
        const page = pageOf({ id, wc, mine }, signal);
        using _ = await wc.keepAwake();
        await page.settle();
        const text = await page.read();
        // Called by hand, because this run does not end in `page.answer`, which reports the action
        // for the others.
        page.acted();
        return text;
      },
      browser_read: onTab(async (page, { full }) => {
        await page.settle(5000);
        return page.read(Boolean(full));
      }),
      browser_screenshot: onTab((page) => screenshot(page, hooks)),
      browser_click: onTab(click),
      browser_type: onTab(type),
      browser_press: onTab(press),
      browser_scroll: onTab(scroll),
      browser_back: onTab(back),
    },
    async describe(ref, tab) {
      const page = await resolve(tab);
      const found = await page.inspect(ref);
      if (found && isAsRead(found)) return settled(page.wc, found);
      // This drops the numbers of the whole page, not just this one, so the model has to read
      // again.
      await page.forget();
      return null;
    },
    snapshot: async (tab, full) => (await resolve(tab)).snapshot(full),
    async focused(tab) {
      const page = await resolve(tab);
      return settled(page.wc, focusInfo(await page.focus()));
    },
    async page(named) {
      const { tab, where } = await resolve(named);
      return { tab: tab.id, ...where() };
    },
    async clear(tab) {
      await (await resolve(tab)).forget();
    },
    settle: async (tab, ms) => (await resolve(tab)).settle(ms),
    async fillSecret(ref, value, options) {
      if (!hooks.bot || hooks.world !== 'isolated') throw new Error('fillSecret is for Bot screens only');
      // `fillSecret` makes its own pin and needs a page bound to it, hence the callback. The page
      // gets no signal; the fill checks the one in `options` between its steps.
      return fillSecret((pin) => resolve(options.tab, undefined, pin), ref, value, options);
    },
    async noteSecrets(tab) {
      const held = await (await resolve(tab)).json<unknown>(SECRET_NOTE);
      return Array.isArray(held) ? held.map(String) : [];
    },
    async secretRects(tab) {
      const { w, h, rects } = Object(await (await resolve(tab)).json(SECRET_RECTS));
      // The answer comes out of the page, so its shape is not relied on: a box without four
      // entries is dropped, and [10, 20, null, 5] becomes [10, 20, 0, 5].
      const length = (value: unknown) => (Number.isFinite(value) ? Number(value) : 0);
      const boxes = (Array.isArray(rects) ? rects : []).filter((box) => Array.isArray(box) && box.length === 4);
      return { w: length(w), h: length(h), rects: boxes.map((box) => box.map(length)) };
    },
  };
}
