import { hash, randomUUID } from 'node:crypto';
import { readdir, realpath, rename, rm, stat } from 'node:fs/promises';
import { dirname, isAbsolute, join, relative, sep } from 'node:path';
import type { BackupEntry, BackupSettings, BackupStatus } from '@lumivane/core/channels';
import { isRecord } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { isMounted } from '../regular-files/index.ts';
import { flushFolder, makeFolder } from '../save/index.ts';
import type { ArchiveJob } from './archive.ts';

export interface BackupPorts {
  /** The stored settings, as they stand in the file. */
  stored(): unknown;
  store(settings: object): void;
  /** Null when the library's folder is not there. */
  library(): string | null;
  changed(): void;
  /** Gives the paths of what it had to leave out. */
  archive(job: ArchiveJob, signal: AbortSignal, report: (share: number) => void): Promise<string[]>;
}

const HOUR = 3_600_000;
const DAY = 24 * HOUR;
const REPORT_EVERY = 300;
const MOST_NAMED = 100;
const ARCHIVE = /^lumivane-书库-\d{4}-\d\d-\d\d-\d{4}(?:-[0-9a-f-]{36})?(?:-incomplete)?\.zip$/;
/** Such a one lacks files that could not be read. It takes no whole one's place. */
const INCOMPLETE = '-incomplete.zip';
const isWhole = ({ file }: BackupEntry) => !file.endsWith(INCOMPLETE);

/** The end of a library's own ids, whose version says that it tells the library. */
const markOf = (library: string) => hash('sha256', library).slice(0, 12);
const newId = (library: string) => randomUUID().replace(/4(...-....-)[^-]*$/, `8$1${markOf(library)}`);
const MARK = /-8[0-9a-f]{3}-[0-9a-f]{4}-([0-9a-f]{12})(?:-incomplete)?\.zip$/;

const two = (value: number) => String(value).padStart(2, '0');
const stamp = (now: Date) =>
  `${now.getFullYear()}-${two(now.getMonth() + 1)}-${two(now.getDate())}-${two(now.getHours())}${two(now.getMinutes())}`;

/** Those of the settings that have a usable value. */
function usable(record: unknown): Partial<BackupSettings> {
  const { enabled, everyHours, keep } = isRecord(record) ? record : ({} as Record<string, unknown>);
  return {
    ...(typeof enabled === 'boolean' && { enabled }),
    ...(typeof everyHours === 'number' && everyHours > 0 && { everyHours }),
    ...(typeof keep === 'number' && Number.isFinite(keep) && { keep: Math.max(1, Math.floor(keep)) }),
  };
}

/** A folder for backups, by whatever language's name. */
const FOLDER = /lumivane/i;

/** The files whose names fit, newest first. */
async function filesIn(folder: string, fits: RegExp): Promise<BackupEntry[]> {
  const names = (await readdir(folder).catch(() => [])).filter((name) => fits.test(name.normalize()));
  const found = await Promise.all(
    names.map(async (name) => {
      const info = await stat(join(folder, name)).catch(() => null);
      return info?.isFile() ? [{ file: join(folder, name), time: info.mtimeMs, size: info.size }] : [];
    }),
  );
  return found.flat().sort((a, b) => b.time - a.time);
}

/** Without those that other libraries have here: each has its own number of backups. */
async function backupsOf(library: string | null, dir: string): Promise<BackupEntry[]> {
  const folders = (await readdir(dir).catch(() => [])).filter((name) => FOLDER.test(name));
  const found = (await Promise.all(folders.map((name) => filesIn(join(dir, name), ARCHIVE)))).flat();
  found.sort((a, b) => b.time - a.time);
  const mark = library && markOf(library);
  return mark ? found.filter(({ file }) => (MARK.exec(file)?.[1] ?? mark) === mark) : found;
}

