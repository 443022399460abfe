// The road of the session file: the target's own writer makes a new session, which the ledger records for undo.
import { randomUUID } from 'node:crypto';
import { rm } from 'node:fs/promises';
import type { TransferCard, TransferResult } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { keyOnDevice } from '../../library/index.ts';
import { statOf } from '../../regular-files/index.ts';
import type { InjectResult } from '../adapter/index.ts';
import { FallbackPortable, type HistoryRead } from '../history/index.ts';
import { AlreadyExists, holds } from '../transcript/index.ts';
import { cardBase, countsOf, isBlocked, keyOf, type Run, screen, type Target, targetOf } from './card.ts';
import { degrade } from './degrade/index.ts';
import { depsFor, fail } from './deps.ts';
import { markSeen, openSeg, sha } from './lineage.ts';
import type { LedgerEntry } from './stores.ts';
import { endOf, keepLineage } from './timeline.ts';
import { toPortable } from './to-portable.ts';

/** A hub chat changes its shell in place. */
const ownerOf = ({ source, request }: Run): string => (source.from.kind === 'shell' ? request.sid : keyOf(request));

/**
 * Holds what decides the written file: the source's content, the target, the session to write
 * into, the root and the shell's home. A change in one of them makes `reused` find nothing, and a
 * new session is written.
 */
function cacheKey({ deps, request: { sid, to, into = '', root }, source }: Run, { adapter }: Target): string {
  const { configEnv } = adapter.meta;
  const home = (configEnv && deps.envFor(to)[configEnv]) || '';
  return sha([keyOnDevice(sid), source.key, to, into, root, home, 'session']);
}

/**
 * An earlier transfer serves again only if it belongs to the same owner and its noted privacy hits
 * would not be blocked under the present request.
 */
function reused(run: Run, key: string): TransferResult | undefined {
  const entry = run.deps.store.find(key);
  if (!entry || (entry.ownerSid ?? entry.sid) !== ownerOf(run) || isBlocked(run, entry.card.privacy ?? []))
    return undefined;
  // A session file may have been deleted since, so it is looked up. An injected session has no
  // such check.
  if (entry.mode !== 'inject' && !statOf(entry.to.file ?? '')?.isFile()) return undefined;
  return { ok: true, mode: entry.card.mode, session: entry.to.session, card: { ...entry.card, reused: true } };
}

function entryOf(run: Run, key: string, card: TransferCard, written: InjectResult): LedgerEntry {
  const { sid, root, from, to } = run.request;
  const { session, file, home, mode, bytes, lines } = written;
  const { createdAt, snapshotAt, sourceModifiedAt } = card;
  return {
    ...{ id: card.id!, sid, device: keyOnDevice(sid), ownerSid: ownerOf(run), key },
    from:
      'zazeduz' in from
        ? { kind: 'zazeduz', chat: from.zazeduz.id }
        : { kind: 'shell', shell: from.shell, session: from.session },
    to: { shell: to, session, root, file, home },
    ...{ mode, createdAt, snapshotAt, sourceModifiedAt },
    ...(file && bytes !== undefined && { wrote: { size: bytes, lines } }),
    card,
  };
}

async function openInLineage(run: Run, session: string, read?: HistoryRead): Promise<void> {
  const { deps, request, source } = run;
  const [sid, ref] = [ownerOf(run), { shell: request.to, session }];
  // What came from Revazez or Dudor can be read nowhere else, so that copy counts as the session's own.
  const copy = source.from.kind === 'shell' ? await endOf(read) : undefined;
  // For a hub chat `copy` replaces `from: 0` with the length of what was written. After 40 copied
  // items the chat's own part begins at 40, and `segmentsOf` can use the 40 before it if earlier
  // sessions are lost. Without a `read` it stays 0.
  const seg = { ...ref, from: 0, written: session, ...copy };
  // Notes the source's coverage as seen by the new session, so that a later look for what it lacks
  // does not count the carried turns.
  const lineage = markSeen(openSeg({ ...source.lineage, sid }, seg), ref, source.covers);
  keepLineage(deps, lineage, source.timeline?.usedRecord ? source.chunks : undefined);
  // A block for another shell stays: it goes to nobody else, and after an undo that shell needs it again.
  if (deps.lineage.pending(sid)?.shell === ref.shell) deps.lineage.clearPending(sid);
  deps.leftShell?.(sid);
}

/**
 * The order matters: an earlier result is looked for before any work, privacy is decided before
 * anything is written, and the file is verified before ledger and lineage learn of it. A failed
 * check thus leaves neither an entry nor a segment.
 */
export async function toSession(run: Run, target: Target): Promise<TransferResult> {
  const { deps, source } = run;
  const { sid, root, to, into } = run.request;
  const key = cacheKey(run, target);
  const earlier = reused(run, key);
  if (earlier) return earlier;

  const hits = await screen(run, source.read.items, 'handoff');
  if (isBlocked(run, hits)) return fail(tx('含敏感内容，「命中即拦截」开着，没有转接'), 'privacy');
  const { items, report } = degrade(source.read.items);
  const base = cardBase(run, { report, hits });

  let written: InjectResult;
  try {
    const { adapter, info } = target;
    written = await adapter.injectHistory!(depsFor(deps, to), { sid, root, session: into, items, info });
  } catch (error) {
    // The writer may find only now that it can't take this history. The chat then goes by the
    // portable road, and this one has stored nothing.
    if (error instanceof FallbackPortable) return toPortable(run, target, error.reason);
    if (error instanceof AlreadyExists) return fail(error, 'exists');
    throw error;
  }
  const { session, file, provider, lines, bytes = 0, checksum = 0, read } = written;
  // A check that throws counts as failed. The file is removed at once, because without a ledger
  // entry no undo would find it later. Results without a file skip this.
  if (file && !(await holds(file, { bytes, checksum }).catch(() => false))) {
    await rm(file, { force: true });
    return fail(tx('写入后核对没通过，已删除这份转接文件'), 'verify');
  }

  const mode = written.mode === 'inject' ? 'inject' : 'session';
  const card: TransferCard = {
    ...{ ...base, id: randomUUID(), mode },
    to: { ...targetOf(target), session, ...(file && { file }), ...(provider && { provider }) },
    counts: { ...countsOf(items, source.read.meta.turns), writtenLines: lines },
    notes: mode === 'session' ? ['nonPublicFormat', ...base.notes] : base.notes,
  };
  // Put before the lineage is touched, so the ledger knows the new session even if opening the
  // segment fails.
  deps.store.put(entryOf(run, key, card, written));
  // Writing into a given session opens no new segment, so the lineage and a waiting block stay as
  // they are.
  if (!into) await openInLineage(run, session, read);
  return { ok: true, mode, session, card };
}
