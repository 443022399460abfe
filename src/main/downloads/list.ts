/*
 * Follows downloads from a reserved name to the finished file and keeps their records on disk. A
 * browser download is written to a staged file while an empty one holds its name in the downloads
 * folder; at the end the staged one is moved over it, or both are removed. `items` holds the
 * records, `running` the cancel functions and `current` what runs or has just ended, recorded or
 * not. Changes are saved and announced with a delay, but a start is announced at once.
 */
import { existsSync, readFileSync, rmSync, statSync } from 'node:fs';
import { rm, statfs } from 'node:fs/promises';
import { basename, dirname, extname, join, parse } from 'node:path';
import type { DownloadItem } from '@lumivane/core/channels';
import { isRecord, parseJson } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { reserveName } from '@lumivane/runtime';
import type { GuestDownload } from '@lumivane/runtime/guests';
import { inOrder, makeFolder, saveFile } from '../save/index.ts';
import { throttled } from '../throttled/index.ts';
import { deliver } from './deliver.ts';

export interface ListPorts {
  file: string;
  downloadsDir(): string;
  /**
   * `started` is null unless a download has just begun; `unrecorded` are current ones missing from
   * the records.
   */
  announce(started: DownloadItem | null, unrecorded: DownloadItem[]): void;
  trash(path: string): Promise<void>;
}

type Ending = Exclude<DownloadItem['state'], 'progressing'>;

/**
 * Cut when saving, not in memory; new ones stand first, so the oldest go.
 */
const MOST_RECORDS = 500;
const SAVE_DELAY = 300;
const ANNOUNCE_DELAY = 250;
const LET_GO_DELAY = 3000;
const SPARE_ROOM = 16 * 2 ** 20;

function readStored(file: string): { record: boolean; items: DownloadItem[] } {
  const stored = Object(existsSync(file) ? parseJson(readFileSync(file, 'utf8')) : {});
  const items = (Array.isArray(stored.items) ? stored.items : []).filter(isRecord) as DownloadItem[];
  // A record still in progress was left by an earlier run, which nothing can continue.
  for (const item of items) {
    if (item.state !== 'progressing') continue;
    // What it left is only the empty file that held its name.
    if (item.path && statSync(item.path, { throwIfNoEntry: false })?.size === 0) rmSync(item.path, { force: true });
    Object.assign(item, { state: 'interrupted', path: undefined, note: undefined });
  }
  return { record: stored.record !== false, items };
}

/** The browser does not say why a download has ended. */
const lacksRoom = (folder: string, size: number): Promise<boolean> =>
  statfs(folder).then(
    ({ bavail, bsize }) => bavail * bsize < size + SPARE_ROOM,
    () => false,
  );

export type DownloadList = ReturnType<typeof createDownloadList>;

