// The road back into a session that the chat has used before. It gets only what has happened elsewhere meanwhile.
import type { HandoffInfo, TransferResult } from '@lumivane/core/channels';
import { capsOf } from '../adapter/index.ts';
import type { HistoryItem } from '../history/index.ts';
import {
  budgetFor,
  cardBase,
  countsOf,
  handoffInfo,
  isBlocked,
  type Run,
  screen,
  type Target,
  targetOf,
} from './card.ts';
import { degrade, reportForText } from './degrade/index.ts';
import { depsFor } from './deps.ts';
import { buildHandoff, estimateTokens, type HandoffTurn, timelineTurns } from './handoff/index.ts';
import { coverage, deltaRanges, type Mark, markOf, markSeen, openSeg, type Ref, refKey } from './lineage.ts';
import { recordFill } from './record/index.ts';
import { canInject } from './targets.ts';
import {
  endOf,
  keepLineage,
  keptTwice,
  type Reads,
  readNative,
  readRef,
  segmentsOf,
  type Timeline,
} from './timeline.ts';

/**
 * The place where the session's new segment begins, as an index into its items, with the mark that
 * was valid then.
 */
type Start = Mark & { from: number };

/**
 * A call counts with its shell command alone, and one without a command adds only an empty line.
 */
const tokensIn = (items: HistoryItem[]): number =>
  estimateTokens(items.map((item) => (item.kind === 'call' ? (item.shell?.command ?? '') : item.text)).join('\n'));

/** The turns keep the numbers that they have in the whole conversation, by which the model can read them again. */
function deltaOf({ lineage, segs }: Timeline, target: Ref, reads: Reads) {
  const ranges = deltaRanges(lineage, target);
  const supplied = ranges.flatMap((range) => {
    // A range whose segment can't be read drops out here and shows up later as the difference
    // between ranges and supplied.
    const entry = segs.find(({ seg, readable }) => seg === range.i && readable);
    return entry ? [{ ...range, entry }] : [];
  });
  // The record may count otherwise than the session did, so a segment that it fills is new as a whole.
  const unseen = new Set(
    supplied.flatMap(({ entry: { items, at }, from, ref }) => {
      // Without positions, or without a read of the session, there is nothing to compare with the
      // range's start, so all items of the segment count as unseen.
      const session = reads.get(refKey(ref));
      if (!at || !session) return items;
      const told = keptTwice(session, reads.get(refKey(target))?.items ?? []);
      // Position at[index] is where the segment's item stands in its session. With from = 4 and at
      // = [2, 3, 4, 5], the last two items stay, unless the target session holds them already.
      return items.filter((_, index) => at[index]! >= from && !told.has(session.items[at[index]!]!));
    }),
  );
  // Turns are built from all segments, not just the supplied ones, or the numbering would start
  // anew. The filter compares objects by identity, so the items must not be copied on the way.
  const turns = timelineTurns(segs.map(({ name, items }) => ({ shell: name, items }))).flatMap(
    (turn): HandoffTurn[] => {
      // k0 is the place of the first unseen item in the full turn: if only the third of three
      // items is new, k0 is 2 and items holds that one. A turn with nothing new is left out.
      const k0 = turn.items.findIndex((item) => unseen.has(item));
      return k0 < 0 ? [] : [{ ...turn, k0, items: turn.items.filter((item) => unseen.has(item)) }];
    },
  );
  // Only supplied ranges enter covers, so one that could not be read is not marked as seen. Three
  // ranges with two supplied give missing = 1.
  return {
    ...{ turns, items: turns.flatMap(({ items }) => items) },
    ...{ covers: coverage(supplied.map(({ ref }) => ref)), missing: ranges.length - supplied.length },
    compacted: supplied.some(({ entry }) => entry.compacted),
  };
}

/** Where the session's own words will go on; nothing if it has not taken the items. */
async function append({ deps, request }: Run, { adapter, info }: Target, ref: Ref, items: HistoryItem[], start: Start) {
  const { sid, root } = request;
  const asked = { sid, root, session: ref.session, items, info };
  // A failed write becomes undefined, and the caller then hands the same items over as a block.
  const written = await adapter.injectHistory!(depsFor(deps, ref.shell), asked).catch(() => undefined);
  if (!written) return undefined;
  // The session is read again because the writer's count may differ from the reader's. If the read
  // shows no growth, the end is reckoned: start 10, no lines reported and 4 items give 14, in the
  // old epoch.
  const end = await endOf(await readNative(deps, ref, root));
  if (end && end.from > start.from) return end;
  return { from: start.from + (written.lines || items.length), epoch: start.epoch };
}

