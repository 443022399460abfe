// The steps that all runs are made of.
import { setTimeout as sleep } from 'node:timers/promises';
import { withinSight } from '@lumivane/ai/guard';
import {
  CLEAR_REFS,
  type ElementInfo,
  FOCUS_INFO,
  type FocusRaw,
  formatSnap,
  INSPECT,
  type InspectInfo,
  LOCATE,
  type LocateInfo,
  SNAPSHOT,
  type Snap,
} from '@lumivane/ai/page-scripts';
import type { KeyMod } from '@lumivane/core/channels';
import { mt } from '@lumivane/core/i18n';
import type { Guest } from '@lumivane/runtime/guests';
import { cdpInput } from '../guests/index.ts';
import { DialogOpen } from './dialogs.ts';
import { PageChanged } from './recheck.ts';
import type { PageHooks, PageInput, PageTab } from './types.ts';

const BOT_WORLD = 1209;
const TEXT_AFTER_ACTION = 1200;
/** Beyond the snapshot's own limits, which a page can tamper with in its world. */
const MAX_ANSWER = 100_000;

const cdpPageInput: PageInput = {
  click: (wc, x, y) => cdpInput(wc).click(x, y),
  key: (wc, key, mods) => cdpInput(wc).key(key, mods),
  text: (wc, text) => cdpInput(wc).text(text),
};

export const closedTab = () => new Error(mt('这个标签页已经关了', 'This tab has been closed'));

export const missingRef = (ref: number) =>
  new PageChanged(
    mt(
      `页面上找不到 [${ref}]（页面可能变了）：先 browser_read 拿新的编号`,
      `Cannot find [${ref}] on the page (the page may have changed): run browser_read first to get new refs`,
    ),
  );

/** Runs scripts where the page cannot see them, and gives up on a page that does not answer. */
export const isolatedExec =
  (ms = 10_000, world = BOT_WORLD) =>
  (wc: Guest, code: string): Promise<unknown> => {
    const late = Promise.withResolvers<never>();
    const seconds = Math.max(1, Math.round(ms / 1000));
    const text = mt(
      `页面 ${seconds} 秒没有响应（可能弹着对话框或卡住了）`,
      `The page did not respond within ${seconds} s (a dialog may be open, or it is stuck)`,
    );
    const timer = setTimeout(() => late.reject(new Error(text)), ms);
    const answer = wc.evaluate(code, { world: `driver-${world}`, userGesture: true });
    return Promise.race([answer, late.promise]).finally(() => clearTimeout(timer));
  };

const mainExec = (wc: Guest, code: string) => wc.evaluate(code, { userGesture: true });

/** The numbers that a tab's elements have had. None is given again, so a call made from an old reading presses nothing else. */
const nextNumber = new WeakMap<Guest, number>();

export type DrivenPage = ReturnType<typeof drivenPage>;

