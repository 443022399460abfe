/*
 * Brings a page's download into the bot's `downloads` folder, or cancels it and says why.
 * `receive` asks the quota first, then watches the progress against the size limit and the day's
 * total, waits for the end, and only then delivers the file under a reserved name. Downloads that
 * share a quota object count against each other through its entries and running count, so each
 * `begin` needs its one `end`. The received file is removed at its first place whichever way
 * things go.
 */
import { realpathSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { BOT_MAX } from '@lumivane/core/bots';
import { mt } from '@lumivane/core/i18n';
import { reserveName } from '@lumivane/runtime';
import type { GuestDownload } from '@lumivane/runtime/guests';
import { deliver } from '../../downloads/index.ts';
import { makeFolder } from '../../save/index.ts';
import { realOf } from '../../workspace/index.ts';
import { clean } from './page-text.ts';

const HOUR = 3_600_000;
const DAY = 24 * HOUR;
/**
 * `perDay` is in bytes. The texts in `refusalText` and `receive` spell these numbers out, so they
 * have to change together.
 */
const MOST = { running: 2, perHour: 20, perDay: 2 ** 30 };

type Limit = 'busy' | 'hour' | 'day';

/**
 * One decimal below 10, none from there on: 1,572,864 bytes give "1.5 MB" and 52,428,800 give "50
 * MB".
 */
function sizeText(bytes: number): string {
  const mebibytes = bytes / 2 ** 20;
  return `${mebibytes < 10 ? mebibytes.toFixed(1) : Math.round(mebibytes)} MB`;
}

export function safeName(suggested: string): string {
  // Separators go first, then dots and spaces at both ends: `..\..\x` becomes `.._.._x` and then
  // `_.._x`, a plain name that leads to no other folder.
  const name = suggested.replace(/[\u0000-\u001f\u007f<>:"/\\|?*]+/g, '_').replace(/^[.\s]+|[.\s]+$/g, '');
  // Cutting from the front keeps the extension. The cut may split a surrogate pair, and
  // `toWellFormed` replaces the half that is left. A name of dots alone ends up as "download".
  return (name || 'download').slice(-120).toWellFormed();
}

/** Pages may download by themselves, but not without end. */
export function createQuota(now = Date.now) {
  let running = 0;
  let entries: { at: number; bytes: number }[] = [];
  const told = new Set<Limit>();

  function limit(): Limit | undefined {
    // Both spans roll with the clock instead of starting at midnight or on the hour. Entries older
    // than a day are dropped here, which keeps the list short.
    entries = entries.filter(({ at }) => now() - at < DAY);
    if (running >= MOST.running) return 'busy';
    if (entries.filter(({ at }) => now() - at < HOUR).length >= MOST.perHour) return 'hour';
    // At exactly 2 ** 30 bytes no new download may begin, but `received` still lets a running one
    // finish, as it fails only above that.
    return total() >= MOST.perDay ? 'day' : undefined;
  }
  const total = () => entries.reduce((sum, { bytes }) => sum + bytes, 0);

  return {
    /** What stands against one more; `isNews` once for each limit. */
    refusal(): { limit: Limit; isNews: boolean } | undefined {
      const reached = limit();
      if (!reached) {
        // Once nothing stands in the way the limits count as untold, so the next time one is
        // reached it is news again. Without this a bot would hear of each limit only once.
        told.clear();
        return undefined;
      }
      const isNews = !told.has(reached);
      told.add(reached);
      return { limit: reached, isNews };
    },
    begin() {
      const entry = { at: now(), bytes: 0 };
      entries.push(entry);
      running++;
      return {
        /** False when the day's share is used up. */
        received(bytes: number): boolean {
          // `bytes` is the download's amount so far, not an addition: reports of 10 and then 25
          // count as 25.
          entry.bytes = bytes;
          return total() <= MOST.perDay;
        },
        // Only the running count goes down. The entry stays, so cancelled and failed downloads
        // still use up the hour's and the day's share.
        end: () => void running--,
      };
    },
  };
}

export type Quota = ReturnType<typeof createQuota>;

function refusalText(limit: Limit, name: string): string {
  if (limit === 'busy')
    return mt(
      `网页同时要下载的文件太多（最多 2 个一起下），「${name}」没有下载`,
      `The page tried to download too many files at once (at most 2 at a time); "${name}" was not downloaded`,
    );
  if (limit === 'hour')
    return mt(
      `网页这一小时里下载的文件太多（每小时最多 20 个），「${name}」和之后的都没有下载`,
      `The page downloaded too many files this hour (at most 20 per hour); "${name}" and later ones were not downloaded`,
    );
  return mt(
    `屏幕上的下载 24 小时里快到 1 GB 了，「${name}」和之后的都没有下载`,
    `Downloads on the screen are close to 1 GB in 24 hours; "${name}" and later ones were not downloaded`,
  );
}

/** The bot's own folder for what pages save. One that leads elsewhere is refused. */
async function downloadsFolder(ownFolder: string): Promise<string> {
  const own = realpathSync(ownFolder);
  const folder = join(own, 'downloads');
  await makeFolder(folder);
  // `downloads` may be a link. If it leads to `/other/downloads`, the parent is `/other` and not
  // the bot's folder, and the save is refused. Case is ignored, as the same folder may be reported
  // in different spellings.
  if (dirname(realOf(folder)).toLowerCase() !== own.toLowerCase())
    throw new Error('downloads/ is outside the workspace');
  return folder;
}

export interface Receiver {
  /** Fails for a bot without one. */
  ownFolder(): string;
  /** Missing for what a person downloads in a window. */
  quota?: Quota;
  note(text: string): void;
  log(text: string): void;
}

/** Follows a download to its end, and tells the bot how it went. */
export async function receive(download: GuestDownload, { ownFolder, quota, note, log }: Receiver): Promise<void> {
  const { file, cancel, ended } = download;
  const name = safeName(download.name);
  const shown = clean(name, 80);
  const most = BOT_MAX.downloadBytes;
  let failure = '';
  let size = 0;
  function stop(text: string): void {
    // The first reason stands: progress may still be reported after the cancel and would replace
    // it or cancel again.
    if (failure) return;
    failure = text;
    cancel();
  }

  const refused = quota?.refusal();
  if (refused) {
    if (refused.isNews) note(refusalText(refused.limit, shown));
    cancel();
    // The file is removed only after the download has ended, so that nothing is still writing to
    // it. No entry was begun, so a refusal uses up no share.
    await ended;
    return rm(file, { force: true });
  }

  // Entry and progress handler are set up before the first `await`, so downloads that start
  // together see each other in the running count.
  const entry = quota?.begin();
  download.onProgress = (received, announced) => {
    size = received;
    if (announced > most)
      stop(
        mt(
          `网页要下载的「${shown}」太大（超过 ${sizeText(most)}），没有下载`,
          `"${shown}" is too large to download (over ${sizeText(most)}); not downloaded`,
        ),
      );
    else if (received > most)
      stop(
        mt(
          `「${shown}」超过 ${sizeText(most)}，下载取消了`,
          `"${shown}" is over ${sizeText(most)}; the download was cancelled`,
        ),
      );
    else if (entry?.received(received) === false)
      stop(
        mt(
          `屏幕上的下载 24 小时里超过了 1 GB，「${shown}」下载取消了`,
          `Downloads on the screen went over 1 GB in 24 hours; "${shown}" was cancelled`,
        ),
      );
  };

  let folder = '';
  try {
    folder = await downloadsFolder(ownFolder());
  } catch (error) {
    log(String(error));
    // No early return: the cancelled download must still end below, where its place in the quota
    // is given back and its file removed.
    stop(
      mt(
        `网页要下载「${shown}」，没地方存（工作文件夹不可用），没有下载`,
        `The page tried to download "${shown}" but there is nowhere to save it (the workspace is unavailable); not downloaded`,
      ),
    );
  }
  const outcome = await ended;
  entry?.end();
  try {
    // `failure` counts even if the outcome is "completed", as a download may finish just before
    // the cancel takes hold.
    if (failure || outcome !== 'completed') throw new Error(failure || outcome);
    const path = await reserveName(folder, name, 2);
    await deliver(file, path);
    const [where, long] = [clean(path, 300), sizeText(size)];
    note(mt(`网页下载了一个文件：${where}（${long}）`, `The page downloaded a file: ${where} (${long})`));
  } catch (error) {
    // A failure worded by `stop` goes to the bot as it is. Anything else is logged in full, and
    // the bot gets a general sentence.
    if (!failure) log(String(error));
    note(failure || mt(`「${shown}」没有下载完`, `"${shown}" did not finish downloading`));
  } finally {
    await rm(file, { force: true });
  }
}
