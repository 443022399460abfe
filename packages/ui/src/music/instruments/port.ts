/*
 * Connects the window to the instrument library and opens its pages. Calls go through one port,
 * chosen on first use and kept in `port`; the engine's port adds the language and, when asked, the
 * open project.
 */
import { getLang, tx } from '@lumivane/core/i18n';
import type { LibraryCallOptions, LibraryPort } from '@lumivane/core/music';
import { useAppStore } from '../../frame/app/index.ts';
import { isMac } from '../../kit/shortcuts/index.ts';
import { currentProject, musicClient } from '../session/index.ts';

/** The library over the window's connection to the engine. */
export function createEngineLibraryPort(): LibraryPort {
  return {
    async call(verb, ...rest) {
      const [args = {}, options] = rest as [args?: (typeof rest)[0], options?: LibraryCallOptions];
      const handle = options?.project ? currentProject()?.handle : undefined;
      // A call that needs a project is answered here without reaching the engine when none is
      // open.
      if (options?.project && !handle) return { ok: false, error: { code: 'no_project', message: 'no project' } };
      return musicClient().library(verb, args, { lang: getLang(), ...(handle && { project: handle }) });
    },
    subscribe: (handler) => musicClient().onLibrary(handler),
  };
}

export const libraryBridge = () => useAppStore.getState().platform?.music?.library;

/**
 * Null and undefined become an empty string, which fails the test.
 */
export const isSecure = (address: string | null | undefined): address is string => /^https:/i.test(address ?? '');

export function openPage(address: string | null | undefined): void {
  if (isSecure(address)) void libraryBridge()?.openUrl(address);
}

export const revealLabel = (): string => (isMac() ? tx('在访达中显示') : tx('在文件夹中显示'));

let port: LibraryPort | null = null;

/** The window's way to the library: the platform's own, or the engine's. */
export function libraryPort(): LibraryPort {
  // The choice is made once: a platform port that appears after the first call is not picked up.
  port ??= libraryBridge()?.port?.() ?? createEngineLibraryPort();
  return port;
}

export const callLibrary: LibraryPort['call'] = (...args) => libraryPort().call(...args);
