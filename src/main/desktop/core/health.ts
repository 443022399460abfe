/*
 * Keeps track of whether the desktop tool can read the system, and refuses calls while it can't.
 * The gate checks the settings and the installed tool, runs a check on first use, and throws as
 * long as an error about stale records is held. Such an error is reported from outside through
 * markStale and is dropped by a later check that succeeds. Other failures show in the state but
 * don't close the gate.
 */
import { execFile } from 'node:child_process';
import { type AdEnvelope, type AdError, adErrorText } from '@lumivane/ai/desktop';
import type { DesktopSettings, DesktopStatus } from '@lumivane/core/channels';
import { mt, tx } from '@lumivane/core/i18n';
import type { DesktopPaths, RunOpts } from '../ports.ts';

const MOST_LISTED = 20;
const CHECK_AGAIN = 60_000;

/** Short, for the settings page. */
export const uiError = (error?: AdError): string =>
  error ? `${error.code} · ${error.message}`.slice(0, 300) : tx('电脑操作没有结果');

interface Entry {
  name?: string;
  app?: string;
  app_name?: string;
  bundle_id?: string;
  pid?: number;
}

/** The records that an error itself names. */
export function staleList({ details = {} }: AdError): string[] {
  // The first of these fields that holds a list is used, and the others are ignored; with none,
  // the result is empty.
  const places = ['records', 'stale', 'apps', 'entries', 'unstable', 'candidates'];
  const list = places.map((place) => details[place]).find(Array.isArray) ?? [];
  return list.slice(0, MOST_LISTED).map((entry: string | Entry) => {
    if (typeof entry === 'string') return entry;
    // Object() turns null or a number into an object, so that taking it apart can't throw; such an
    // entry is shown as "?".
    const { name, app, app_name, bundle_id, pid } = Object(entry) as Entry;
    const shown = name ?? app ?? app_name ?? bundle_id ?? '?';
    return pid === undefined ? shown : `${shown} (pid ${pid})`;
  });
}

function isAlive(pid: number): boolean {
  try {
    // Signal 0 sends nothing and just tests whether the process exists. EPERM means that it does,
    // but belongs to another user.
    process.kill(pid, 0);
    return true;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM';
  }
}

/** Finds the records without a process in macOS's own list. */
export function parseStaleApps(listing: string, alive = isAlive): string[] {
  // Splits ahead of each numbered heading and keeps the heading in its record, so that name and
  // pid are read from the same one.
  const stale = listing.split(/\n(?=\s*\d+\) ")/).flatMap((record) => {
    const name = /^\s*\d+\) "([^"]+)"/.exec(record)?.[1];
    const pid = /\bpid = (-?\d+)/.exec(record)?.[1];
    // A pid of 0 or below counts as gone without asking: process.kill would take it for a process
    // group.
    if (!name || pid === undefined || (Number(pid) > 0 && alive(Number(pid)))) return [];
    return [`${name} (pid ${Number(pid)})`];
  });
  return stale.slice(0, MOST_LISTED);
}

/**
 * Never rejects: a failed or timed out listing gives an empty list.
 */
export const macStaleApps = (): Promise<string[]> =>
  new Promise((resolve) => {
    const limits = { timeout: 5000, maxBuffer: 8 * 1024 * 1024 };
    execFile('/usr/bin/lsappinfo', ['list'], limits, (error, text) => resolve(error ? [] : parseStaleApps(text)));
  });

export interface HealthDeps {
  paths(): DesktopPaths;
  settings(): DesktopSettings;
  run(args: string[], options?: RunOpts): Promise<AdEnvelope>;
  staleApps(): Promise<string[]>;
  changed(): void;
}

/** Whether the tool can read anything at all. A system with stale records is left alone for a minute. */
export function createHealth({ paths, settings, run, staleApps, changed }: HealthDeps) {
  let health: DesktopStatus['health'];
  let checkedAt = 0;
  let staleErr: AdError | undefined;
  let looking: Promise<string[]> | undefined;

  async function markStale(error: AdError): Promise<void> {
    staleErr = error;
    // Shows at once what the error itself names; the system's own list is slower and replaces this
    // below.
    health = { ok: false, message: tx('系统里有残留的应用记录'), stale: staleList(error) };
    checkedAt = Date.now();
    changed();
    // Calls that come while a search is running share it.
    looking ??= staleApps()
      .catch(() => [])
      .finally(() => {
        looking = undefined;
      });
    const stale = await looking;
    // During the search a newer error may have come or a check may have succeeded. Then this
    // result is out of date and is dropped.
    if (stale.length === 0 || staleErr !== error || health?.ok !== false) return;
    health = { ...health, stale };
    changed();
  }

  async function checkHealth(): Promise<AdEnvelope> {
    const answer = await run(['list-apps'], { timeoutMs: 15_000 });
    checkedAt = Date.now();
    if (answer.ok) {
      staleErr = undefined;
      health = { ok: true };
    } else if (answer.error !== staleErr) health = { ok: false, message: uiError(answer.error) };
    changed();
    return answer;
  }

  function requireReady(): void {
    if (!settings().enabled)
      throw new Error(
        mt(
          '电脑操作在设置里关掉了：告诉用户，要用的话在 设置 › 电脑操作 里打开',
          'Computer use is turned off in Settings: tell the user; it can be turned on in Settings › Computer Control',
        ),
      );
    if (!paths().bin) throw new Error(adErrorText({ code: 'NOT_INSTALLED', message: 'agent-desktop not found' }));
  }

  return {
    markStale,
    checkHealth,
    requireReady,
    /** Every tool call passes it first. */
    async gate(): Promise<void> {
      requireReady();
      // While stale, a call within 60 seconds gets the held error again without running anything.
      if (checkedAt === 0 || (staleErr && Date.now() - checkedAt > CHECK_AGAIN)) await checkHealth();
      if (staleErr) throw new Error(adErrorText(staleErr));
    },
    /** A list of programs came after a check had failed for some other reason. */
    recovered(): void {
      // Stale records are left to checkHealth to clear, and a state that was never bad needs no
      // notice.
      if (health?.ok !== false || staleErr) return;
      health = { ok: true };
      changed();
    },
    state: () => health,
    isStale: () => staleErr !== undefined,
  };
}

export type Health = ReturnType<typeof createHealth>;
