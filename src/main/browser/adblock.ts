/*
 * Switches ad blocking for the guest session and keeps its filters, which come from the cache file
 * or a download. `apply` puts a change into effect by setting `blocking`, which the page script
 * and `judge` consult. Scriptlets go to the browser host by host as documents are judged, and
 * `apply` withdraws them.
 */
import { stat } from 'node:fs/promises';
import type { AdblockState } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import type { GuestRequest, GuestSession, GuestVerdict } from '@lumivane/runtime/guests';
import { looksByItself } from '../looks/index.ts';
import type { Filters } from './filters.ts';
import { browserCfg, changeBrowserCfg } from './settings.ts';

export function createAdblock(cacheFile: string) {
  let filters: Filters | undefined;
  let blocking = false;
  let session: GuestSession | undefined;
  let fetching: Promise<void> | undefined;
  /** By host, the scriptlets that the browser has been given. */
  const hosts = new Map<string, Promise<unknown>>();
  const isOn = () => browserCfg().adblock !== false;

  async function apply(): Promise<void> {
    // True only with filters at hand, which is what the `filters!` further down rely on.
    blocking = isOn() && filters !== undefined;
    const given = [...hosts.values()];
    hosts.clear();
    // A scriptlet still on its way could arrive after the removal and stay, so those are awaited
    // first.
    await Promise.all(given);
    if (given.length > 0) await session?.removeStartScripts().catch(() => {});
  }

  async function readCache(): Promise<void> {
    filters ??= await (await import('./filters.ts')).cachedFilters(cacheFile);
  }

  function update(): Promise<void> {
    // Calls during a download share it; once it has ended, the next call downloads again.
    fetching ??= import('./filters.ts')
      .then(async ({ fetchFilters }) => {
        filters = await fetchFilters(cacheFile);
        await apply();
      })
      .finally(() => (fetching = undefined));
    return fetching;
  }

  function giveScriptlets(url: string): Promise<unknown> | undefined {
    const { hostname } = new URL(url);
    const source = !hosts.has(hostname) && filters?.scriptlets(url);
    if (source) hosts.set(hostname, session!.addStartScript(hostname, source).catch(console.error));
    // Further documents of a host wait for the same promise, and there is none if the host has no
    // scriptlets.
    return hosts.get(hostname);
  }

  return {
    update,

    async look(): Promise<void> {
      if (isOn()) await update();
    },

    async state(): Promise<AdblockState> {
      return { on: isOn(), ready: blocking, updatedAt: (await stat(cacheFile).catch(() => null))?.mtimeMs };
    },

    async setAdblock(on: boolean): Promise<void> {
      changeBrowserCfg({ adblock: on });
      if (on) await readCache();
      // `update` applies what it downloads. Switching off keeps the filters in memory, so
      // switching on again needs no download.
      await (on && !filters ? update() : apply());
    },

    /** The first pages wait for the cache, but not for a download. */
    async attach(started: GuestSession): Promise<void> {
      session = started;
      hosts.clear();
      session.addScript({
        world: 'adblock',
        source: (frame) => (blocking ? filters!.hiding.source(frame) : null),
        onMessage: (text, frame) => blocking && filters!.hiding.onMessage?.(text, frame),
      });
      if (!isOn()) return;
      await readCache();
      if (filters) await apply();
      else if (looksByItself()) update().catch((error) => console.error(tx('广告拦截启动失败：'), error.message));
    },

    async judge(request: GuestRequest): Promise<GuestVerdict> {
      const verdict = !blocking || filters!.judge(request);
      // Awaited before the verdict is given, so that the scriptlets are in place when the document
      // loads.
      if (blocking && verdict === true && request.type === 'Document') await giveScriptlets(request.url);
      return verdict;
    },
  };
}
