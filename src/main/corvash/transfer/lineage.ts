// Which shell sessions a chat has gone through, and what each has seen of the others. Positions are indices into the
// items that a session's reader gives. Every operation returns a new lineage, or the same one if nothing changes.
import { createHash } from 'node:crypto';
import type { HistoryItem, HistoryRead } from '../history/index.ts';

export interface Ref {
  shell: string;
  /** Empty until a chat that came by the portable road has sent its first message. */
  session: string;
}

/** Tells later whether a position still means the same. */
export interface Mark {
  /** Changes with every compaction. */
  epoch?: number;
  /** A digest of the item before the position. */
  anchor?: string;
}

/** By `refKey`, which holds a colon and so never names a member of a prototype. */
export type Counts = Record<string, number>;

/** Its mark is that of `to`, or of `from` while it is open. */
export interface Seg extends Ref, Mark {
  from: number;
  /** Absent for the session that is in use. */
  to?: number;
  /** The id under which a transfer wrote its session. A rollback may have changed it since. */
  written?: string;
  /** It began with a block, not with a copy of the history. */
  portable?: true;
  /** The chat has branched off it, by a fork, a rollback or a portable move. What else it holds is not the chat's. */
  borrowed?: true;
  /** The block that it was given, and what its session had seen until then. */
  handoff?: { id: string; seenBefore: Counts };
}

export interface Lineage {
  sid: string;
  root?: string;
  segs: Seg[];
  /** For each session, how many of the other sessions' first items it has been given. */
  seen: Record<string, Counts>;
  at: number;
}

export type Session = Pick<HistoryRead, 'items'> & { epoch: number };

export const refKey = ({ shell, session }: Ref): string => `${shell}:${session}`;
export const sameRef = (a: Ref | undefined, b: Ref): boolean => a?.shell === b.shell && a.session === b.session;

export const sha = (value: unknown): string => createHash('sha256').update(JSON.stringify(value)).digest('hex');

/** Where a reader does not count compactions, the time of the summary tells them apart. */
export const sessionOf = ({ items, meta }: HistoryRead): Session => ({
  items,
  epoch: meta.compactions ?? items.find((item) => item.kind === 'user' && item.tag === 'summary')?.at ?? 0,
});

const anchorOf = (item?: HistoryItem): string =>
  sha(item ? [item.kind, item.kind === 'call' ? item.tool : item.text] : null).slice(0, 12);

export const markOf = ({ items, epoch }: Session, position = items.length): Mark => ({
  epoch,
  ...(position > 0 && { anchor: anchorOf(items[position - 1]) }),
});

/** For a position that counts the record's items: it holds for no session file. */
export const RECORD_MARK: Mark = { anchor: 'record' };

export const emptyLineage = (sid: string): Lineage => ({ sid, segs: [], seen: {}, at: Date.now() });

const changed = (lineage: Lineage, change: Partial<Lineage>): Lineage => ({ ...lineage, ...change, at: Date.now() });

export const withLast = (lineage: Lineage, seg: Seg): Lineage => changed(lineage, { segs: lineage.segs.with(-1, seg) });

export const withSeen = (lineage: Lineage, target: Ref, counts: Counts): Lineage =>
  changed(lineage, { seen: { ...lineage.seen, [refKey(target)]: counts } });

const without = <T>(record: Record<string, T>, key: string): Record<string, T> =>
  Object.fromEntries(Object.entries(record).filter(([each]) => each !== key));

const seenByNobody = (seen: Lineage['seen'], key: string): Lineage['seen'] =>
  Object.fromEntries(Object.entries(seen).map(([target, counts]) => [target, without(counts, key)]));

export function noteSession(stored: Lineage | undefined, sid: string, ref: Ref): Lineage {
  const lineage = stored ?? emptyLineage(sid);
  const last = lineage.segs.at(-1);
  if (!ref.session || sameRef(last, ref)) return lineage;
  if (!last || last.shell !== ref.shell || last.to !== undefined)
    return { ...emptyLineage(sid), segs: [{ ...ref, from: 0 }], seen: last ? {} : lineage.seen };

  // A rollback or a fork has given the session a new id. The new one holds the old one's earlier segments too.
  const moved = withLast(lineage, { ...last, session: ref.session });
  if (!last.session) return moved;
  const [oldKey, key] = [refKey(last), refKey(ref)];
  const inherited = { ...lineage.seen[oldKey], ...(last.from > 0 && { [oldKey]: last.from }), ...lineage.seen[key] };
  const segs = moved.segs.map((seg): Seg => (sameRef(seg, last) ? { ...seg, borrowed: true } : seg));
  return withSeen({ ...moved, segs, seen: without(lineage.seen, oldKey) }, ref, inherited);
}

