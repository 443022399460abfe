// Reads what a transfer carries. Nothing of the source is changed, and nothing leaves here unredacted.
import type { HubSource, TransferCard, TransferReq, ZazeduzSource } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { statOf } from '../../regular-files/index.ts';
import { capsOf } from '../adapter/index.ts';
import type { HistoryItem, HistoryRead } from '../history/index.ts';
import { redactItems } from './degrade/index.ts';
import { depsFor, infoOf, type TransferDeps } from './deps.ts';
import {
  type Counts,
  closeAt,
  coverage,
  deltaRanges,
  emptyLineage,
  endingIn,
  type Lineage,
  markOf,
  RECORD_MARK,
  realign,
  refKey,
  sessionOf,
  sha,
} from './lineage.ts';
import { recordFill, recordHistory } from './record/index.ts';
import { waitsFor } from './stores.ts';
import { isTested, ZAZEDUZ } from './targets.ts';
import { type Chunks, holdsBlock, mergeRecord, type Reads, segmentsOf, type Timeline } from './timeline.ts';
import { zazeduzHistory } from './zazeduz/index.ts';

/**
 * Whichever reader builds this, `read.items` are already masked, so the roads that take a `Source`
 * do not mask them again.
 */
export interface Source {
  /** The whole conversation up to now. */
  read: HistoryRead;
  /** Changes with the source's content. */
  key: string;
  from: TransferCard['from'];
  /** How many texts were masked. */
  redacted: number;
  /** Its file was still changing. */
  unstable: boolean;
  /** The chat's, with the source's segment closed. */
  lineage: Lineage;
  /** What a session has seen that is given `read`. */
  covers: Counts;
  /**
   * Starts with the chat's current session, so `segmentsOf` takes that one from here and reads
   * only the others. A null entry also counts as read: `readRef` returns it without a second try.
   */
  reads: Reads;
  /** The chat's record, aligned with the lineage. */
  chunks?: Chunks;
  /** Present if `read` was put together from several sessions or from the record. */
  timeline?: Timeline;
}

export const hasMessages = (items: HistoryItem[]): boolean =>
  items.some(({ kind }) => kind === 'user' || kind === 'assistant');

/**
 * No shell session stands behind this source, so it covers nothing and has no reads. The lineage
 * comes along unchanged, or empty for a chat that has none yet.
 */
async function readZazeduz({ lineage }: TransferDeps, { sid, root }: TransferReq, { zazeduz }: ZazeduzSource) {
  const { transcript = [], project = root, engine } = zazeduz;
  const read = zazeduzHistory({ transcript, project });
  // Only the items are masked. The key below hashes the transcript as it came, so a changed turn
  // gives a new key even where masking would hide the difference.
  const { items, redacted } = await redactItems(read.items);
  return {
    ...{ read: { ...read, items }, key: `zazeduz:${sha(transcript)}`, redacted, unstable: false },
    from: { kind: 'zazeduz', name: engine === 'pro' ? 'Dudor' : 'Revazez' },
    ...{ lineage: lineage.get(sid) ?? emptyLineage(sid), covers: {}, reads: new Map() },
  } satisfies Source;
}

/**
 * Masks chunk by chunk instead of joining them, because `mergeRecord` and `recordFill` match
 * chunks to the lineage's segments by position. An empty chunk is therefore kept as well.
 */
async function readRecord(record: unknown[], root: string) {
  const { chunks: plain, dropped } = recordHistory(record, root);
  const chunks: Chunks = [];
  let redacted = 0;
  for (const chunk of plain) {
    const masked = await redactItems(chunk);
    chunks.push(masked.items);
    redacted += masked.redacted;
  }
  return { chunks, dropped, redacted };
}

/**
 * Compares the file as it is now with the size and time noted when it was read. A history without
 * a file counts as stable; one whose file has gone since does not, as there is no size left to
 * match the noted one.
 */
function isStable({ meta: { file, size, modifiedAt } }: HistoryRead): boolean {
  const now = file ? statOf(file) : undefined;
  return !file || (now?.size === size && now?.mtimeMs === modifiedAt);
}

/** Nothing if the record has to stand in. */
async function readSession(deps: TransferDeps, root: string, { shell, session }: HubSource, record?: Chunks) {
  const adapter = deps.registry.require(shell);
  const info = await infoOf(deps, shell);
  if (!session || !adapter.readHistory || !capsOf(adapter, info).readHistory) return undefined;
  const attempt = () => adapter.readHistory!(depsFor(deps, shell), { root, session, info });
  // With a record at hand a rejected read is dropped, since the record can stand in. Without one
  // the error goes on to the caller.
  const first = await (record ? attempt().catch(() => undefined) : attempt());
  // A session without a user or assistant message also gives way to the record, but only if some
  // chunk holds items. With an empty record the empty session is still returned.
  if (!first || (!hasMessages(first.items) && record?.some((chunk) => chunk.length > 0))) return undefined;
  // One more try if the file changed during the first read. If it is still changing then, the
  // second read is used and flagged `unstable`, so a session in steady use can't hold the transfer
  // up.
  const read = isStable(first) ? first : await attempt();
  const unstable = !isStable(read);
  const { items, redacted } = await redactItems(read.items);
  return { read: { ...read, items }, redacted, unstable };
}