/** One tab for the length of one run. */
export function drivenPage(hooks: PageHooks, tab: PageTab, signal?: AbortSignal, pin?: string) {
  const { wc } = tab;
  const { world = 'main', input = cdpPageInput, exec = world === 'main' ? mainExec : isolatedExec() } = hooks;
  const opts = { world, pin };
  const { veil = (text: string) => text } = hooks;
  const where = () => ({ url: veil(wc.state.url), title: veil(wc.state.title) });
  const dialog = () => hooks.dialog?.(wc);
  const newTabs: string[] = [];

  function checkAlive(): void {
    if (wc.isDestroyed()) throw closedTab();
    if (wc.state.crashed)
      throw new Error(
        mt('这个网页崩溃了：用 browser_open 重新打开', 'The page has crashed: open it again with browser_open'),
      );
  }

  /** A page answers nothing while it shows a dialog, and one that is stuck must not keep a stopped turn waiting. */
  async function wait<T>(step: () => Promise<T>, stop = signal): Promise<T> {
    const ended = Promise.withResolvers<never>();
    function check(): void {
      checkAlive();
      if (stop?.aborted) throw new Error(mt('已停止', 'Stopped'));
      const open = dialog();
      if (open) throw new DialogOpen(open);
    }
    check();
    const recheck = () => void Promise.resolve().then(check).catch(ended.reject);
    const stops = (['dialog', 'state', 'closed'] as const).map((event) => wc.on(event, recheck));
    stop?.addEventListener('abort', recheck);
    try {
      return await Promise.race([step(), ended.promise]);
    } finally {
      for (const end of stops) end();
      stop?.removeEventListener('abort', recheck);
    }
  }

  /** A dialog that opens meanwhile is the page's answer to this input. */
  async function send(step: () => Promise<void>): Promise<void> {
    const before = dialog();
    await wait(step).catch((error) => {
      if (before || !(error instanceof DialogOpen)) throw error;
    });
  }

  const run = async (code: string) => String(await wait(() => exec(wc, code)));
  const seen = (_: string, value: unknown) => (typeof value === 'string' ? veil(value) : value);
  const json = async <T>(code: string): Promise<T> => JSON.parse(await run(code), seen);

  async function facts<T extends Partial<ElementInfo>>(code: string): Promise<T | null> {
    const found = await json<T>(code);
    return 'missing' in found ? null : withinSight(found);
  }

  /** Waits for the load to end, and then for the page's scripts to draw. */
  async function settle(timeout = 15_000): Promise<void> {
    const end = Date.now() + timeout;
    await sleep(300);
    while (!wc.isDestroyed() && wc.state.loading && Date.now() < end && !dialog() && !signal?.aborted) await sleep(150);
    await sleep(350);
  }

  async function snapshot(full = false): Promise<Snap> {
    const next = nextNumber.get(wc) ?? 1;
    const snap = await json<Snap>(SNAPSHOT(full, opts, next));
    nextNumber.set(wc, Math.max(next, ...snap.items.map(({ ref }) => ref + 1)));
    return snap;
  }

  /** The page, or what keeps it from being read. */
  async function read(full = false, textLimit?: number): Promise<string> {
    const { error } = wc.state;
    const { url } = where();
    if (error) throw new Error(mt(`打不开 ${url}（${error}）`, `Cannot open ${url} (${error})`));
    try {
      const snap = await snapshot(full);
      const text = formatSnap(tab.id, tab.mine, { ...snap, text: snap.text.slice(0, textLimit) });
      return text.slice(0, MAX_ANSWER).toWellFormed();
    } catch (error) {
      if (error instanceof DialogOpen) return error.message;
      throw error;
    }
  }

  /** Calls that the model has made from its last reading find nothing any more. */
  const forget = () => run(CLEAR_REFS(opts));

  function acted(): void {
    Promise.resolve(tab)
      .then(hooks.acted)
      .catch(() => {});
  }

  return {
    ...{ tab, wc, where, opts, signal, dialog, wait, run, json, settle, snapshot, read, acted },
    inspect: (ref: number) => facts<InspectInfo>(INSPECT(ref, opts)),
    focus: async () => withinSight(await json<FocusRaw>(FOCUS_INFO)),
    forget,
    /** With new numbers only. */
    async readAnew(): Promise<string> {
      await forget();
      return read(false, TEXT_AFTER_ACTION);
    },
    click: (x: number, y: number) => send(() => input.click(wc, x, y)),
    key: (key: string, mods?: KeyMod[]) => send(() => input.key(wc, key, mods)),
    text: (text: string) => send(() => input.text(wc, text)),

    /** Scrolls the element into view; the pause lets the page come to rest. */
    async locate(ref: number, pause: boolean): Promise<LocateInfo> {
      const found = await facts<LocateInfo>(LOCATE(ref, opts));
      if (!found) throw missingRef(ref);
      if (pause) await sleep(120);
      return found;
    },

    /** From now on the answer names the tabs that the page opens. */
    watchNewTabs: () =>
      wc.session.on('newTab', ({ opener, url }) => opener === wc && newTabs.push(veil(url).slice(0, 300))),

    /** The action has been done, so nothing that follows is a failure: the model might do it again. */
    async answer(head: string): Promise<string> {
      await settle(8000);
      const after = await read(false, TEXT_AFTER_ACTION).catch((error: Error) => error.message);
      const opened = newTabs
        .slice(0, 3)
        .map((url) =>
          mt(`页面开了一个新标签页（见 browser_tabs）：${url}`, `The page opened a new tab (see browser_tabs): ${url}`),
        );
      acted();
      return [head, ...opened, '', after].join('\n');
    },
  };
}
