// The hooks by which the hub's core sends a waiting block, and keeps a chat's lineage in step with its session.
import type { Handoff } from '../turns/index.ts';
import type { TransferDeps } from './deps.ts';
import { markSeen, noteSession, type Ref, refKey, sameRef, withLast, withSeen } from './lineage.ts';
import { holdsBlock, readNative } from './timeline.ts';

export function createDelivery(deps: TransferDeps): Handoff {
  const store = deps.lineage;

  /** The block with this id, as it stands in the session. */
  async function blockIn(ref: Ref, root: string, id: string): Promise<string | undefined> {
    const end = `\n[end of handoff ${id}]`;
    const isIt = (text: string) => text.includes(end);
    const { items = [] } = (await readNative(deps, ref, root)) ?? {};
    const text = items.flatMap((item) => (item.kind === 'user' && holdsBlock(item) ? item.text : [])).find(isIt);
    return text?.slice(0, text.indexOf(end) + end.length);
  }

  function delivered(sid: string, id: string, reported?: string): void {
    const pending = store.pending(sid);
    if (pending?.id !== id) return;
    const stored = store.get(sid);
    const ref = { shell: pending.shell, session: reported || pending.session || '' };
    if (stored && ref.session) {
      const lineage = noteSession(stored, sid, ref);
      const handoff = { id, seenBefore: lineage.seen[refKey(ref)] ?? {} };
      store.put(markSeen(withLast(lineage, { ...lineage.segs.at(-1)!, handoff }), ref, pending.covers));
    }
    store.clearPending(sid);
  }

  return {
    peek(sid, shell, session = '') {
      const pending = store.pending(sid);
      const fits = pending?.shell === shell && (pending.session ?? '') === session;
      return fits ? { id: pending.id, text: pending.text } : undefined;
    },

    delivered,

    note(sid, shell, session, root) {
      if (!session) return;
      const [stored, pending] = [store.get(sid), store.pending(sid)];
      const isOurs =
        pending?.shell === shell && sameRef(stored?.segs.at(-1), { shell, session: pending.session ?? '' });
      if (isOurs && pending.session !== session) {
        if (pending.former === session) return delivered(sid, pending.id, session);
        // A slash command or a failed turn has opened the session that the block was meant for.
        if (!pending.session || pending.former) store.setPending({ ...pending, session });
      }
      const lineage = noteSession(stored, sid, { shell, session });
      if (lineage !== stored || (root && !lineage.root)) store.put({ ...lineage, root: lineage.root ?? root });
    },

    async rollback({ sid, root, harness: { shell, session = '' } }, rollBack) {
      const stored = store.get(sid);
      const last = stored?.segs.at(-1);
      const given = last?.shell === shell && last.to === undefined ? last.handoff : undefined;
      const text = given && (await blockIn({ shell, session }, root, given.id));
      const result = await rollBack();
      const ref = { shell, session: result.session };
      if (!stored || !last || !given || !text || (await blockIn(ref, root, given.id))) return result;

      const { handoff: _, ...seg } = last;
      const covers = stored.seen[refKey(last)] ?? {};
      const unseen = withSeen(withLast(stored, seg), last, given.seenBefore);
      store.put(ref.session ? noteSession(unseen, sid, ref) : withLast(unseen, { ...seg, session: '' }));
      const waitsFor = { shell, ...(ref.session && { session: ref.session }) };
      store.setPending({
        id: given.id,
        sid,
        ...waitsFor,
        text,
        covers,
        former: result.former ?? session,
        at: Date.now(),
      });
      return result;
    },
  };
}