/** The source as its whole lineage tells it. */
async function laidOut(deps: TransferDeps, root: string, source: Source): Promise<Source> {
  const timeline = await segmentsOf(deps, source.lineage, root, source.reads, source.chunks);
  const { lineage, segs } = timeline;
  const items = segs.flatMap((seg) => seg.items);
  // Counted anew, since the `meta` taken over from the source knows of one session at most.
  // Summaries have the kind `user` but are no turns.
  const turns = items.filter((item) => item.kind === 'user' && item.tag !== 'summary').length;
  // Leaves out the segments that stayed unreadable, so the target is not noted as having seen
  // them. With segment 1 of 0, 1 and 2 unreadable, 0 and 2 remain. Segments that a copy replaced
  // have no entry of their own in `segs`, and stay.
  const carried = lineage.segs.filter((_, index) => !segs.some(({ seg, readable }) => seg === index && !readable));
  const read = { ...source.read, items, meta: { ...source.read.meta, turns } };
  // The item count is part of the key because other segments may yield more or fewer items while
  // the current session's file, on which `source.key` rests, is unchanged.
  return { ...source, read, lineage, timeline, covers: coverage(carried), key: `${source.key}|${items.length}` };
}

async function readHubChat(deps: TransferDeps, { sid, root, to }: TransferReq, from: HubSource): Promise<Source> {
  const { shell, session } = from;
  const ref = { shell, session };
  const adapter = deps.registry.require(shell);
  const record = from.record?.length ? await readRecord(from.record, root) : undefined;
  const native = await readSession(deps, root, from, record?.chunks);
  // The lineage must end in the session that the request names before anything is aligned or
  // closed, as the steps below work on its last segment.
  const open = { ...endingIn(deps.lineage.get(sid), sid, ref), root };
  const chunks = mergeRecord(deps.lineage.record(sid), record?.chunks, open.segs.length);
  const named = { kind: 'shell' as const, shell, name: adapter.meta.name, ...(session && { session }) };

  if (!native) {
    if (!record || !chunks) throw new Error(tx('这个外壳不支持转接'));
    const { segs, totals } = recordFill(open.segs, chunks);
    // Where the current session ends when only the record tells of it. If the last segment begins
    // at 10 and its chunk fills 4 items, the end is 14, even if the total for that session is only
    // 12.
    const count = Math.max(totals.get(refKey(ref)) ?? 0, open.segs.at(-1)!.from + segs.at(-1)!.items.length);
    // `read` starts empty and `laidOut` fills it. The null under this session's key keeps
    // `segmentsOf` from reading it again and sends it to the chunks.
    return laidOut(deps, root, {
      ...{ read: { items: [], dropped: record.dropped, meta: { turns: 0 } }, redacted: record.redacted },
      ...{ key: `record:${refKey(ref)}:${sha(from.record)}`, from: { ...named, record: true }, unstable: false },
      ...{ lineage: closeAt(open, count, RECORD_MARK), covers: {}, reads: new Map([[refKey(ref), null]]), chunks },
    });
  }

  const { items, meta } = native.read;
  const { version, branched, compactedSession, file, size, modifiedAt } = meta;
  const own = sessionOf(native.read);
  // Realigned first: the stored positions have to fit the session as it reads now before its last
  // segment is closed at the present length.
  const lineage = closeAt(realign(open, ref, own), items.length, markOf(own));
  const source: Source = {
    ...{ ...native, lineage, chunks, reads: new Map([[refKey(ref), own]]) },
    key: file ? [file, size, modifiedAt].join('|') : refKey(ref),
    covers: { ...lineage.seen[refKey(ref)], [refKey(ref)]: items.length },
    from: {
      ...named,
      ...(version && { version, versionTested: isTested(adapter, version) }),
      ...(branched && { branched }),
      ...(compactedSession && { compactedSession }),
    },
  };

  // The session does not hold what has happened elsewhere while its block still waits.
  if (waitsFor(deps.lineage.pending(sid), ref) || deltaRanges(lineage, ref).length > 0)
    return laidOut(deps, root, source);
  // Revazez has no tool to read the turns that a block only lists, and would show the block as the user's words.
  const whole = to === ZAZEDUZ && items.some(holdsBlock) && (await laidOut(deps, root, source));
  // The laid-out version is taken only if no session is missing from it. Otherwise the session
  // goes as it is, block included, because the block may be the only trace of the lost turns.
  return whole && whole.timeline?.missing === 0 ? whole : source;
}

export const readSource = (deps: TransferDeps, request: TransferReq): Promise<Source> =>
  'zazeduz' in request.from ? readZazeduz(deps, request, request.from) : readHubChat(deps, request, request.from);
