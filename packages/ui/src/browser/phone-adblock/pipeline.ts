/*
 * Filter lists are downloaded, compiled and handed to the phone app through the platform's adblock
 * bridge. A bridge with `adblockCompile` gets the rules as numbered lists that it compiles itself
 * and later refers to by id; any other gets one rule object, kept in IndexedDB. `applyAdblock`
 * sends the current state and reports whether rules are lacking, and `applyOrUpdate` starts a
 * download on that answer if blocking is on. The saved preference holds the switch and the last
 * result, while `useAdblockWork` carries the progress text and doubles as the lock against a
 * second run.
 */
import type { AndroidFilters } from '@lumivane/core/ad-filters';
import type { AdblockState } from '@lumivane/core/channels';
import { isRecord } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { create } from 'zustand';
import { useAppStore } from '../../frame/app/index.ts';
import type { AdblockBridge } from '../../kit/platform/index.ts';
import { preference } from '../../kit/preferences/index.ts';
import { kvStore } from './store.ts';

interface Saved {
  on: boolean;
  /** The time of the last compile in base 36. */
  version: string;
  /** The lists that the iOS app has compiled. */
  ids: string[];
  updatedAt: number;
  rules: number;
}

const LISTS = [
  { name: 'EasyList', url: 'https://easylist.to/easylist/easylist.txt' },
  { name: 'EasyPrivacy', url: 'https://easylist.to/easylist/easyprivacy.txt' },
  { name: 'EasyList China', url: 'https://easylist-downloads.adblockplus.org/easylistchina.txt' },
];
const MAX_RULES = 30_000;
const TIMEOUT_MS = 120_000;

const never: Saved = { on: true, version: '', ids: [], updatedAt: 0, rules: 0 };
/**
 * Stored values are laid over the defaults, so a record that lacks a field still gets one. A
 * record without an `ids` array is rejected.
 */
const saved = preference<Saved>('phone-adblock', never, (stored) =>
  isRecord(stored) && Array.isArray(stored.ids) ? { ...never, ...stored } : undefined,
);
const cache = kvStore('lumivane-adblock');

/** What an update is doing, while one runs. */
export const useAdblockWork = create<{ busy?: string }>(() => ({}));

const bridge = (): AdblockBridge => useAppStore.getState().platform?.adblock ?? {};
const setBusy = (busy: string | undefined) => useAdblockWork.setState({ busy });

/** Gives the phone app the current state. Answers whether it lacks the rules for it. */
export async function applyAdblock(): Promise<boolean> {
  const { adblockApply, adblockCompile } = bridge();
  if (!adblockApply) return false;
  const { on, ids } = saved.get();
  if (adblockCompile) {
    // With no compiled lists yet, "on" is sent as off. The answer asks for an update when there
    // are no ids or the app reports some of them missing, even while blocking is off.
    const answer = await adblockApply(on && ids.length > 0, { ids });
    return ids.length === 0 || Boolean(answer?.missing?.length);
  }
  if (!on) {
    await adblockApply(false, {});
    return false;
  }
  // A failed read counts as an empty cache, so the caller downloads the rules again instead of
  // failing.
  const data = (await cache.get('android').catch(() => undefined)) as AndroidFilters | undefined;
  if (data) await adblockApply(true, { data });
  return !data;
}

async function download({ name, url }: (typeof LISTS)[number], request: NonNullable<AdblockBridge['request']>) {
  const { status, body64 } = await request(url, 'GET', {}, TIMEOUT_MS);
  // `atob` yields one character per byte, which the decoder then reads as UTF-8. A status other
  // than 200 leaves the text empty, and the test below rejects empty text as well as text that
  // starts with "<".
  const bytes = status === 200 ? atob(body64) : '';
  const text = new TextDecoder().decode(Uint8Array.from(bytes, (char) => char.charCodeAt(0)));
  // A network that asks for a login first answers everything with a page of its own.
  if (/^\s*(?:<|$)/.test(text)) throw new Error(tx('{name} 下载失败（{status}）', { name, status }));
  return text;
}

/** Downloads the lists, compiles and applies them. Does nothing while it already runs. */
export async function updateAdblockLists(): Promise<void> {
  const { request, adblockApply, adblockCompile, adblockPrune } = bridge();
  // Nothing is awaited between this check and `setBusy`, so two calls in a row cannot both pass.
  if (useAdblockWork.getState().busy || !request || !adblockApply) return;
  setBusy(tx('正在下载规则…'));
  try {
    const lists = await Promise.all(LISTS.map((list) => download(list, request)));
    setBusy(tx('正在转换规则…'));
    // The compile below holds the thread until it is done; this pause gives the page a chance to
    // draw the new text first.
    await new Promise((resolve) => setTimeout(resolve, 50));
    const { compileFilters, LOGIN_EXCEPTIONS } = await import('@lumivane/core/ad-filters');
    const compiled = compileFilters([...lists, LOGIN_EXCEPTIONS.join('\n')], MAX_RULES);

    const version = Date.now().toString(36);
    // Each run gets ids of its own, so the lists in use stay untouched until the new ones are
    // complete. If a later step throws, the saved ids still name the old lists.
    const ids = adblockCompile ? compiled.webkit.map((_, index) => `jx-ab-${version}-${index}`) : [];
    if (adblockCompile) {
      const { length } = ids;
      for (const [index, id] of ids.entries()) {
        setBusy(tx('正在编译规则（{v0}/{length}）…', { v0: index + 1, length }));
        await adblockCompile(id, compiled.webkit[index]!);
      }
    } else await cache.set('android', compiled.android);
    const rules = compiled.network + compiled.cosmetic;
    // The preference is read again here, so a switch flipped during the download keeps its new
    // value. It must be saved before `applyAdblock`, which reads the ids from it.
    saved.set({ ...saved.get(), version, ids, updatedAt: Date.now(), rules });
    await applyAdblock();
    // Pruning comes last, once the app has been told to use the new ids. Its failure is ignored
    // because the new rules are already applied.
    if (adblockCompile) await adblockPrune?.(ids).catch(() => {});
  } finally {
    // This also runs after a failure; a busy text left behind would block every later update.
    setBusy(undefined);
  }
}

async function applyOrUpdate(): Promise<void> {
  // The switch is checked as well, since `applyAdblock` can report missing rules while blocking is
  // off.
  if ((await applyAdblock()) && saved.get().on) await updateAdblockLists();
}

export function startAdblock(): void {
  applyOrUpdate().catch((error) => console.error(tx('广告拦截启动失败：'), error.message));
}

const state = async (): Promise<AdblockState> => {
  const { on, updatedAt, rules } = saved.get();
  return { on, ready: on && rules > 0, ...(updatedAt > 0 && { updatedAt }) };
};

/** The same calls that a computer's window has for its own blocker. */
export const phoneAdblock = {
  get: state,
  async set(on: boolean): Promise<AdblockState> {
    // Saved first, because `applyOrUpdate` takes the switch from the preference and not from an
    // argument.
    saved.set({ ...saved.get(), on });
    await applyOrUpdate();
    return state();
  },
  async update(): Promise<AdblockState> {
    await updateAdblockLists();
    return state();
  },
};
