import { mkdirSync, readFileSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { saveFileNow } from '../save/index.ts';
import { KEEPALIVE_LABEL, keepAlivePlist } from './agent.ts';

const LOOP_MAX = 5;
const LOOP_MS = 10 * 60_000;

/** Runs launchctl and resolves to its exit status. */
export type Launchctl = (args: string[]) => Promise<number>;

export interface KeepAliveDeps {
  /** Where launch agents lie. */
  dir: string;
  exe: string;
  marker: string;
  uid: number;
  pid: number;
  /** This process is the one that launchd started. */
  fromJob: boolean;
  launchctl: Launchctl;
  /** An id that changes with each start of the computer. */
  boot?(): string;
  now?(): number;
  wait?(ms: number): Promise<unknown>;
}

export type KeepAlive = ReturnType<typeof createKeepAlive>;

/** The launch agent that brings the application back, and the marker by which it knows whether that is needed. */
export function createKeepAlive({ dir, exe, marker, uid, pid, fromJob, launchctl, ...deps }: KeepAliveDeps) {
  const { boot = () => '', now = Date.now, wait = sleep } = deps;
  const file = join(dir, `${KEEPALIVE_LABEL}.plist`);
  const domain = `gui/${uid}`;
  const target = `${domain}/${KEEPALIVE_LABEL}`;
  const plist = keepAlivePlist(exe, marker);
  let session: string | undefined;

  const read = (path: string): string | null => {
    try {
      return readFileSync(path, 'utf8');
    } catch {
      return null;
    }
  };
  const succeeds = async (...args: string[]) => (await launchctl(args)) === 0;

  function writePlist(): void {
    mkdirSync(dir, { recursive: true });
    saveFileNow(file, plist, { mode: 0o644 });
  }

  function writeMarker(restarts: number[]): void {
    session ??= boot().replace(/\s/g, '');
    mkdirSync(dirname(marker), { recursive: true });
    saveFileNow(marker, `${pid}\n${restarts.join(' ')}\n${session}\n`, { mode: 0o600 });
  }

  function readMarker(): { pid: number; restarts: number[] } | null {
    const [first = '', second = ''] = (read(marker) ?? '').split('\n');
    const holder = Number(first.trim());
    if (!Number.isInteger(holder) || holder <= 0) return null;
    const restarts = second.split(/\s+/).map(Number);
    return { pid: holder, restarts: restarts.filter((time) => Number.isFinite(time) && time > 0) };
  }

  const forget = () => rmSync(marker, { force: true });

  /** Only the user's own switch lifts a ban that was made with launchctl. */
  async function load(force: boolean): Promise<boolean> {
    if (await succeeds('bootstrap', domain, file)) return true;
    await launchctl(['bootout', target]);
    await wait(500);
    if (await succeeds('bootstrap', domain, file)) return true;
    return force && succeeds('load', '-w', file);
  }

  function undoEnabling(): void {
    for (const path of [marker, file]) {
      try {
        rmSync(path, { force: true });
      } catch {}
    }
  }

  return {
    file,
    target,
    armed: (): boolean => read(file) !== null,
    marker: readMarker,

    async enable(): Promise<boolean> {
      try {
        writePlist();
        const old = readMarker();
        writeMarker(fromJob && old?.pid === pid ? old.restarts : []);
        if (fromJob || (await load(true))) return true;
      } catch (error) {
        undoEnabling();
        throw error;
      }
      undoEnabling();
      return false;
    },

    async disable(): Promise<void> {
      forget();
      // A bootout by launchd's own process would end that process.
      if (!fromJob) {
        const existed = read(file) !== null;
        if (!(await succeeds('bootout', target)) && existed) await launchctl(['unload', file]);
      }
      rmSync(file, { force: true });
    },

    /** Lets launchd watch this launch; false when it refuses. */
    async watch(): Promise<boolean> {
      const changed = read(file) !== plist;
      if (changed) writePlist();
      if (fromJob) return true;
      if (!changed && (await succeeds('kickstart', target))) return true;
      if (changed) await launchctl(['bootout', target]);
      return load(false);
    },

    /** Marks this launch as the running one; false when it is the last of too many in a short time. */
    claim(): boolean {
      if (!fromJob) {
        writeMarker([]);
        return true;
      }
      const time = now();
      const recent = (readMarker()?.restarts ?? []).filter((restart) => restart <= time && time - restart < LOOP_MS);
      const restarts = [...recent, time];
      if (restarts.length > LOOP_MAX) {
        forget();
        return false;
      }
      writeMarker(restarts);
      return true;
    },

    /** Takes the marker away after a normal end, unless it has become another process's. */
    release(): void {
      if (readMarker()?.pid === pid) forget();
    },
    forget,
  };
}
