// Takes back a transfer that wrote a session file. It deletes only the file that the ledger names.
import { createReadStream, lstatSync, realpathSync, type Stats } from 'node:fs';
import { rm } from 'node:fs/promises';
import { basename } from 'node:path';
import type { UndoReq, UndoResult } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { keyOnDevice } from '../../library/index.ts';
import { patiently } from '../../regular-files/index.ts';
import { isUnder } from '../processes/index.ts';
import { unpackZstd } from '../streams/index.ts';
import { fail, type TransferDeps } from './deps.ts';
import { dropSession, type Ref, sameRef } from './lineage.ts';
import type { LedgerEntry, LineageStore } from './stores.ts';

export const unknownTransfer = () => fail(tx('找不到这次转接的记录'), 'unknown');

/**
 * A way back is offered only where the transfer came from a shell and the ledger holds both that
 * shell and its session.
 */
const undone = ({ from: { kind, shell, session } }: LedgerEntry, removed: boolean): UndoResult => ({
  ...{ ok: true, removed },
  ...(kind === 'shell' && shell && session && { restore: { shell, session } }),
});

/** A copied library has the cards of the first one's transfers, too. */
const isOfLibrary = ({ sid, device = sid }: LedgerEntry) => device === keyOnDevice(sid);

/**
 * A recorded `ownerSid` settles the question alone, and `sid` stands in where there is none. For a
 * transfer from `zazeduz` without an owner, a chat also counts as owner once its lineage has a
 * segment for the written session.
 */
function isOwner({ lineage }: TransferDeps, { ownerSid, sid, from, to }: LedgerEntry, asking: string): boolean {
  if (asking === (ownerSid ?? sid)) return true;
  return !ownerSid && from.kind === 'zazeduz' && !!lineage.get(asking)?.segs.some((seg) => sameRef(seg, to));
}

/**
 * The last check before deletion. The stats come from `lstat`, so a symbolic link is no file here,
 * and the name must contain the session's id: for session `abc`, `x-abc.jsonl.zst` passes and
 * `x.jsonl` doesn't.
 */
function isSessionFile(path: string, stats: Stats, { session, home }: LedgerEntry['to']): boolean {
  if (!stats.isFile() || !/\.jsonl(?:\.zst)?$/.test(path) || !basename(path).includes(session)) return false;
  try {
    // Both sides are resolved, so that a linked folder on the way can't make an outside file look
    // as if it lay in the home. A path that can't be resolved throws and is refused.
    return isUnder(realpathSync.native(path), realpathSync.native(home!));
  } catch {
    return false;
  }
}

/** Nothing for a file that can't be unpacked. */
async function unpackedSize(path: string): Promise<number | undefined> {
  // The pieces are counted as they stream by, so the unpacked session is never held as a whole.
  let size = 0;
  try {
    for await (const piece of unpackZstd(createReadStream(path))) size += piece.length;
    return size;
  } catch {
    return undefined;
  }
}

function forget(store: LineageStore, sid: string, target: Ref): void {
  const lineage = store.get(sid);
  if (!lineage) return;
  // A segment may carry another session id than the file that was written for it, so the `written`
  // name is tried first and the target itself is the fallback.
  const ref = lineage.segs.find(({ written }) => written === target.session) ?? target;
  store.put(dropSession(lineage, ref));
  const snap = store.record(sid);
  // The record loses its last chunk only if it covers the whole lineage and the forgotten segment
  // is the last one: with three segments and `segs` at 3, it goes down to 2. Otherwise it is left
  // alone.
  if (snap?.segs === lineage.segs.length && sameRef(lineage.segs.at(-1), ref))
    store.setRecord({ ...snap, chunks: snap.chunks.slice(0, -1), segs: snap.segs - 1 });
}

async function remove(deps: TransferDeps, entry: LedgerEntry, { force, sid }: UndoReq): Promise<UndoResult> {
  const { to, wrote } = entry;
  // The shell may have compressed it meanwhile.
  const found = [to.file!, `${to.file}.zst`].flatMap((path) => {
    // A missing file gives undefined instead of throwing, so the packed name gets its turn. If
    // both exist, the plain one is taken.
    const stats = lstatSync(path, { throwIfNoEntry: false });
    return stats ? [{ path, stats }] : [];
  })[0];
  if (found) {
    const { path, stats } = found;
    if (!isSessionFile(path, stats, to)) return fail(tx('这个文件不在外壳的会话目录里，不能撤销'), 'unsafe');
    // The ledger's size is that of the unpacked file. One that can't be unpacked gives undefined,
    // which equals no size, so it is refused like a continued one unless `force` is set.
    if (!force && wrote && wrote.size !== (path.endsWith('.zst') ? await unpackedSize(path) : stats.size))
      return fail(tx('转接出来的会话已经被目标外壳续写过，撤销会连同新对话一起删掉'), 'continued');
    await patiently(() => rm(path));
  }
  // This comes after the deletion: if `rm` fails, the entry stays open and the undo can be tried
  // again. A file that is already gone still gets its entry marked.
  deps.store.markUndone(entry.id, Date.now());
  // The set keeps a chat that appears under two of these names from being handled twice.
  for (const chat of new Set([entry.sid, entry.ownerSid, sid])) if (chat) forget(deps.lineage, chat, to);
  deps.leftShell?.(entry.ownerSid ?? entry.sid);
  return undone(entry, !!found);
}

export async function undoTransfer(deps: TransferDeps, request: UndoReq): Promise<UndoResult> {
  const { id, sid } = request;
  const entry = deps.store.get(id);
  if (!entry) return unknownTransfer();
  if (!isOfLibrary(entry) || (sid && !isOwner(deps, entry, sid))) return fail(tx('这次转接属于另一段对话'), 'unsafe');
  // Undoing twice is no error: the second answer is the same, but with `removed` false.
  if (entry.undoneAt) return undone(entry, false);
  if (entry.mode !== 'file' || !entry.to.file || !entry.to.home)
    return fail(tx('这次转接没有可撤销的文件'), 'notUndoable');

  const shown = sid || entry.ownerSid;
  const body = () => remove(deps, entry, request);
  // The removal runs in the exclusive section of the entry's chat and, where another chat shows
  // the transfer, inside that one's too. What is thrown on the way becomes a failed result.
  return deps
    .exclusive(entry.sid, shown && shown !== entry.sid ? () => deps.exclusive(shown, body) : body)
    .catch((error) => fail(error));
}
