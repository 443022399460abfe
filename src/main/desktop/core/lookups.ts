import {
  type AdApp,
  type AdDisplay,
  type AdEnvelope,
  type AdWindow,
  appKey,
  isStaleInventory,
  quoted,
  sameApp,
} from '@lumivane/ai/desktop';
import { mt } from '@lumivane/core/i18n';
import type { RunOpts } from '../ports.ts';
import { isTiny } from '../rects.ts';
import { errOf } from '../tool/envelope.ts';
import type { Health } from './health.ts';

const APPS_TTL = 5000;
/** Under this name no agent may touch our own windows. */
export const OWN_NAME = 'Lumivane';

export { errOf, isTiny };

/** The snapshot in `s1`, `@s1` and `@s1:e2`. */
export const snapIdOf = (given: unknown): string =>
  String(given ?? '')
    .trim()
    .replace(/^@/, '')
    .split(':')[0]!;

export interface LookupDeps {
  run(args: string[], options?: RunOpts): Promise<AdEnvelope>;
  health: Pick<Health, 'markStale' | 'recovered'>;
  /** The id of the agents' own screen while it is open. */
  workDisplay(): string | undefined;
  ownProcesses(): Promise<number[]>;
}

/** What several operations ask of the system, with the answers that they share. */
export function createLookups({ run, health, workDisplay, ownProcesses }: LookupDeps) {
  let apps: { list: AdApp[]; at: number } | undefined;
  let loading: Promise<AdEnvelope> | undefined;
  const windowsSeen = new Map<string, AdWindow>();
  let windowsAt = 0;
  let ownSeen: number[] = [];
  /** By what was known at the last list, for those who can't wait. */
  const seemsOwn = (pid: number | undefined): boolean => pid !== undefined && ownSeen.includes(pid);

  /** Every answer of the tool comes by here. */
  function learn(args: string[], { ok, data, error }: AdEnvelope, started: number): void {
    if (isStaleInventory(error)) void health.markStale(error!);
    if (!ok) return;
    if (args[0] === 'list-windows' && Array.isArray(data)) {
      if (args.length === 1) {
        windowsSeen.clear();
        windowsAt = started;
      }
      for (const window of data as AdWindow[]) windowsSeen.set(window.id, window);
    }
    if (args[0] !== 'list-apps') return;
    const { apps: list } = Object(data) as { apps?: AdApp[] };
    if (Array.isArray(list)) apps = { list, at: Date.now() };
    health.recovered();
  }

  async function listOf<Item>(args: string[], options: RunOpts): Promise<Item[]> {
    const answer = await run(args, options);
    if (!answer.ok || !Array.isArray(answer.data)) throw errOf(answer);
    return answer.data;
  }

  /** Ours too, under our own name: the system's browser, to which they belong, has another. */
  async function everyWindow(options: RunOpts = {}): Promise<AdWindow[]> {
    const [all, own] = await Promise.all([
      listOf<AdWindow>(['list-windows'], { timeoutMs: 12_000, ...options }),
      ownProcesses(),
    ]);
    ownSeen = own;
    return all.map((window) => (seemsOwn(window.pid) ? { ...window, app_name: OWN_NAME } : window));
  }

  /** Without our own. */
  const windows = async (options?: RunOpts): Promise<AdWindow[]> =>
    (await everyWindow(options)).filter(({ pid }) => !seemsOwn(pid));
  const displays = (options: RunOpts = {}) => listOf<AdDisplay>(['list-displays'], { timeoutMs: 10_000, ...options });

  /** The programs that run. After a failure the last list, however old. */
  async function appList(isFresh = false, by?: number): Promise<AdApp[]> {
    if (!isFresh && apps && Date.now() - apps.at < APPS_TTL) return apps.list;
    // A shared question may wait far longer than somebody with a deadline can.
    if (by !== undefined) await run(['list-apps'], { timeoutMs: 15_000, by });
    else {
      loading ??= run(['list-apps'], { timeoutMs: 15_000 }).finally(() => {
        loading = undefined;
      });
      await loading;
    }
    return apps?.list ?? [];
  }

  function bundleOf(name: string): string | undefined {
    return apps?.list.find((app) => sameApp(app.name, name) || sameApp(app.bundle_id, name))?.bundle_id;
  }

  async function windowOf(app: string | undefined, id: string | undefined, signal?: AbortSignal): Promise<AdWindow> {
    const all = await windows({ signal });
    if (id) {
      const found = all.find((window) => window.id === id);
      if (found) return found;
      throw new Error(
        mt(
          `没找到窗口 ${id}：用 desktop_apps 看现在有哪些窗口`,
          `Window ${id} not found: check the current windows with desktop_apps`,
        ),
      );
    }
    if (!appKey(app)) throw new Error(mt('要给 app 或 window_id', 'app or window_id is required'));
    const own = all.filter((window) => sameApp(window.app_name, app) && window.visible !== false && !isTiny(window));
    const found =
      own.find((window) => window.is_focused) ?? own.find((window) => window.accessible !== false) ?? own[0];
    if (found) return found;
    throw new Error(
      mt(
        `${quoted(app!)} 没有看得见的窗口：用 desktop_apps 核对名字，没开就 desktop_launch`,
        `${quoted(app!)} has no visible window: check the name with desktop_apps, or start it with desktop_launch`,
      ),
    );
  }

  async function isFront(id: string, app: string, signal?: AbortSignal): Promise<boolean> {
    const all = await windows({ signal }).catch(() => []);
    if (all.find((window) => window.id === id)?.is_focused) return true;
    const own = all.filter((window) => sameApp(window.app_name, app) && window.visible !== false);
    return own.length === 1 && own[0]!.id === id;
  }

  /** A program's window that has the focus, by the last list. */
  const frontOf = (app: string): AdWindow | undefined =>
    windowsSeen.values().find((window) => window.is_focused && sameApp(window.app_name, app));

  /** Whether a program bears the same name as one of ours, so that the name alone may mean either. */
  async function sharesName(app: string): Promise<boolean> {
    const own = await ownProcesses();
    const isOurs = (pid?: number) => pid !== undefined && own.includes(pid);
    return (
      windowsSeen.values().some((window) => sameApp(window.app_name, app) && isOurs(window.pid)) ||
      Boolean(apps?.list.some((one) => sameApp(one.name, app) && isOurs(one.pid)))
    );
  }

  function displayName({ id, is_primary }: AdDisplay): string {
    if (id === workDisplay()) return mt('工作屏', 'work screen');
    return is_primary ? mt('主屏', 'main screen') : mt('屏幕', 'screen');
  }

  return {
    learn,
    windows,
    everyWindow,
    displays,
    appList,
    bundleOf,
    windowOf,
    isFront,
    frontOf,
    sharesName,
    ownProcesses,
    isOwn: async (pid: number | undefined) => pid !== undefined && (await ownProcesses()).includes(pid),
    seemsOwn,
    displayName,
    windowsSeen: windowsSeen as ReadonlyMap<string, AdWindow>,
    windowsAt: () => windowsAt,
  };
}

export type Lookups = ReturnType<typeof createLookups>;