/**
 * A compaction puts few items in the place of many, and a lost session starts empty under its chat. The positions
 * mean nothing then: all that the session holds now belongs to its last segment, and nobody has seen it.
 */
export function realign(lineage: Lineage, ref: Ref, session: Session): Lineage {
  const index = lineage.segs.findLastIndex((seg) => sameRef(seg, ref));
  const last = lineage.segs[index];
  if (!last) return lineage;
  const now = markOf(session, last.to ?? last.from);
  const compacted = (last.epoch ?? now.epoch) !== now.epoch;
  if (!compacted && (!last.anchor || last.anchor === now.anchor)) return lineage;

  const segs = lineage.segs.map((seg, at): Seg => {
    if (!sameRef(seg, ref)) return seg;
    const { anchor: _, ...rest } = seg;
    const end = at === index && seg.to !== undefined ? session.items.length : 0;
    return { ...rest, from: 0, ...(seg.to !== undefined && { to: end }), ...markOf(session, end) };
  });
  const key = refKey(ref);
  // A summary keeps what the session had been told. Anything else may have lost it.
  return changed(lineage, { segs, seen: seenByNobody(compacted ? lineage.seen : without(lineage.seen, key), key) });
}

/** The lineage with this session as its last segment; it starts anew if it has lost track. */
export function endingIn(stored: Lineage | undefined, sid: string, ref: Ref): Lineage {
  const lineage = noteSession(stored, sid, ref);
  return sameRef(lineage.segs.at(-1), ref) ? lineage : { ...emptyLineage(sid), segs: [{ ...ref, from: 0 }] };
}

export function closeAt(lineage: Lineage, count: number, mark: Mark): Lineage {
  const { epoch: _, anchor: __, ...last } = lineage.segs.at(-1)!;
  return withLast(lineage, { ...last, to: Math.max(last.from, count), ...mark });
}

export const openSeg = (lineage: Lineage, seg: Omit<Seg, 'to'>): Lineage =>
  changed(lineage, { segs: [...lineage.segs, seg] });

/** For a chat that goes on beside this one, which keeps its sessions. */
export const branchOff = (lineage: Lineage, sid: string): Lineage => ({
  ...lineage,
  sid,
  segs: lineage.segs.map((seg) => (seg.to === undefined ? seg : { ...seg, borrowed: true })),
});

export const lastSessionOf = (lineage: Lineage | undefined, shell: string): string | undefined =>
  lineage?.segs.findLast((seg) => seg.shell === shell && seg.session && !seg.borrowed)?.session;

/** What the target has not seen. `i` is the segment's place in the lineage. */
export function deltaRanges({ segs, seen }: Lineage, target: Ref) {
  const counts = seen[refKey(target)] ?? {};
  return segs.flatMap((ref, i) => {
    const { to = 0 } = ref;
    const from = Math.max(ref.from, counts[refKey(ref)] ?? 0);
    return ref.session && !sameRef(ref, target) && from < to ? [{ ref, from, to, i }] : [];
  });
}

/** The end of each session's last closed segment among these. */
export function coverage(segs: Seg[]): Counts {
  const covers: Counts = {};
  for (const seg of segs)
    if (seg.session && seg.to !== undefined) covers[refKey(seg)] = Math.max(covers[refKey(seg)] ?? 0, seg.to);
  return covers;
}

/** Counts only rise. */
export function markSeen(lineage: Lineage, target: Ref, covers: Counts): Lineage {
  const counts = { ...lineage.seen[refKey(target)] };
  for (const [key, count] of Object.entries(without(covers, refKey(target))))
    counts[key] = Math.max(counts[key] ?? 0, count);
  return withSeen(lineage, target, counts);
}

/** If the chat was on that session, it is back on the one before. */
export function dropSession(lineage: Lineage, ref: Ref): Lineage {
  const key = refKey(ref);
  const segs = lineage.segs.filter((seg) => !sameRef(seg, ref));
  const rest = changed(lineage, { segs, seen: seenByNobody(without(lineage.seen, key), key) });
  if (segs.length === 0 || !sameRef(lineage.segs.at(-1), ref)) return rest;
  const { to: _, anchor: __, ...last } = segs.at(-1)!;
  return withLast(rest, last);
}
