/*
 * Installs, loads, switches and removes extensions. The state file holds which ones there are and
 * which are enabled, while `loaded` and `errors` hold what became of them in the running browser.
 * Changes take turns in `inTurn`, so that reading the state, writing it and loading do not
 * interleave. `session()` is awaited before a turn is taken: starting the browser calls `loadAll`,
 * which needs a turn itself.
 */
import { createHash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { readFile, rm } from 'node:fs/promises';
import { join, resolve, sep } from 'node:path';
import type { ExtensionInfo } from '@lumivane/core/channels';
import { isRecord, parseJson } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { createQueue } from '@lumivane/core/queue';
import type { GuestSession } from '@lumivane/runtime/guests';
import { readForChange } from '../records/index.ts';
import { makeFolder, saveFile } from '../save/index.ts';
import { crxToZip } from './crx.ts';
import { infoOf, patchScripts, unpackTo } from './extension-files.ts';

/**
 * `dir` lies in our folder for store extensions, or wherever the user keeps an unpacked one.
 */
type ExtState = Record<string, { enabled: boolean; dir: string }>;
type Engine = Pick<GuestSession, 'version' | 'loadExtension' | 'disableExtension' | 'removeExtension'>;

export interface ExtensionPorts {
  folder: string;
  /** Starts the browser if need be, which calls `loadAll`. */
  session(): Promise<Engine>;
  fetch(url: string): Promise<Response>;
}

const STORE = 'https://clients2.google.com/service/update2/crx';

export function createExtensions({ folder, session, fetch }: ExtensionPorts) {
  const stateFile = join(folder, 'state.json');
  /** From our ids to the running browser's. */
  const loaded = new Map<string, string>();
  // By our id, why the last attempt to load failed; a successful load or an unload clears it.
  const errors = new Map<string, string>();
  // Set by `loadAll`, which therefore has to run before `loadOne`.
  let engine: Engine | undefined;
  const inTurn = createQueue();

  // Drops single entries that have no usable `dir`, so that one damaged entry does not cost the
  // others.
  function stateIn(stored: unknown): ExtState | undefined {
    if (!isRecord(stored)) return undefined;
    const entries = Object.entries(stored);
    return Object.fromEntries(
      entries.filter(([, entry]) => isRecord(entry) && typeof entry.dir === 'string'),
    ) as ExtState;
  }
  const readState = async (): Promise<ExtState> =>
    stateIn(parseJson(await readFile(stateFile, 'utf8').catch(() => ''))) ?? {};

  // An undefined entry removes the extension, because `JSON.stringify` leaves out such values.
  async function setEntry(id: string, entry: ExtState[string] | undefined): Promise<void> {
    await makeFolder(folder);
    await saveFile(stateFile, JSON.stringify({ ...readForChange(stateFile, stateIn), [id]: entry }, null, 2));
  }

  // Takes either our id or the one the running browser gave.
  async function find(given: string) {
    const found = Object.entries(await readState()).find(([id]) => id === given || loaded.get(id) === given);
    return found && { id: found[0], ...found[1] };
  }

  // The separator matters: without it, a sibling such as `extensions-old` would pass for a part of
  // `extensions`.
  const isOurs = (dir: string) => resolve(dir).startsWith(folder + sep);

  async function loadOne(id: string, dir: string): Promise<void> {
    try {
      // A folder that the user chose is left as it is; only our own copies are patched.
      if (isOurs(dir)) await patchScripts(dir);
      loaded.set(id, await engine!.loadExtension(dir));
      errors.delete(id);
    } catch (error) {
      // Kept rather than thrown, so that `loadAll` goes on with the rest. The prefix that names
      // the browser's command is cut off.
      errors.set(id, (error as Error).message.replace(/^Extensions\.\w+: /, ''));
    }
  }

  /** Disabling keeps what the extension has stored. */
  async function unload(id: string, how: 'disableExtension' | 'removeExtension'): Promise<void> {
    const copy = loaded.get(id);
    loaded.delete(id);
    errors.delete(id);
    if (copy) await engine?.[how](copy).catch(console.error);
  }

  async function add(id: string, dir: string): Promise<ExtensionInfo> {
    // Saved before loading, so an extension that fails to load is still listed, with its error. A
    // running copy is then unloaded to make room for the new version, and disabling it keeps its
    // stored data.
    await setEntry(id, { enabled: true, dir });
    await unload(id, 'disableExtension');
    await loadOne(id, dir);
    return infoOf(id, dir, true, errors.get(id));
  }

  return {
    /** For a browser that has just started. */
    loadAll: (started: Engine) =>
      inTurn(async () => {
        engine = started;
        // Ids from the previous browser mean nothing to the new one.
        loaded.clear();
        for (const [id, { enabled, dir }] of Object.entries(await readState()))
          if (enabled && existsSync(dir)) await loadOne(id, dir);
      }),

    list: async (): Promise<ExtensionInfo[]> =>
      Promise.all(
        Object.entries(await readState()).map(([id, { dir, enabled }]) => infoOf(id, dir, enabled, errors.get(id))),
      ),

    async install(idOrUrl: string): Promise<ExtensionInfo> {
      const id = /[a-p]{32}/.exec(idOrUrl)?.[0];
      if (!id) throw new Error(tx('没认出插件 ID：请粘贴 Chrome 网上应用店里插件页面的链接，或 32 位的插件 ID'));
      // `x` holds a query of its own, hence the encoding: it decodes to `id=`, the id and `&uc`.
      const query = `response=redirect&prodversion=${(await session()).version}&acceptformat=crx2,crx3&x=id%3D${id}%26uc`;
      const reply = await fetch(`${STORE}?${query}`).catch((error) => {
        throw new Error(tx('下载插件失败（{status}）', { status: error.cause?.code ?? error.message }));
      });
      if (!reply.ok) throw new Error(tx('下载插件失败（{status}）', { status: reply.status }));
      const crx = Buffer.from(await reply.arrayBuffer());
      // Asked before the signature, so that an empty answer is reported as such and not as a bad
      // package.
      if (crx.length < 100) throw new Error(tx('应用店没有返回插件（可能已下架，或只能在 Chrome 里装）'));
      const zip = crxToZip(crx, id);
      // Unpacking and adding share one turn, so no toggle or removal can come between them. The
      // signature has been checked by then, before anything is written.
      const info = await inTurn(() => unpackTo(zip, join(folder, id)).then(() => add(id, join(folder, id))));
      // The extension stays installed and listed even so.
      if (info.error) throw new Error(tx('装好了，但加载失败：{v0}', { v0: info.error }));
      return info;
    },

    async loadUnpacked(dir: string): Promise<ExtensionInfo> {
      if (!existsSync(join(dir, 'manifest.json'))) throw new Error(tx('这个文件夹里没有 manifest.json'));
      await session();
      return inTurn(async () => {
        // A folder that is already known keeps its id. Otherwise the id comes from a hash of the
        // path, so the same path gives the same id again.
        const known = Object.entries(await readState()).find(([, entry]) => entry.dir === dir);
        return add(known?.[0] ?? `local-${createHash('sha256').update(dir).digest('hex').slice(0, 12)}`, dir);
      });
    },

    async toggle(given: string, enabled: boolean): Promise<void> {
      if (enabled && (await find(given))) await session();
      await inTurn(async () => {
        // Looked up again, as the extension may have been removed while this waited for its turn.
        const entry = await find(given);
        if (!entry) return;
        await setEntry(entry.id, { enabled, dir: entry.dir });
        await (enabled ? loadOne(entry.id, entry.dir) : unload(entry.id, 'disableExtension'));
      });
    },

    remove: (given: string) =>
      inTurn(async () => {
        const entry = await find(given);
        if (!entry) return;
        await unload(entry.id, 'removeExtension');
        if (isOurs(entry.dir)) await rm(entry.dir, { recursive: true, force: true });
        // Comes last: if deleting the files fails, the entry remains and the removal can be tried
        // again.
        await setEntry(entry.id, undefined);
      }),

    async pageOf(given: string, page: 'popup' | 'options'): Promise<{ url: string; title: string }> {
      const entry = await find(given);
      if (entry?.enabled) await session();
      // Read after the browser has started, since `loadAll` fills the map anew.
      const copy = entry && loaded.get(entry.id);
      if (!copy) throw new Error(tx('插件没有启用'));
      const info = await infoOf(entry.id, entry.dir, true);
      const path = page === 'popup' ? info.popup : info.options;
      if (!path) throw new Error(page === 'popup' ? tx('这个插件没有弹出页') : tx('这个插件没有选项页'));
      return { url: `chrome-extension://${copy}/${String(path).replace(/^\//, '')}`, title: info.name };
    },
  };
}
