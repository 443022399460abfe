// Lays a chat's whole history out in the order of time, from its shell sessions and, where they fail, from its record.
import { capsOf } from '../adapter/index.ts';
import type { HistoryItem, HistoryRead } from '../history/index.ts';
import { redactItems } from './degrade/index.ts';
import { depsFor, infoOf, nameOf, type TransferDeps } from './deps.ts';
import { stripOne } from './handoff/index.ts';
import { type Lineage, markOf, type Ref, realign, refKey, type Session, sameRef, sessionOf } from './lineage.ts';
import { recordFill } from './record/index.ts';
import type { RecordSnap } from './stores.ts';

export type Chunks = HistoryItem[][];

/** The redacted sessions that one operation has read, by `refKey`; null for one that can't be read. */
export type Reads = Map<string, Session | null>;

export interface SegItems {
  shell: string;
  name: string;
  readable: boolean;
  items: HistoryItem[];
  /** The segment that it stands for. A copy stands for several, and the lead for none. */
  seg?: number;
  /** Each item's index in its session. Absent for items from the record. */
  at?: number[];
  /** Its session holds only a summary of what came before. */
  compacted?: boolean;
}

export interface Timeline {
  /** With its positions brought in line with the sessions as they are now. */
  lineage: Lineage;
  segs: SegItems[];
  /** The sessions that could be neither read nor filled in. */
  missing: number;
  usedRecord: boolean;
}

/** As the adapter gives it, unredacted; nothing for a session that can't be read. */
export async function readNative(deps: TransferDeps, { shell, session }: Ref, root: string) {
  const adapter = deps.registry.get(shell);
  if (!adapter?.readHistory || !session) return undefined;
  try {
    const info = await infoOf(deps, shell);
    if (!capsOf(adapter, info).readHistory) return undefined;
    return await adapter.readHistory(depsFor(deps, shell), { root, session, info });
  } catch {
    return undefined;
  }
}

/** Where a session that a transfer has just written to will go on. */
export async function endOf(read: HistoryRead | undefined) {
  if (!read) return undefined;
  const { items: last } = await redactItems(read.items.slice(-1));
  return { from: read.items.length, ...markOf({ ...sessionOf(read), items: last }) };
}

async function readAnew(deps: TransferDeps, ref: Ref, root: string): Promise<Session | null> {
  const read = await readNative(deps, ref, root);
  return read ? sessionOf({ ...read, items: (await redactItems(read.items)).items }) : null;
}

export async function readRef(deps: TransferDeps, ref: Ref, root: string, reads: Reads): Promise<Session | null> {
  if (!reads.has(refKey(ref))) reads.set(refKey(ref), await readAnew(deps, ref, root));
  return reads.get(refKey(ref)) ?? null;
}

export const holdsBlock = (item: HistoryItem): boolean => stripOne(item) !== item;

/** The messages that a compaction has kept beside its summary, as far as `known` tells of them already. */
export function keptTwice({ items, epoch }: Session, known: HistoryItem[]): Set<HistoryItem> {
  const compactedAt = epoch !== 0 && items[0]?.at;
  if (!compactedAt) return new Set();
  const wordsOf = (item: HistoryItem) => (item.kind === 'user' || item.kind === 'assistant' ? item.text : '');
  const said = new Set(known.map((item) => wordsOf(stripOne(item) ?? item)));
  const blocks = known.filter(holdsBlock).map(wordsOf);
  const isKnown = (text: string) => said.has(text) || blocks.some((block) => block.includes(`:\n${text}\n`));
  const kept = items.filter((item) => item.at !== undefined && item.at <= compactedAt && wordsOf(item));
  return new Set(kept.filter((item) => isKnown(wordsOf(stripOne(item) ?? item))));
}

function slice({ items }: Session, from: number, to: number | undefined, keepBlocks: boolean, omit?: Set<HistoryItem>) {
  const part = { items: [] as HistoryItem[], at: [] as number[] };
  for (const [offset, whole] of items.slice(from, to).entries()) {
    const item = keepBlocks ? whole : stripOne(whole);
    if (!item || omit?.has(whole)) continue;
    part.items.push(item);
    part.at.push(from + offset);
  }
  return part;
}

