// What every road shares: the state of one run, its privacy report, and the card that tells the user what went along.
import { setImmediate as nextTick } from 'node:timers/promises';
import type {
  HandoffInfo,
  PrivacyHit,
  ShellInfo,
  TransferCard,
  TransferNote,
  TransferReq,
} from '@lumivane/core/channels';
import type { ShellAdapter } from '../adapter/index.ts';
import type { HistoryItem } from '../history/index.ts';
import { egress, MAX_HITS, scan } from '../privacy/index.ts';
import type { DegradeReport } from './degrade/index.ts';
import type { TransferDeps } from './deps.ts';
import { type Handoff, handoffBudget, windowOf } from './handoff/index.ts';
import type { Source } from './source.ts';
import { isTested } from './targets.ts';

/** A source that was written to so shortly before may still be in use. */
const RECENT_MS = 60_000;
/** Milliseconds for which a scan may hold the process. */
const SLICE = 15;

export interface Run {
  deps: TransferDeps;
  request: TransferReq;
  source: Source;
  snapshotAt: number;
  /** Whether the chat has had this run's one privacy report. */
  told: boolean;
}

export interface Target {
  adapter: ShellAdapter;
  info: ShellInfo;
}

/** The chat that goes on where the transfer makes a new one. */
export const keyOf = ({ as, sid }: TransferReq): string => as || sid;

const historyTexts = (item: HistoryItem): string[] =>
  item.kind === 'call' ? [item.shell?.command ?? '', JSON.stringify(item.input) ?? ''] : [item.text];

/** Scans what is about to leave, and reports the hits to the chat. Blocking is the road's to decide. */
export async function screen(run: Run, items: HistoryItem[], source: 'handoff' | 'portable'): Promise<PrivacyHit[]> {
  const found: PrivacyHit[] = [];
  let began = performance.now();
  for (const item of items) {
    for (const text of historyTexts(item)) found.push(...scan(text));
    if (found.length >= MAX_HITS) break;
    if (performance.now() - began < SLICE) continue;
    await nextTick();
    began = performance.now();
  }
  const hits = egress({
    source,
    hits: found,
    quiet: run.told,
    send: (hit) => run.deps.privacy?.(run.request.sid, hit),
  });
  run.told ||= hits.length > 0;
  return hits;
}

export const isBlocked = ({ deps }: Run, hits: PrivacyHit[]): boolean => hits.length > 0 && !!deps.privacyBlock?.();

export function countsOf(items: HistoryItem[], userTurns?: number): TransferCard['counts'] {
  const count = (wanted: HistoryItem['kind']) => items.filter(({ kind }) => kind === wanted).length;
  const users = count('user');
  return {
    ...{ items: items.length, messages: users + count('assistant') },
    ...{ shellCalls: count('call'), userTurns: userTurns ?? users },
  };
}

export const targetOf = ({ adapter, info: { version } }: Target): TransferCard['to'] => ({
  ...{ shell: adapter.meta.id, name: adapter.meta.name },
  ...{ ...(version && { version }), versionTested: isTested(adapter, version) },
});

export const handoffInfo = ({ complete, turns, listed, tokens, budget, clipped }: Handoff): HandoffInfo => ({
  ...{ complete, turns, listed, tokens, budget },
  ...(clipped > 0 && { clipped }),
});

/** `used` is what the target's session holds already. */
export async function budgetFor({ deps, request: { to, model } }: Run, used = 0): Promise<number> {
  const named = model && model !== 'default' ? model : await deps.defaultModel?.(to).catch(() => undefined);
  return handoffBudget({ window: windowOf(to, named), used, cap: deps.handoffCap });
}

interface Carried {
  report: DegradeReport;
  hits: PrivacyHit[];
  /** Of the chat's other sessions: how many could not be read, and whether one was compacted. */
  missing?: number;
  compacted?: boolean;
}

export function cardBase({ source, snapshotAt }: Run, carried: Carried) {
  const { from, redacted, unstable, timeline } = source;
  const { dropped, meta } = source.read;
  const {
    report,
    hits,
    missing = timeline?.missing,
    compacted = timeline?.segs.some((seg) => seg.compacted),
  } = carried;
  const { modifiedAt } = meta;
  const applies: [TransferNote, unknown][] = [
    ['crossVendor', true],
    ['sourceRecent', unstable || (modifiedAt !== undefined && snapshotAt - modifiedAt < RECENT_MS)],
    ['sourceUntested', from.versionTested === false],
    ['toolsAsText', Object.keys(report.degradedTools).length > 0],
    ['branched', meta.branched],
    ['compacted', compacted || meta.compactedSession || dropped.compacted > 0],
    ['fromRecord', from.record],
    ['historyMissing', missing],
  ];
  return {
    ...{ from, lost: { ...dropped, ...report, ...(redacted > 0 && { redacted }) } },
    notes: applies.flatMap(([note, holds]) => (holds ? [note] : [])),
    ...{ snapshotAt, ...(modifiedAt !== undefined && { sourceModifiedAt: modifiedAt }), createdAt: Date.now() },
    ...(hits.length > 0 && { privacy: hits }),
  } satisfies Partial<TransferCard>;
}
