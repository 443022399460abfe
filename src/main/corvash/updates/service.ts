/*
 * Finds out how each shell can be updated, looks up its newest version and starts the update, with
 * what it needs of the application handed in as ports. `overview`, `latest` and `run` take the
 * shell's state and plan from `planOf`; a shell with a bundle leaves that path, and `run` opens
 * the bundle instead. Updates and other operations exclude each other: the updater's `busy` counts
 * what `guardOp` has under way, and `guardOp` refuses while the updater is at work. Newest
 * versions are shared through `latestCache`, which a detection after an update clears for that
 * shell.
 */
import { delimiter } from 'node:path';
import type { LatestInfo, ShellId, ShellInfo, UpdateOverview, UpdateRow, UpdateStart } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { readRegularNow } from '../../regular-files/index.ts';
import type { ShellAdapter } from '../adapter/index.ts';
import { realPath } from '../detection/index.ts';
import { shellEnv } from '../environment/index.ts';
import { dshBundle, dshLatest } from './bundle.ts';
import { createUpdater, isActive } from './jobs.ts';
import { updateInfoOf } from './methods.ts';
import { isNewer, latestVersion, type Plan, planUpdate, verifyPlan } from './plan.ts';

export interface UpdatePorts {
  adapter(id: ShellId): Pick<ShellAdapter, 'meta' | 'clearModelCache'> | undefined;
  shell(id: ShellId, refresh?: boolean): Promise<ShellInfo>;
  detectMissing(): Promise<ShellInfo[]>;
  envFor(id: ShellId): NodeJS.ProcessEnv;
  runPath(): Promise<string>;
  /** On that shell, or on all. */
  runningChats(id?: ShellId): number;
  /** Answers the error's text, if any. */
  openPath(path: string): Promise<string>;
  log(line: string): void;
}

/**
 * Ten minutes: an answer from 12:00 serves until just before 12:10, and one confirmed by an update
 * expires likewise.
 */
const LATEST_TTL_MS = 600_000;

const PLAIN_OUTPUT = {
  ...{ NO_COLOR: '1', HOMEBREW_NO_ENV_HINTS: '1', HOMEBREW_NO_COLOR: '1' },
  ...{ npm_config_color: 'false', npm_config_fund: 'false', npm_config_update_notifier: 'false' },
};

/** The npm that started the application hands down its own prefix, and the update would be installed there. */
const withoutOwnNpm = (env: NodeJS.ProcessEnv) =>
  env.npm_lifecycle_event ? Object.fromEntries(Object.entries(env).filter(([name]) => !name.startsWith('npm_'))) : env;

/** An isolated instance may be told by a file that chats are running. */
function pretendedChats(): number {
  const { KQ_USER_DATA, KQ_KVR_UPDATE_BUSY } = process.env;
  // A text that is no number becomes NaN, which `|| 0` turns into 0; otherwise it would spread
  // through the sum in `busy`.
  return (KQ_USER_DATA && KQ_KVR_UPDATE_BUSY && Number(readRegularNow(KQ_KVR_UPDATE_BUSY)?.toString())) || 0;
}

/**
 * Undefined for other shells and without a path; callers then go on with the plan.
 */
const bundleOf = ({ id, path }: ShellInfo) => (id === 'deepseek' && path ? dshBundle(realPath(path)) : undefined);
const fetchFeed = (address: string) => fetch(address, { signal: AbortSignal.timeout(8000) });