export function createBackups(ports: BackupPorts) {
  let running: { stop: AbortController; progress: number } | null = null;
  let lastError: string | null = null;

  function settings(): BackupSettings {
    const stored = ports.stored();
    const dir = isRecord(stored) && typeof stored.dir === 'string' ? stored.dir : undefined;
    return { enabled: true, everyHours: 24, keep: 10, ...usable(stored), dir };
  }
  /** Where the last backup went, also after a change of language. */
  const folderIn = (dir: string, [last]: BackupEntry[]) =>
    last ? dirname(last.file) : join(dir, tx('lumivane 书库备份'));
  const store = (change: object) => ports.store({ ...(ports.stored() as object), ...change });
  /** The backup counts, also where the settings' own disk is full. */
  function note(change: object): void {
    try {
      store(change);
    } catch (error) {
      console.warn('[backup]', String(error));
    }
  }

  function library(): string {
    const root = ports.library();
    if (!root) throw new Error(tx('找不到书库'));
    return root;
  }

  const missing = (dir: string) => new Error(tx('找不到备份位置 {dir}，请检查那个磁盘是否连着', { dir }));

  async function checkLocation(candidate: string): Promise<void> {
    const real = await realpath(candidate).catch((error) => {
      throw error.code === 'ENOENT' ? missing(candidate) : error;
    });
    const way = relative(await realpath(library()), real);
    if (!isAbsolute(way) && way.split(sep)[0] !== '..') throw new Error(tx('请选择书库以外的备份位置'));
  }

  async function write(dir: string, signal: AbortSignal, report: (share: number) => void): Promise<string> {
    const root = library();
    await checkLocation(dir);
    const folder = folderIn(dir, await backupsOf(root, dir));
    const { isDisk } = ports.stored() as { isDisk?: true };
    if (isDisk && !isMounted(dir)) throw missing(dir);
    if (!isDisk && isMounted(dir)) note({ isDisk: true });
    await makeFolder(folder);
    await checkLocation(folder);
    let file = join(folder, `lumivane-书库-${stamp(new Date())}-${newId(root)}.zip`);
    const partial = `${file}.partial`;
    for (const left of await filesIn(folder, /\.partial$/))
      if (Date.now() - left.time > DAY) await rm(left.file).catch(() => {});
    const reasons = { isEmpty: tx('书库是空的'), isGone: tx('找不到书库') };
    try {
      const lacking = await ports.archive({ root, target: partial, reasons }, signal, report);
      if (lacking.length > 0) file = file.replace(/\.zip$/, INCOMPLETE);
      await rename(partial, file);
      note({ lacking: lacking.length > 0 ? lacking.slice(0, MOST_NAMED) : undefined });
    } catch (error) {
      await rm(partial, { force: true }).catch(() => {});
      throw error;
    }
    await flushFolder(folder);
    // By a wrong clock the new one may seem the oldest.
    const older = (await backupsOf(root, dir)).filter((entry) => entry.file.normalize() !== file.normalize());
    const { keep } = settings();
    for (const kind of [true, false]) {
      const alike = older.filter((entry) => isWhole(entry) === kind);
      const isOwnKind = file.endsWith(INCOMPLETE) !== kind;
      for (const entry of alike.slice(isOwnKind ? keep - 1 : keep)) await rm(entry.file, { force: true });
    }
    return file;
  }

  /** Writes one archive and gives its path; undefined when the user cancels it. */
  async function backupNow(): Promise<string | undefined> {
    const { dir } = settings();
    if (!dir) throw new Error(tx('还没有选备份位置'));
    if (running) throw new Error(tx('正在备份'));
    const run = { stop: new AbortController(), progress: 0 };
    let reported = performance.now();
    running = run;
    ports.changed();
    try {
      const file = await write(dir, run.stop.signal, (share) => {
        run.progress = share;
        if (performance.now() - reported < REPORT_EVERY) return;
        reported = performance.now();
        ports.changed();
      });
      lastError = null;
      return file;
    } catch (error) {
      if (run.stop.signal.aborted) return undefined;
      lastError = error instanceof Error ? error.message : String(error);
      throw error;
    } finally {
      running = null;
      ports.changed();
    }
  }

  async function status(): Promise<BackupStatus> {
    const now = settings();
    const list = now.dir ? await backupsOf(ports.library(), now.dir) : [];
    const folder = now.dir ? folderIn(now.dir, list) : null;
    const progress = running?.progress ?? 0;
    const { lacking } = (ports.stored() ?? {}) as { lacking?: unknown };
    const isLacking = list[0] !== undefined && !isWhole(list[0]) && Array.isArray(lacking);
    return {
      ...now,
      lacking: isLacking ? lacking.map(String) : [],
      folder,
      count: list.length,
      last: list[0] ?? null,
      running: !!running,
      progress,
      lastError,
    };
  }

  /** Writes a backup if one is due. Its failure only shows in the status. */
  async function tick(): Promise<void> {
    const { enabled, dir, everyHours } = settings();
    if (!enabled || !dir) return;
    // One that a wrong clock has dated years ahead stays the newest, and says nothing.
    const isRecent = ({ time }: BackupEntry) => Math.abs(Date.now() - time) < everyHours * HOUR;
    if (!(await backupsOf(ports.library(), dir)).some(isRecent)) await backupNow().catch(() => {});
  }

  return {
    status,
    backupNow,
    tick,
    cancel: () => running?.stop.abort(),
    async choose(dir: string): Promise<void> {
      await checkLocation(dir);
      store({ dir, isDisk: undefined });
      void backupNow().catch(() => {});
    },
    set(change: unknown): void {
      store(usable(change));
      void tick();
    },
  };
}
