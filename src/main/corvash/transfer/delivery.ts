// The hooks by which the hub's core sends a waiting block, and keeps a chat's lineage in step with its session.
import type { ChatRef, RolledBack } from '@lumivane/core/channels';
import type { Handoff } from '../turns/index.ts';
import type { TransferDeps } from './deps.ts';
import { branchOff, type Lineage, markSeen, noteSession, type Ref, refKey, withLast, withSeen } from './lineage.ts';
import { waitsFor } from './stores.ts';
import { holdsBlock, readNative } from './timeline.ts';

/**
 * The store holds the block that waits for a chat and the lineage of its sessions. `peek` shows
 * the block without removing it, `delivered` settles it once it has arrived, and a rollback or a
 * fork may make a delivered one wait again.
 */
export function createDelivery(deps: TransferDeps): Handoff {
  const store = deps.lineage;

  /** The block with this id, as it stands in the session. */
  async function blockIn(ref: Ref, root: string, id: string): Promise<string | undefined> {
    // Looks for the closing line with the id and cuts right after it, so the user's words behind
    // the block are left out.
    const end = `\n[end of handoff ${id}]`;
    const isIt = (text: string) => text.includes(end);
    const { items = [] } = (await readNative(deps, ref, root)) ?? {};
    const text = items.flatMap((item) => (item.kind === 'user' && holdsBlock(item) ? item.text : [])).find(isIt);
    return text?.slice(0, text.indexOf(end) + end.length);
  }

  function delivered(sid: string, id: string, reported?: string): void {
    const pending = store.pending(sid);
    // A late or repeated report names a block that no longer waits, and changes nothing.
    if (pending?.id !== id) return;
    const stored = store.get(sid);
    const ref = { shell: pending.shell, session: reported || pending.session || '' };
    if (stored && ref.session) {
      const lineage = noteSession(stored, sid, ref);
      // Keeps what this session had seen before the block. It is read before `markSeen` adds what
      // the block covers, so that a cut can go back to it.
      const handoff = { id, seenBefore: lineage.seen[refKey(ref)] ?? {} };
      store.put(markSeen(withLast(lineage, { ...lineage.segs.at(-1)!, handoff }), ref, pending.covers));
    }
    store.clearPending(sid);
  }

  /** A cut before the message that carried a block takes the block away, so it waits again. `heir` goes on after it. */
  async function cutting(chat: ChatRef, heir: string, cut: () => Promise<RolledBack>): Promise<RolledBack> {
    const { sid, root } = chat;
    const { shell, session = '' } = chat.harness;
    const [stored, pending] = [store.get(sid), store.pending(sid)];
    const last = stored?.segs.at(-1);
    // Only an open last segment of the chat's present shell can lose its block. In other cases the
    // cut runs alone.
    if (!stored || last?.shell !== shell || last.to !== undefined) return cut();
    const { handoff: given, ...seg } = last;
    // Has to be read before the cut, which may remove the message that holds it.
    const text = given && (await blockIn({ shell, session }, root, given.id));
    const result = await cut();
    const ref = { shell, session: result.session };
    const isFork = heir !== sid;
    // Has to come first: the heir's lineage written here is what `store.get(heir)!` finds below.
    if (isFork) inherit(stored, heir, ref);

    if (pending && waitsFor(pending, { shell, session })) {
      const aliases = [...(pending.aliases ?? []), result.session, result.former ?? session];
      store.setPending({ ...pending, sid: heir, aliases });
    } else if (given && text && !(await blockIn(ref, root, given.id))) {
      // The block was in the session before the cut and is not there now. The handoff comes off
      // the segment, the seen marks go back to `seenBefore`, and the same id and text wait again.
      const lineage = store.get(heir)!;
      const open = isFork ? { ...seg, ...ref } : seg;
      const unseen = withSeen(withLast(lineage, open), open, given.seenBefore);
      store.put(ref.session ? noteSession(unseen, heir, ref) : withLast(unseen, { ...seg, session: '' }));
      store.setPending({
        ...{ id: given.id, sid: heir, shell, ...(ref.session && { session: ref.session }) },
        ...{ text, covers: stored.seen[refKey(last)] ?? {}, former: result.former ?? session, at: Date.now() },
      });
    }
    return result;
  }

  function inherit(lineage: Lineage, heir: string, ref: Ref): void {
    store.put(noteSession(branchOff(lineage, heir), heir, ref));
    const snap = store.record(lineage.sid);
    if (snap) store.setRecord({ ...snap, sid: heir });
  }

  return {
    peek(sid, shell, session = '') {
      const pending = store.pending(sid);
      return pending && waitsFor(pending, { shell, session }) ? { id: pending.id, text: pending.text } : undefined;
    },

    delivered,

    holds: async ({ root, harness: { shell, session = '' } }, id) => !!(await blockIn({ shell, session }, root, id)),

    note(sid, shell, session, root) {
      if (!session) return;
      const [stored, pending] = [store.get(sid), store.pending(sid)];
      const last = stored?.segs.at(-1);
      if (pending && last?.shell === shell && waitsFor(pending, last) && pending.session !== session) {
        // The reported session is the one from before the cut, so the block counts as delivered
        // there.
        if (pending.former === session) return delivered(sid, pending.id, session);
        // A slash command or a failed turn has opened the session that the block was meant for.
        store.setPending({ ...pending, session });
      }
      const lineage = noteSession(stored, sid, { shell, session });
      // Saves only when `noteSession` gave another object or a first root can be filled in. A
      // stored root is not replaced here.
      if (lineage !== stored || (root && !lineage.root)) store.put({ ...lineage, root: lineage.root ?? root });
    },

    rollback: (chat, rollBack) => cutting(chat, chat.sid, rollBack),

    // A target that already has a lineage or a waiting block keeps them, and only the fork runs.
    fork: (chat, as, fork) => (store.get(as) || store.pending(as) ? fork() : cutting(chat, as, fork)),
  };
}