export function createUpdates({ adapter, shell, runPath, runningChats, ...ports }: UpdatePorts) {
  /** With `confirmedPath`, `v` is what an update left there of a shell whose newest version can't be looked up. */
  const latestCache = new Map<ShellId, { at: number; v?: string; confirmedPath?: string }>();
  const opsBusy = new Map<ShellId, number>();

  async function planOf(id: ShellId) {
    const info = await shell(id);
    // Empty parts are dropped: `/a::/b` gives `/a` and `/b`.
    const dirs = (await runPath()).split(delimiter).filter(Boolean);
    const path = info.state === 'missing' ? undefined : info.path;
    return { info, dirs, planned: planUpdate(adapter(id)?.meta, path, { dirs }) };
  }

  /** A shell's extra variables never reach a package manager's scripts. */
  function updateEnv({ id, tool, pathAdd }: Plan, dirs: string[]) {
    const base = tool === 'self' ? ports.envFor(id) : process.env;
    // The plan's own folders come first, so a program that lies in both is taken from there.
    return shellEnv(withoutOwnNpm(base), [...pathAdd, ...dirs].join(delimiter), PLAIN_OUTPUT);
  }

  // The cached version goes before the forced detection, as it belongs to the state before.
  // `after` may store its entry only once this is done, or it would be deleted again.
  function detectAgain(id: ShellId): Promise<ShellInfo> {
    adapter(id)?.clearModelCache?.();
    latestCache.delete(id);
    return shell(id, true);
  }

  const updater = createUpdater({
    busy: (id) => runningChats(id) + (opsBusy.get(id) ?? 0) + pretendedChats(),
    async after(id) {
      const { version, path } = await detectAgain(id);
      const { planned } = await planOf(id);
      // This plan has no way to ask for the newest version, so the one found right after the
      // update stands for it. `latest` reports it as up to date while path and version stay the
      // same and the entry is fresh.
      if (planned.ok && !planned.plan.latest && version && path) {
        latestCache.set(id, { at: Date.now(), v: version, confirmedPath: path });
      }
      return version;
    },
    // Nobody awaits this detection, so a failure has to end here or it would be an unhandled
    // rejection.
    ended: (id) => void detectAgain(id).catch(() => {}),
    log: ports.log,
  });

  /** Why no turn may start on the shell now, if so. */
  const updatingMsg = (id: ShellId): string | undefined =>
    updater.updating(id) ? tx('{name} 正在更新，更新完再试', { name: adapter(id)?.meta.name ?? id }) : undefined;

  /** Runs a fork, rollback, compaction or goal: never during its shell's update, which in turn waits for it. */
  async function guardOp<Result>(
    request: unknown,
    operation: () => Result | Promise<Result>,
  ): Promise<Result | { ok: false; error: string }> {
    // `Object(null)` is `{}`, so a request of any form gives undefined here at worst and doesn't
    // throw.
    const id: unknown = Object(request).harness?.shell;
    if (typeof id !== 'string') return operation();
    const error = updatingMsg(id);
    if (error) return { ok: false, error };
    // Nothing is awaited between the check above and this count, so no update can slip in between.
    opsBusy.set(id, (opsBusy.get(id) ?? 0) + 1);
    try {
      return await operation();
    } finally {
      // Failed operations are counted off, too, or the shell would stay busy. With two at once the
      // count goes 2, 1, and then the entry is removed.
      opsBusy.set(id, opsBusy.get(id)! - 1);
      if (opsBusy.get(id) === 0) opsBusy.delete(id);
    }
  }

  async function rowsOf({ id }: ShellInfo): Promise<UpdateRow[]> {
    const { info, planned } = await planOf(id);
    const bundle = bundleOf(info);
    if (bundle) return [{ id, method: 'native', oneClick: true, command: `open "${bundle}"` }];
    const row = updateInfoOf(adapter(id)!.meta, info.path && realPath(info.path));
    // A shell without a row gives an empty list, which `flat` in `overview` makes vanish.
    return row ? [{ ...row, oneClick: planned.ok }] : [];
  }

  async function overview(): Promise<UpdateOverview> {
    const rows = await Promise.all((await ports.detectMissing()).map(rowsOf));
    return { busy: runningChats(), shells: rows.flat() };
  }

  async function latest(id: ShellId): Promise<LatestInfo> {
    if (!adapter(id)) return {};
    const { info, dirs, planned } = await planOf(id);
    const bundle = bundleOf(info);
    if (bundle) return dshLatest(bundle, fetchFeed).catch(() => ({}));
    const current = info.version;
    if (!planned.ok) return { current };
    const { plan } = planned;
    const cached = latestCache.get(id);
    let entry = cached && Date.now() - cached.at < LATEST_TTL_MS ? cached : undefined;
    if (!plan.latest) {
      return entry && entry.confirmedPath === info.path && entry.v === current
        ? { current, upToDate: true }
        : { current };
    }
    // A confirmed entry was stored when the plan had no lookup. Now it has one, so the real answer
    // replaces it.
    if (!entry || entry.confirmedPath) {
      // A lookup that yields no version is kept as well, so it isn't repeated on every call.
      entry = { v: await latestVersion(plan, { dirs, env: updateEnv(plan, dirs) }), at: Date.now() };
      latestCache.set(id, entry);
    }
    // Only a plain false leads on to `upToDate`. Any other answer leaves that open and names the
    // version found, if there is one.
    if (isNewer(entry.v, current) !== false) return { current, ...(entry.v && { latest: entry.v }) };
    // Brew answers from its local tap, which only the upgrade itself refreshes.
    return plan.tool === 'brew' ? { current } : { current, latest: entry.v, upToDate: true };
  }

  async function run(id: ShellId, options?: { now?: unknown }): Promise<UpdateStart> {
    if (!adapter(id)) return { state: 'fallback', reason: 'method' };
    const { info, dirs, planned } = await planOf(id);
    const bundle = bundleOf(info);
    if (bundle) {
      const error = await ports.openPath(bundle);
      // A failure comes back as text, so it must be thrown for the caller to notice.
      if (error) throw new Error(error);
      return { state: 'external' };
    }
    if (!planned.ok) return { state: 'fallback', reason: planned.reason };
    const { plan } = planned;
    const env = updateEnv(plan, dirs);
    // The plan is verified only when no job is active; otherwise `start` is reached straight away.
    if (!isActive(updater.get(id)) && !(await verifyPlan(plan, { env })))
      return { state: 'fallback', reason: 'method' };
    // `now` arrives untyped, so nothing but `true` itself counts: 1 or 'yes' is taken as false.
    return updater.start(plan, env, { now: options?.now === true, from: info.version });
  }

  return { updater, overview, latest, run, guardOp, updatingMsg };
}