export function createDownloadList({ file, downloadsDir, announce, trash }: ListPorts) {
  let { record, items } = readStored(file);
  const running = new Map<string, () => void>();
  /** Those that run or have just ended. */
  const current = new Set<DownloadItem>();
  const unrecorded = () => [...current].filter((item) => !items.includes(item)).reverse();
  const flush = () =>
    saveFile(file, JSON.stringify({ record, items: items.slice(0, MOST_RECORDS) })).catch((error) =>
      console.error(tx('保存下载记录失败：'), error),
    );
  const save = throttled(flush, SAVE_DELAY);
  const changed = throttled(() => announce(null, unrecorded()), ANNOUNCE_DELAY);

  function keepOnly(test: (item: DownloadItem) => boolean): void {
    items = items.filter(test);
    save();
    changed();
  }

  /** Takes a free name in the downloads folder, as an empty file. Older records of that path lose it. */
  async function uniquePath(name: string): Promise<string> {
    await makeFolder(downloadsDir());
    // A name of dots or nothing would mean a folder, not a file.
    const path = await reserveName(downloadsDir(), /^\.*$/.test(basename(name)) ? 'download' : basename(name));
    // The name was free, so the older file is gone; left alone, its record would open or trash the
    // new one.
    for (const item of items) {
      if (item.path === path) item.path = undefined;
      item.extras &&= item.extras.filter((extra) => extra !== path);
    }
    return path;
  }

  function begin(prefix: string, fields: Pick<DownloadItem, 'url' | 'filename' | 'path'>, cancel: () => void) {
    // Eight characters after the prefix, so ids with `x` can't meet those without.
    const id = prefix + Math.random().toString(36).slice(2, 10).padEnd(8, '0');
    const item: DownloadItem = { id, ...fields, state: 'progressing', received: 0, total: 0, started: Date.now() };
    if (record) items.unshift(item);
    running.set(id, cancel);
    current.add(item);
    save();
    announce(item, unrecorded());
    return {
      // Progress is announced but not saved.
      update(fields: Partial<DownloadItem>): void {
        Object.assign(item, fields);
        changed();
      },
      finish(state: Ending, fields?: Partial<DownloadItem>): void {
        Object.assign(item, fields, { state, finished: Date.now() });
        running.delete(id);
        save();
        changed();
        // A recorded one can still be seen in `items`; an unrecorded one lingers for three seconds
        // so that its ending can show. Trashed meanwhile, it is not announced again.
        if (items.includes(item)) current.delete(item);
        else setTimeout(() => current.delete(item) && changed(), LET_GO_DELAY).unref();
      },
    };
  }

  function withFile(id: string): DownloadItem & { path: string } {
    const item = [...items, ...current].find((item) => item.id === id);
    if (!item?.path || item.state !== 'completed' || !existsSync(item.path))
      throw new Error(tx('文件不在了（可能被移动或删除）'));
    return { ...item, path: item.path };
  }

  return {
    flush,
    running: (): number => running.size,
    uniquePath,
    deliver,
    list: (): DownloadItem[] => items,
    isRecording: (): boolean => record,
    pathOf: (id: string): string => withFile(id).path,
    cancel: (id: string): void => running.get(id)?.(),
    remove: (id: string): void => keepOnly((item) => item.id !== id || running.has(id)),
    clear: (): void => keepOnly(({ id }) => running.has(id)),

    setRecord(on: boolean): void {
      record = on;
      // Switching off drops the records, those of running downloads too; these go on as
      // unrecorded.
      keepOnly(() => on);
    },

    /** For a download that another module carries out. */
    externalDownload: (url: string, filename: string, cancel: () => void) => begin('x', { url, filename }, cancel),

    /** Leaves nothing of it. */
    async refuse({ file, cancel, ended }: GuestDownload): Promise<void> {
      cancel();
      // The browser may write until then, so the file is removed afterwards.
      await ended;
      await rm(file, { force: true });
    },

    /** Follows a download of the browser to its end. */
    async take(download: GuestDownload): Promise<void> {
      const { url, name, file: staged, cancel } = download;
      const [path, failure] = await uniquePath(name).then(
        (path) => [path],
        (error) => [undefined, error.message],
      );
      // The address of a file that a page made may be the whole file.
      const entry = begin('', { url: url.slice(0, 2000), filename: path ? basename(path) : name, path }, cancel);
      // The largest figure seen: 500 received of an unknown total (0) gives 500, of 1000 gives
      // 1000.
      let size = 0;
      download.onProgress = (received, total) => {
        size = Math.max(size, received, total);
        entry.update({ received, total });
      };
      // Without a name it is still listed before it is cancelled, so that the reason shows.
      if (!path) cancel();
      let [state, note]: [Ending, string?] = [await download.ended, failure];
      if (path && state === 'completed') note = await deliver(staged, path).catch((error) => error.message);
      else if (path) await rm(path, { force: true });
      // After delivery it is gone already, which `force` allows; otherwise its room is freed
      // before the disk is measured.
      await rm(staged, { force: true });
      // With 100 MiB wanted and 110 free, the spare 16 don't fit, so the disk counts as full. A
      // failed delivery is still `completed` here and keeps its own note.
      if (state === 'interrupted' && (await lacksRoom(dirname(staged), size))) note = tx('磁盘满了，请腾出一些空间');
      // A note overrules the browser's state, such as `completed` after a failed delivery.
      if (note) state = 'interrupted';
      // A virus scanner may have taken it away at once.
      const received = path && (statSync(path, { throwIfNoEntry: false })?.size ?? size);
      entry.finish(state, state === 'completed' ? { received } : { path: undefined, note });
    },

    async trash(id: string): Promise<void> {
      const item = [...items, ...current].find((item) => item.id === id);
      // A running one has no finished file to trash; cancelling lets `take` clear up.
      running.get(id)?.();
      if (item?.state === 'completed' && item.path && existsSync(item.path)) await trash(item.path);
      for (const extra of item?.extras ?? []) if (existsSync(extra)) await trash(extra).catch(() => {});
      current.delete(item!);
      keepOnly((other) => other !== item);
    },

    /** Gives the names of the extra files that came along, each under the target's stem. */
    async copyTo(id: string, target: string): Promise<string[]> {
      const { path, extras = [] } = withFile(id);
      await makeFolder(dirname(target));
      await inOrder([target], ({ copy }) => copy(path, target));
      const names: string[] = [];
      for (const extra of extras) {
        // For `film.mp4` copied to `talk.mp4`, `film.en.srt` leaves `.en.srt` and becomes
        // `talk.en.srt`. `cover.jpg` leaves `r.jpg`, so it just keeps its extension: `talk.jpg`.
        const tail = basename(extra).slice(parse(path).name.length);
        const name = parse(target).name + (tail.startsWith('.') ? tail : extname(extra));
        const beside = join(dirname(target), name);
        // An existing file is not overwritten, and an extra that can't be copied is left out of
        // the names without failing the rest.
        if (!existsSync(beside))
          await inOrder([beside], ({ copy }) => copy(extra, beside)).then(
            () => names.push(name),
            () => {},
          );
      }
      return names;
    },
  };
}
