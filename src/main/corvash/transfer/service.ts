/*
 * Joins the parts of a transfer into one service over shared dependencies. Transfers run under the
 * chat's lock, and the flights map lets equal requests that overlap share one promise. Reading the
 * thread goes around that lock and builds its view from the lineage, the sessions and the record.
 */
import type { TransferReq, TransferResult, UndoReq } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import type { ThreadQuery } from '../history/index.ts';
import { keyOf } from './card.ts';
import { createDelivery } from './delivery.ts';
import { fail, type TransferDeps } from './deps.ts';
import { readThread, timelineTurns } from './handoff/index.ts';
import { runTransfer } from './run.ts';
import { type CanReq, can } from './targets.ts';
import { segmentsOf } from './timeline.ts';
import { undoTransfer } from './undo.ts';

/** It runs in the middle of a turn, so it takes no lock and reads the sessions as they are just now. */
async function threadRead(deps: TransferDeps, sid: string, query: ThreadQuery, root = ''): Promise<string> {
  const lineage = deps.lineage.get(sid);
  if (!lineage?.segs.length) return tx('这段对话还没有可读的历史记录。');
  const snap = deps.lineage.record(sid);
  // Segments opened since the record was taken have no chunk yet. With 3 segments and a record of
  // 2, added is 1 and one empty chunk keeps both lists in step. A record with more segments than
  // the lineage gives a negative number and is not used, like an absent one.
  const added = snap ? lineage.segs.length - snap.segs : -1;
  const chunks = snap && added >= 0 ? [...snap.chunks, ...Array.from({ length: added }, () => [])] : undefined;
  // The new map forces a fresh read of each session, and the lineage's own root goes before the
  // caller's.
  const { segs } = await segmentsOf(deps, lineage, lineage.root ?? root, new Map(), chunks);
  return readThread(
    timelineTurns(segs.map(({ name, items }) => ({ shell: name, items }))),
    query,
    segs.map(({ shell, name, readable, items }) => {
      return { shell, name, readable, turns: items.filter(({ kind }) => kind === 'user').length };
    }),
  );
}

export type Transfer = ReturnType<typeof createTransfer>;

export function createTransfer(deps: TransferDeps) {
  const flights = new Map<string, Promise<TransferResult>>();

  return {
    can: (request: CanReq) => can(deps, request),

    /** Never rejects. A request that is repeated while it runs shares its result. */
    transfer(request: TransferReq): Promise<TransferResult> {
      const { sid, from, to, into } = request;
      // For a hub source the chat's id stands in for its content, while a zazeduz source is told
      // apart by keyOf.
      const key = JSON.stringify([sid, to, into, 'zazeduz' in from ? keyOf(request) : sid]);
      const flight =
        flights.get(key) ??
        deps
          .exclusive(sid, () => runTransfer(deps, request))
          .catch((error) => fail(error))
          .finally(() => flights.delete(key));
      // Runs before the finally above can, since promise callbacks wait for the current code to
      // end. So a finished flight can't stay in the map.
      flights.set(key, flight);
      return flight;
    },

    undo: (request: UndoReq) => undoTransfer(deps, request),
    // Returning an empty list drops an entry, so cards of other chats and of undone transfers
    // disappear.
    ledger: (sid: string) =>
      deps.store.all().flatMap((entry) => (entry.sid === sid && !entry.undoneAt ? entry.card : [])),
    handoff: createDelivery(deps),
    threadRead: (sid: string, query: ThreadQuery, root?: string) => threadRead(deps, sid, query, root),
  };
}
