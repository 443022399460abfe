import { rm } from 'node:fs/promises';
import { isRecord, parseJson } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import type { Memory, SyncState } from '@lumivane/core/sync';
import { identityOfFolder, openRegular, readRegular } from '../regular-files/index.ts';
import { saveFile } from '../save/index.ts';

export const LAST_RUN = '.sync/last-run.json';
/** The time of a later run over a part of the library. Its state would take long to write each time. */
const LAST_PART = '.sync/last-part.json';

/** A library may have come from anywhere. */
function stateIn(found: unknown): Omit<SyncState, 'time'> | null {
  if (!isRecord(found) || !isRecord(found.files)) return null;
  const isSound = (record: unknown) =>
    isRecord(record) && typeof record.hash === 'string' && (record.remote === null || isRecord(record.remote));
  return Object.values(found.files).every(isSound) ? (found as unknown as SyncState) : null;
}

/** The time comes first in the file, which holds a record for every library file. */
async function timeOf(place: string): Promise<number | undefined> {
  const { file } = await openRegular(place);
  await using opened = file;
  const { buffer } = await opened.read(Buffer.alloc(40), { position: 0 });
  const [, time] = /^\{"time":(\d+),/.exec(buffer.toString('latin1')) ?? [];
  return time === undefined ? undefined : Number(time);
}

/**
 * Keeps what a run has reached in the library folder. `placeOf` fails where a link leads elsewhere; `computer` is the id
 * of this one, as far as it is known.
 */
export function folderMemory(
  root: string,
  placeOf: (path: string) => string,
  makeFolder: () => Promise<unknown>,
  computer?: string,
): Memory {
  /** The time of the whole state that was written then, and the one that it had before. */
  async function datedLater(written: number): Promise<{ time: number; former?: unknown }> {
    const found = parseJson(await readRegular(placeOf(LAST_PART)).then(String, () => ''));
    const isLater = isRecord(found) && found.since === written && typeof found.time === 'number';
    return isLater ? (found as { time: number }) : { time: written };
  }

  return {
    async read(known) {
      try {
        const written = await timeOf(placeOf(LAST_RUN));
        if (written === undefined) return null;
        const { time, former } = await datedLater(written);
        if (time === known) return null;
        const found = parseJson((await readRegular(placeOf(LAST_RUN))).toString());
        const state = isRecord(found) && stateIn(found.state);
        if (!state) return null;
        const isOthers = Boolean(computer && found.computer) && found.computer !== computer;
        const isCopy = found.folder !== identityOfFolder(root);
        // The last run was cut off before its own state was kept.
        if (known !== undefined && former === known && !isCopy && !isOthers) return null;
        return { state: { ...state, time }, isCopy, isOthers };
      } catch (error) {
        const { code = 'ENOENT' } = error as NodeJS.ErrnoException;
        if (code === 'ENOENT') return known === undefined ? null : { state: { files: {}, time: 0 }, isCopy: false };
        throw new Error(tx('读不了本机的文件「{rel}」（{v1}），这次先不同步', { rel: LAST_RUN, v1: code }));
      }
    },
    async write({ time, ...state }) {
      try {
        await makeFolder();
        const text = JSON.stringify({ time, folder: identityOfFolder(root), computer, state });
        await saveFile(placeOf(LAST_RUN), Buffer.from(text));
        return true;
      } catch {
        return false;
      }
    },
    async forget() {
      try {
        await rm(placeOf(LAST_RUN), { force: true });
        return true;
      } catch {
        return false;
      }
    },
    async date(time, former) {
      try {
        const since = await timeOf(placeOf(LAST_RUN));
        if (since === undefined) return false;
        await saveFile(placeOf(LAST_PART), Buffer.from(JSON.stringify({ time, since, former })));
        return true;
      } catch {
        return false;
      }
    },
  };
}