/** Nothing if the session can't be taken up again. */
export async function tryResume(run: Run, target: Target, session: string): Promise<TransferResult | undefined> {
  const { deps, source } = run;
  const { sid, root, to: shell } = run.request;
  const { adapter, info } = target;
  const ref = { shell, session };
  const own = await readRef(deps, ref, root, source.reads);
  // With a reader, the session must be readable now. Without one, the shell's resume capability
  // has to do. Returning undefined sends runTransfer on to a new session or a portable block.
  if (adapter.readHistory ? !own : !capsOf(adapter, info).resume) return undefined;

  const timeline = source.timeline ?? (await segmentsOf(deps, source.lineage, root, source.reads, source.chunks));
  const { turns, items, covers, missing, compacted } = deltaOf(timeline, ref, source.reads);
  // Screening comes before any write, since its hits decide below whether the items may be
  // appended.
  const hits = await screen(run, items, 'handoff');
  const { items: degraded, report } = degrade(items);
  // The new segment starts behind what the session holds already. A session that can't be read
  // takes its total from the record, or 0 if the record doesn't know it.
  const start: Start = own
    ? { from: own.items.length, ...markOf(own) }
    : { from: recordFill(timeline.lineage.segs, source.chunks ?? []).totals.get(refKey(ref)) ?? 0 };

  // The common end of all three outcomes: nothing new, items appended, or a block left waiting.
  function resumed(begin: Start, size: HandoffInfo, block?: { id: string; text: string }): TransferResult {
    const lineage = openSeg(timeline.lineage, { ...ref, ...begin });
    // A waiting block has not reached the session yet, so its ranges are not marked as seen here;
    // they travel in covers with the pending entry. Without a block they are marked at once.
    keepLineage(
      deps,
      block ? lineage : markSeen(lineage, ref, covers),
      timeline.usedRecord ? source.chunks : undefined,
    );
    // Without a new block, one still pending from an earlier transfer must go, or it would remain
    // for this chat.
    if (block) deps.lineage.setPending({ id: block.id, sid, ...ref, text: block.text, covers, at: lineage.at });
    else deps.lineage.clearPending(sid);
    deps.leftShell?.(sid);
    return {
      ...{ ok: true, mode: 'resume', session, ...(block && { handoffText: block.text }) },
      card: {
        ...cardBase(run, {
          report: block ? reportForText({ items: degraded, report }) : report,
          hits,
          missing,
          compacted,
        }),
        ...{ mode: 'resume', to: { ...targetOf(target), session }, counts: countsOf(items) },
        handoff: { ...size, items: items.length, ...(missing > 0 && { missing }) },
      },
    };
  }

  const nothing = { complete: missing === 0, turns: 0, listed: 0, tokens: 0, budget: 0 };
  // Even with nothing to tell, the lineage needs a new open segment for the shell that the chat is
  // now in.
  if (items.length === 0) return resumed(start, nothing);

  // What must not leave goes as a block, which the privacy gate holds with its message.
  const after = canInject(adapter, info) && !isBlocked(run, hits) && (await append(run, target, ref, degraded, start));
  // Turns whose number is not positive are left out of the count: numbers 0, 3 and 4 give 2.
  const numbered = turns.filter(({ n }) => n > 0).length;
  // The segment opens behind the appended items, so that they don't pass for words first said in
  // this session.
  if (after) return resumed(after, { ...nothing, turns: numbered, tokens: tokensIn(degraded), injected: true });

  // What the session already holds is counted in; one that could not be read counts as 0 tokens.
  const budget = await budgetFor(run, tokensIn(own?.items ?? []));
  // The set names each shell once, in order of first appearance: Codex, Codex, Antigravity becomes
  // "Codex, Antigravity".
  const from = [...new Set(turns.map((turn) => turn.shell))].join(', ');
  const block = buildHandoff(turns, { budget, from, delta: true, missing });
  return resumed(start, handoffInfo(block), block);
}