/**
 * A block is taken out where the turns that it told of stand in the timeline themselves. In a copy that replaces lost
 * sessions, in a first segment with nothing before it, and in the record, it is the only trace of them, and stays.
 */
export async function segmentsOf(
  deps: TransferDeps,
  stored: Lineage,
  root: string,
  reads: Reads,
  chunks?: Chunks,
): Promise<Timeline> {
  let lineage = stored;
  const sessions: (Session | null)[] = [];
  for (const seg of stored.segs) {
    const session = await readRef(deps, seg, root, reads);
    const aligned = session ? realign(lineage, seg, session) : lineage;
    // Where the positions no longer hold, the chat's part of a borrowed session can't be told from the rest.
    const isMixed = aligned !== lineage && stored.segs.findLast((each) => sameRef(each, seg))!.borrowed;
    if (!isMixed) lineage = aligned;
    sessions.push(isMixed ? null : session);
  }
  const all = lineage.segs;
  const isLost = (index: number) =>
    !!all[index]!.session && !sessions[index] && !!deps.registry.get(all[index]!.shell)?.readHistory;
  const fill = chunks && recordFill(all, chunks);
  const lead = fill?.lead ?? [];
  const beginsWithLead = lead.length > 0 && (!sessions[0] || !!all[0]?.portable);

  let segs: SegItems[] = [];
  for (const [index, { shell, from, to, written }] of all.entries()) {
    const session = sessions[index];
    const entry = { shell, name: nameOf(deps, shell), seg: index };
    if (!session) {
      segs.push({ ...entry, readable: false, items: [] });
      continue;
    }
    // What lies before `from` in a session that a transfer wrote is the whole history up to then.
    if (written && from > 0 && segs.some(({ seg }) => seg !== undefined && isLost(seg))) {
      const name = [...new Set(all.slice(0, index).map((seg) => nameOf(deps, seg.shell)))].join(' / ');
      segs = [{ shell: all[0]!.shell, name, readable: true, ...slice(session, 0, from, true) }];
    }
    const keepBlocks = index === 0 && to !== undefined && !beginsWithLead;
    const told = keptTwice(
      session,
      segs.flatMap(({ items }) => items),
    );
    segs.push({
      ...entry,
      readable: true,
      compacted: session.epoch !== 0,
      ...slice(session, from, to, keepBlocks, told),
    });
  }

  let usedRecord = false;
  // A chunk that several segments share can't be divided, so it serves only if none of them can be read.
  const sharedIsRead = fill?.segs.some(({ shared }, index) => shared && sessions[index]);
  for (const entry of segs) {
    const share = entry.readable || entry.seg === undefined ? undefined : fill?.segs[entry.seg];
    if (!share || (share.shared && sharedIsRead)) continue;
    Object.assign(entry, { readable: true, items: share.items });
    usedRecord = true;
  }
  if (beginsWithLead && segs[0]?.seg === 0) {
    segs.unshift({ shell: 'lumivane', name: 'Lumivane', readable: true, items: lead });
    usedRecord = true;
  }

  const isMissing = ({ readable, seg }: SegItems) => !readable && (isLost(seg!) || (!!chunks && !!all[seg!]!.session));
  return { lineage, segs, missing: segs.filter(isMissing).length, usedRecord };
}

/** Joins the chunks that were stored at the last transfer with the newest of those that the window sends now. */
export function mergeRecord(snap: RecordSnap | undefined, live: Chunks | undefined, segs: number): Chunks | undefined {
  if (!snap) return live;
  const fresh = segs - snap.segs;
  if (!live) return fresh === 0 ? snap.chunks : undefined;
  if (!Number.isInteger(fresh) || fresh < 0 || fresh >= live.length) return live;
  return [...snap.chunks.slice(0, -1), ...live.slice(-fresh - 1)];
}

/** Stores the lineage that a transfer has opened a segment in, and the record if the history needs it. */
export function keepLineage({ lineage: store }: TransferDeps, lineage: Lineage, usedChunks?: Chunks): void {
  const { sid, segs, at } = lineage;
  if (usedChunks) store.setRecord({ sid, chunks: [...usedChunks, []], segs: segs.length, at });
  store.put(lineage);
}
