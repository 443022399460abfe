/*
 * Answers what is known of each shell: its path and state, its models, login and commands.
 * `createShells` keeps settings and detections in the hub's folder, and the results also in
 * memory. Questions about a state go through `shell`, which takes a result from memory, from a
 * detection under way or from disk, and only then runs `detect`. Saving settings discards the
 * remembered result and detects again, so that later answers fit the new settings. A window's
 * focus may repeat the detection of all shells.
 */
import { statSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import type {
  CmdEntry,
  KvLogin,
  KvSaveResult,
  KvShellSettings,
  ShellId,
  ShellInfo,
  ShellModels,
} from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import type { AdapterRegistry, LoginCtx, ShellAdapter } from '../adapter/index.ts';
import { compatEntryOf, type ShellMeta } from '../catalog/index.ts';
import {
  createDetectCache,
  type DetectOpts,
  detectShell,
  explicitPath,
  fallbackDirs,
  loginPath,
  shouldRecheck,
} from '../detection/index.ts';
import { isProjectRoot } from '../processes/index.ts';
import { createShellSettings, runEnv, settingsFingerprint } from '../settings/index.ts';

export interface ShellsPorts {
  registry: AdapterRegistry;
  /** The hub's own folder. */
  folder: string;
  /** The application's. */
  version: string;
  /**
   * Handed on unchanged to detection and to the adapters' `models`.
   */
  isPackaged: boolean;
  /** Hears the result of every `detectNow`. */
  onDetected?(shells: ShellInfo[]): void;
}

/** What the user's terminal would search, and then the usual places. Children get it as their `loginPath`. */
export const runPath = async (refresh = false): Promise<string> =>
  [await loginPath(refresh), ...fallbackDirs()].filter(Boolean).join(delimiter);

export function createShells({ registry, folder, version, isPackaged, onDetected }: ShellsPorts) {
  const settings = createShellSettings(join(folder, 'corvash-shells.json'), (id) => registry.get(id)?.meta);
  const disk = createDetectCache(join(folder, 'corvash-detect.json'));
  const known = new Map<ShellId, ShellInfo>();
  // Holds the last started detection of each shell. It lets simultaneous callers share one run and
  // tells an overtaken run that its result no longer counts.
  const underWay = new Map<ShellId, Promise<ShellInfo>>();
  let lastCheck = 0;

  /** The base for `shellEnv`. */
  const envFor = (id: ShellId): NodeJS.ProcessEnv => ({
    ...process.env,
    ...runEnv(settings.get(id), registry.get(id)?.meta.configEnv),
  });

  const optionsOf = (id: ShellId): DetectOpts => ({ isPackaged, bin: settings.get(id).bin, env: envFor(id) });

  // A stored detection is used only while this text is the same. A badge variable counts by
  // whether it is set, so its value stays out of that part.
  const saltOf = (meta: ShellMeta) =>
    JSON.stringify([
      version,
      compatEntryOf(meta),
      (meta.envBadges ?? []).map(({ env }) => Boolean(process.env[env])),
      settingsFingerprint({ ...settings.get(meta.id), bin: explicitPath(meta, optionsOf(meta.id)) }),
    ]);

  /** The one that was started last counts: an earlier one may have run with other settings, or before an update. */
  function detect(adapter: ShellAdapter): Promise<ShellInfo> {
    const { id } = adapter.meta;
    // Taken before the run, so that the result is filed under the settings it was made with.
    const salt = saltOf(adapter.meta);
    const detection: Promise<ShellInfo> = detectShell(adapter, optionsOf(id)).then((info) => {
      // An overtaken run hands its callers the newer one: its promise while it runs, its result
      // once it is done. The overtaken result reaches neither memory nor disk.
      if (underWay.get(id) !== detection) return underWay.get(id) ?? known.get(id) ?? info;
      underWay.delete(id);
      known.set(id, info);
      disk.set(info, salt);
      lastCheck = Date.now();
      return info;
    });
    underWay.set(id, detection);
    return detection;
  }

  function recall(meta: ShellMeta): ShellInfo | undefined {
    const stored = disk.get(meta.id, saltOf(meta));
    if (!stored) return undefined;
    known.set(meta.id, stored.info);
    // Shells are recalled one by one, each with its own time, and the newest counts. With times
    // 5000 and then 1000 it stays 5000.
    lastCheck = Math.max(lastCheck, stored.at);
    return stored.info;
  }

  /** From memory or from the disk where it can, unless `refresh` is set. */
  async function shell(id: ShellId, refresh = false): Promise<ShellInfo> {
    const adapter = registry.require(id);
    if (refresh) void loginPath(true);
    // No `await` comes before `detect` files its promise, so two calls without `refresh` can't
    // both start a run.
    return (!refresh && (known.get(id) ?? underWay.get(id) ?? recall(adapter.meta))) || detect(adapter);
  }

  /** Every shell in the catalog's order; only those not known yet are detected. */
  const detectMissing = (): Promise<ShellInfo[]> => Promise.all(registry.list().map(({ meta }) => shell(meta.id)));

  /** Every shell afresh, with one new login shell for all. */
  async function detectNow(): Promise<ShellInfo[]> {
    void loginPath(true);
    const shells = await Promise.all(registry.list().map(detect));
    onDetected?.(shells);
    return shells;
  }

  function recheckOnFocus(): void {
    if (!shouldRecheck(lastCheck)) return;
    // Set before the run ends, so that further focuses meanwhile start nothing.
    lastCheck = Date.now();
    detectNow().catch(() => {});
  }

  function clearModelCaches(): void {
    for (const adapter of registry.list()) adapter.clearModelCache?.();
  }

  /** As pages get them. */
  async function listShells(refresh: boolean): Promise<ShellInfo[]> {
    if (refresh) clearModelCaches();
    return (await (refresh ? detectNow() : detectMissing())).map(({ extra: _, ...info }) => info);
  }

  async function saveSettings(id: ShellId, input?: KvShellSettings): Promise<KvSaveResult> {
    const adapter = registry.get(id);
    if (!adapter) return { settings: {}, rejected: [] };
    const result = settings.set(id, input ?? {});
    // Without this, `shell` would go on giving the old result while the new detection runs.
    known.delete(id);
    adapter.clearModelCache?.();
    await shell(id, true);
    return result;
  }

  async function shellModels(id: ShellId): Promise<ShellModels> {
    const adapter = registry.get(id);
    // Unlike `shell`, which rejects for an unknown id, this still gives callers a list with one
    // entry.
    if (!adapter) return { models: [{ id: 'default', name: 'Default', default: true }] };
    return adapter.models({ loginPath: await runPath(), env: envFor(id), isPackaged, version, info: () => shell(id) });
  }

  const contextOf = async (info: ShellInfo): Promise<LoginCtx> => ({
    info,
    loginPath: await runPath(),
    env: envFor(info.id),
    version,
    configDir: settings.get(info.id).configDir,
  });

  async function loginOf(info: ShellInfo): Promise<KvLogin> {
    const { id } = info;
    const { login } = registry.require(id);
    // A shell that isn't `ok`, has no `login` or fails to answer ends up as `unknown`, so one
    // failed login check doesn't spoil the list of `logins`.
    const answer =
      info.state === 'ok' &&
      login &&
      (await contextOf(info)
        .then(login)
        .catch(() => {}));
    if (!answer) return { id, state: 'unknown' };
    // Whatever else an adapter returns may be personal.
    const { state, plan, gateway } = answer;
    return { id, state, ...(plan && { plan }), ...(gateway && { gateway }) };
  }

  const logins = async (): Promise<KvLogin[]> => Promise.all((await detectMissing()).map(loginOf));

  /** Empty when the shell or the folder can't be used. */
  async function shellCommands(id: ShellId, root: string): Promise<CmdEntry[]> {
    const commands = registry.get(id)?.commands;
    try {
      // Checked before `shell`, so a bad folder starts no detection. `statSync` throws for a
      // missing one, which the `catch` turns into an empty list.
      if (!commands || !isProjectRoot(root) || !statSync(root).isDirectory()) return [];
      const info = await shell(id);
      return info.state === 'ok' ? await commands({ ...(await contextOf(info)), root }) : [];
    } catch {
      return [];
    }
  }

  /** What a phone may choose from. */
  async function remoteKvrChoices(id: ShellId) {
    const adapter = registry.get(id);
    if (!adapter || (await shell(id)).state !== 'ok') throw new Error(tx('这台电脑上的 Corvash 外壳不可用'));
    return { opts: adapter.meta.opts, models: await shellModels(id) };
  }

  return {
    ...{ settings, saveSettings, envFor },
    ...{ shell, detectMissing, detectNow, listShells, recheckOnFocus },
    ...{ shellModels, clearModelCaches, logins, shellCommands, remoteKvrChoices },
  };
}
