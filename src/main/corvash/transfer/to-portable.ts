// The portable road: a block that waits for the new chat's first message, with which it passes the privacy gate.
import type { FallbackReason, TransferResult } from '@lumivane/core/channels';
import { budgetFor, cardBase, countsOf, handoffInfo, keyOf, type Run, screen, type Target, targetOf } from './card.ts';
import { degrade, reportForText } from './degrade/index.ts';
import { buildHandoff, timelineTurns } from './handoff/index.ts';
import { branchOff, coverage, openSeg } from './lineage.ts';
import { keepLineage, segmentsOf, type Timeline } from './timeline.ts';

/**
 * A source that was already laid out brings its timeline, which is used again. Otherwise a hub
 * chat is laid out here, with the reads that the source has gathered, and a Revazez source becomes
 * one readable segment.
 */
async function timelineOf({ deps, request, source }: Run): Promise<Timeline> {
  const { from, lineage, read, reads, chunks } = source;
  if (from.kind === 'shell') return source.timeline ?? segmentsOf(deps, lineage, request.root, reads, chunks);
  const whole = { shell: from.name!, name: from.name!, readable: true, items: read.items };
  return { lineage, segs: [whole], missing: 0, usedRecord: false };
}

export async function toPortable(run: Run, target: Target, reason: FallbackReason): Promise<TransferResult> {
  const { deps, request, source } = run;
  const timeline = await timelineOf(run);
  const { missing } = timeline;
  // Segments without items go first, so that they neither add a name to `from` nor make a single
  // shell look like several.
  const segs = timeline.segs.filter(({ items }) => items.length > 0);
  const history = segs.flatMap(({ items }) => items);
  const hits = await screen(run, history, 'portable');
  const turns = timelineTurns(segs.map(({ name, items }) => ({ ...(segs.length > 1 && { shell: name }), items })));
  const noTool = source.from.kind === 'zazeduz';
  const block = buildHandoff(turns, {
    budget: await budgetFor(run),
    from: [...new Set(segs.map(({ name }) => name))].join(', ') || source.from.name,
    ...{ dropped: source.read.dropped, noTool, missing },
  });

  const [sid, shell, { id, text }] = [keyOf(request), request.to, block];
  // A transfer that goes on in another chat gets a branch under that chat's id, and the asking
  // chat's own lineage is left alone.
  const past = sid === request.sid ? timeline.lineage : branchOff(timeline.lineage, sid);
  // The new session has no id yet, hence the empty one. `waitsFor` matches it, as it reads a
  // pending block without a session as an empty id too.
  const lineage = openSeg(past, { shell, session: '', from: 0, portable: true });
  keepLineage(deps, lineage, timeline.usedRecord ? source.chunks : undefined);
  deps.lineage.setPending({ id, sid, shell, text, covers: coverage(lineage.segs), at: lineage.at });

  // Without a tool to fetch them, turns that the block only lists are not carried. With 10 turns
  // and 4 listed, the report and the counts cover the last 6.
  const carried = noTool ? turns.slice(block.listed).flatMap(({ items }) => items) : history;
  const degraded = degrade(carried);
  const report = reportForText(degraded);
  const base = cardBase(run, { report, hits, missing, compacted: segs.some(({ compacted }) => compacted) });
  const portable = { tokens: block.tokens, omitted: block.listed, total: block.turns };
  const userTurns = carried.filter((item) => item.kind === 'user' && item.tag !== 'summary').length;
  return {
    ...{ ok: true, mode: 'portable', portable: { text, ...portable }, handoffText: text },
    card: {
      ...{ ...base, mode: 'portable', to: targetOf(target), counts: countsOf(degraded.items, userTurns), portable },
      handoff: { ...handoffInfo(block), ...(missing > 0 && { missing }) },
      notes: [...base.notes, `portableFallback:${reason}`],
    },
  };
}
