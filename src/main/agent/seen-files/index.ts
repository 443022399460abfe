// What a model last knew of each file. It may not replace a file as a whole whose present content it doesn't know: an
// edit of the user's, a formatter's or another agent's would be gone.

import { hash } from 'node:crypto';
import { stat } from 'node:fs/promises';
import { ChatMap } from '@lumivane/core/chat-memory';
import { mt } from '@lumivane/core/i18n';
import { realOf } from '../../workspace/index.ts';
import { readRegularFile } from '../../workspace-files/index.ts';

const MAX_HASHED_BYTES = 20_000_000;

/** By conversation and subagent, since what one of them has read the others have not. */
const seen = new ChatMap<Map<string, Map<string, string>>>();

function filesSeenBy(sid: string, subagent = ''): Map<string, string> {
  const readers = seen.get(sid) ?? new Map<string, Map<string, string>>();
  const files = readers.get(subagent) ?? new Map<string, string>();
  seen.set(sid, readers.set(subagent, files));
  return files;
}

/** Null where there is nothing to lose. */
async function contentMark(path: string): Promise<string | null> {
  const info = await stat(path).catch(() => null);
  if (!info?.isFile() || info.size === 0) return null;
  const isLarge = info.size > MAX_HASHED_BYTES;
  return isLarge ? `${info.size} ${info.mtimeMs}` : hash('sha1', await readRegularFile(path, MAX_HASHED_BYTES));
}

export function seenFiles(sid: string, subagent?: string) {
  const knownMark = (path: string) => filesSeenBy(sid, subagent).get(path);
  function note(path: string, mark: string | null): void {
    if (mark) filesSeenBy(sid, subagent).set(path, mark);
    else filesSeenBy(sid, subagent).delete(path);
  }

  return {
    /** Call it before the file is read: what changes in between was not read. */
    async read(path: string): Promise<void> {
      const real = realOf(path);
      note(real, await contentMark(real).catch(() => null));
    },

    /**
     * Throws when the model doesn't know what it would replace, or with `mayBeUnread` when it knows something else.
     * `name` is the file's for the model.
     */
    async mayReplace(path: string, name: string, mayBeUnread = false): Promise<void> {
      const real = realOf(path);
      const [known, mark] = [knownMark(real), await contentMark(real)];
      if (mark === null || mark === known || (mayBeUnread && !known)) return;
      throw new Error(
        known
          ? mt(
              `${name} 在你上次读它之后被改过，所以没有写入。先重新读它，保留别人的改动。`,
              `${name} has changed since you last read it, so nothing was written. Read it again, and keep what others have changed.`,
            )
          : mt(
              `${name} 已经存在，而你还没有读过它现在的内容，所以没有写入。先读它。`,
              `${name} exists, and you have not read what it holds now, so nothing was written. Read it first.`,
            ),
      );
    },

    /**
     * Call it before the model's own change, and the result after. The model then knows the outcome, unless there was
     * more in the file than it knew and only a part was replaced.
     */
    async beginChange(path: string, isWhole: boolean): Promise<() => Promise<void>> {
      const real = realOf(path);
      const knows = isWhole || (await contentMark(real).catch(() => null)) === (knownMark(real) ?? null);
      return async () => {
        if (knows) note(real, await contentMark(real).catch(() => null));
      };
    },
  };
}

export const forgetSeenFiles = (sid: string): void => void seen.delete(sid);
