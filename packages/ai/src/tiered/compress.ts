// The two tools that change the view. They only return an event; it counts once their result is in the history.
import { mt } from '@lumivane/core/i18n';
import { type Fold, roughTokens } from '../messages/index.ts';
import { oneLine, oneTierDown, serialize, topicPart } from './excerpts.ts';
import {
  activeBlocks,
  childrenOf,
  contains,
  continuesStep,
  type FoldEvent,
  type FoldState,
  foldState,
  type History,
  historyBeforeCall,
  makeBlock,
  messagesOf,
  overlaps,
  type Range,
  rangeKey,
  refs,
  summaryTokens,
} from './folds.ts';
import {
  compressibleRanges,
  costOf,
  LISTED_RANGES,
  protectedZone,
  rangeList,
  type Unit,
  unitsOf,
  type Zone,
} from './ranges.ts';
import { floorFor, growthFor, recentFor, shortCount, sumTokens, USUAL_WINDOW } from './sizes.ts';
import { tieredView } from './view.ts';

const RESTORE_AFTER = 3;
const PEEK_CHARS = 60_000;
/**
 * Least number of characters left once whitespace, dots and ellipses are removed, so that filler
 * such as `......` does not pass for a summary.
 */
const LEAST_SUMMARY = 20;

export type Args = Record<string, unknown>;

/**
 * `details` is present only when the view should change; a peek gives text alone.
 */
export interface TieredResult {
  text: string;
  details?: { tiered: FoldEvent };
}

/**
 * What all ranges of one compress call share. `state`, `units` and `zone` stay as they were before
 * the call and only `made` grows, so new blocks are checked and numbered through `made`.
 */
interface Call {
  /** The history before the call. */
  before: History;
  state: FoldState;
  units: Unit[];
  zone: Zone;
  made: Fold[];
}

function refuse(chinese: string, english: string): never {
  throw new Error(mt(chinese, english));
}

/**
 * Reads 12, `12` and ` #12 ` as 12 and rounds 12.7 down. Blank text gives NaN, since Number would
 * turn it into 0, which is a valid index.
 */
function refOf(given: unknown): number {
  const text = typeof given === 'string' ? given.trim().replace(/^#/, '') : '';
  return Math.floor(typeof given === 'number' ? given : Number(text || Number.NaN));
}

/** Models write `#12` for 12, and one range without its list. */
export function requestedRanges(args: Args) {
  const ranges: unknown[] = Array.isArray(args.ranges) ? args.ranges : args.from === undefined ? [] : [args];
  // A value that cannot be read is kept as given, so that foldRange can quote it in its refusal.
  const read = (given: unknown) => (Number.isFinite(refOf(given)) ? refOf(given) : given);
  // A null entry would throw when destructured; Object makes it an empty object, which foldRange
  // then refuses as an invalid range.
  return ranges.map(Object).map(({ from, to, topic, summary }: Args) => ({
    from: read(from),
    to: read(to),
    ...(typeof topic === 'string' && { topic: oneLine(topic, 80) }),
    summary: typeof summary === 'string' ? summary.trim() : '',
  }));
}

/** Widens a range to whole steps and whole blocks. */
function snap({ before, state }: Call, asked: Range): Range {
  const range = { from: Math.max(0, asked.from), to: Math.min(before.length - 1, asked.to) };
  // A start past the end of the history stays inverted, and unprotectedPart turns it down.
  if (range.from > range.to) return range;
  while (continuesStep(before, range.from)) range.from--;
  while (continuesStep(before, range.to + 1)) range.to++;
  // Leaving steps aside, asking for 12 to 20 while an active block covers 8 to 14 gives 8 to 20,
  // so that no block is folded in part.
  const touched = [range, ...activeBlocks(state).filter((block) => overlaps(block, range))];
  return { from: Math.min(...touched.map(({ from }) => from)), to: Math.max(...touched.map(({ to }) => to)) };
}

/** The range without its protected end; undefined when that was most of it. */
function unprotectedPart({ before, units, zone: { recent, lastUser } }: Call, range: Range): Range | undefined {
  const { from } = range;
  if (from > range.to || from >= recent) return undefined;
  // With from 10, to 40, recent 36 and the last user message at 30, stop is 29. If that message is
  // the first of the range, stop falls before from and no unit fits.
  const stop = Math.min(range.to, recent - 1, lastUser >= from ? lastUser - 1 : range.to);
  const last = units.findLast((unit) => contains({ from, to: stop }, unit));
  const size = (to: number) => sumTokens(messagesOf(before, { from, to }));
  // Ending on a unit avoids cutting one in two. Of a range worth 8000 tokens at least 4000 must be
  // left, or the given summary would mostly describe messages that stay.
  return last && size(last.to) >= size(range.to) / 2 ? { from, to: last.to } : undefined;
}

/** Adds the block to those of the call, and gives its line. */
function foldRange(call: Call, { topic, summary, ...given }: ReturnType<typeof requestedRanges>[number]): string {
  const { before, state, units, made } = call;
  const asked = refs(given);
  const { from, to } = given;
  // Written as a negation so that NaN is refused too; after it TypeScript knows both ends are
  // numbers, as refuse returns never.
  if (typeof from !== 'number' || typeof to !== 'number' || !(from <= to))
    refuse(`区间不对：${asked}`, `Invalid range: ${asked}`);
  if (summary.replace(/[\s.…。]/g, '').length < LEAST_SUMMARY)
    refuse(
      `${asked} 没有写摘要（要写出这一段的内容，这是它唯一的记录）`,
      `No real summary for ${asked} (write out its content; it becomes the only record)`,
    );

  const aligned = snap(call, { from, to });
  const range = unprotectedPart(call, aligned);
  if (!range)
    refuse(
      `${asked} 是最近的内容或最后一条用户消息，现在不能压，过几步再说`,
      `${asked} is recent content or the latest user message; it cannot be compressed yet, try again a few steps later`,
    );
  const span = refs(range);
  if (messagesOf(before, range).every(({ role }) => role === 'system'))
    refuse(`${span} 里没有可压缩的消息`, `Nothing to compress in ${span}`);
  const inside = units.filter((unit) => contains(range, unit));
  // A lone block would only be summarised again; a block together with other units may be folded
  // into a new one.
  const same = inside.length === 1 && inside[0].block;
  if (same) refuse(`${span} 已经是 ${same.id}，不用再压`, `${span} is already ${same.id}`);
  // snap knows only the blocks from before this call, so requested ranges that widen into each
  // other are caught here.
  if (made.some((block) => overlaps(block, range)))
    refuse(`${span} 和这次的另一段重叠`, `${span} overlaps another range in this call`);
  const [visible, tokens] = [costOf(inside), roughTokens(summary)];
  // A summary that replaces 1000 tokens is refused at 900 and accepted at 899.
  if (tokens >= 0.9 * visible)
    refuse(
      `${span} 的摘要（约 ${tokens} token）不比原来（约 ${visible}）短，没有意义`,
      `The summary for ${span} (~${tokens} tokens) is not shorter than what it replaces (~${visible})`,
    );

  // With seq 4 and one block already made, the next is b6. A refused range uses up no number.
  const block = makeBlock(before, state, range, { id: `b${state.seq + made.length + 1}`, topic, summary, by: 'model' });
  made.push(block);
  const change = `${shortCount(visible)} → ${shortCount(tokens)}`;
  const line = mt(
    `${block.id}：${span}（第 ${block.tier} 层，约 ${change} token）`,
    `${block.id}: ${span} (tier ${block.tier}, ~${change} tokens)`,
  );
  if (range.to === aligned.to) return line;
  const rest = refs({ from: range.to + 1, to: aligned.to });
  return line + mt(`（${rest} 是最近的内容，没压）`, ` (${rest} is recent and was left as is)`);
}

/** A fold costs a request and the prompt cache, so it must be worth both. */
function refuseIfEarly(before: History, { lastFoldAt }: FoldState, window: number): void {
  if (tieredView(before, { window }).size < Math.round(0.75 * floorFor(window)))
    refuse(
      '上下文还不大，先不用压；等提醒来了再一次压几段',
      'The context is still small; no need to compress yet. Wait for a reminder and then fold several ranges at once',
    );
  // Only messages after the last fold count; a negative index skips the check.
  if (lastFoldAt >= 0 && sumTokens(before.slice(lastFoldAt + 1)) < Math.round(growthFor(window) / 2))
    refuse(
      '上次压缩以来没多出多少内容，先不用压；等提醒来了再一次压几段',
      'Little has been added since the last compression; no need to compress yet. Wait for a reminder and then fold several ranges at once',
    );
}

export function runCompress(history: History, args: Args, window?: number): TieredResult {
  const state = foldState(history);
  const before = history.slice(0, historyBeforeCall(history));
  const ranges = requestedRanges(args);
  if (ranges.length === 0) refuse('没有给要压缩的区间（ranges）', 'No ranges to compress were given');
  // Thrown outside the loop, so being early refuses the whole call; without a window the check is
  // skipped.
  if (window) refuseIfEarly(before, state, window);

  const units = unitsOf(before, state);
  const call: Call = { before, state, units, zone: protectedZone(before, units, recentFor(window)), made: [] };
  const [lines, refusals]: string[][] = [[], []];
  for (const range of ranges) {
    // Each range stands alone: one refusal does not lose the folds that succeeded.
    try {
      lines.push(foldRange(call, range));
    } catch (error) {
      refusals.push((error as Error).message);
    }
  }
  if (refusals.length > 0) {
    const live = rangeList(compressibleRanges(before, state, window, LISTED_RANGES));
    refusals.push(
      live
        ? `${mt('现在可以压缩的区间：', 'Ranges that can be compressed now:')}\n${live}`
        : mt('现在没有可压缩的区间，接着做事就好。', 'Nothing can be compressed right now; just continue.'),
    );
    // When nothing was folded the call fails as a whole and gives no event; otherwise the refusals
    // go along with the success.
    if (lines.length === 0) throw new Error(refusals.join('\n'));
    lines.push(mt('没有压缩的：', 'Not compressed:'), ...refusals);
  }
  return {
    text: [mt('已压缩，下一步起生效：', 'Compressed; takes effect from the next step:'), ...lines].join('\n'),
    details: { tiered: { op: 'compress', blocks: call.made } },
  };
}

function restore(history: History, state: FoldState, block: Fold, full: boolean, window: number): TieredResult {
  const { id, from } = block;
  if (!state.active.has(id))
    refuse(
      `${id} 现在没有折叠（已经恢复过，或被上一层盖住了）`,
      `${id} is not folded right now (already restored, or covered by a higher tier)`,
    );
  // Counts the assistant messages after the block's birth index, so two are too few and three
  // suffice.
  if (history.slice(state.bornAt.get(id)! + 1).filter(({ role }) => role === 'assistant').length < RESTORE_AFTER)
    refuse(
      `${id} 刚压缩，不能马上恢复；要看内容用 peek（默认），过几步真的还要反复用原文再恢复`,
      `${id} was just compressed and cannot be restored right away; use peek (the default) to read it, and restore only if you still need the original repeatedly a few steps later`,
    );
  // Looked up by range key, not by id, so folding the same stretch again under a new id does not
  // allow a second restore.
  if (state.restored.has(rangeKey(block)))
    refuse(
      `${refs(block)} 已经恢复过一次，别来回折腾；用 peek（默认）查看`,
      `${refs(block)} was already restored once; do not fold and unfold it back and forth, use peek (the default)`,
    );
  const toRaw = full || childrenOf(state, block).length === 0;
  const returning = toRaw ? block.tokens : roughTokens(oneTierDown(history, state, block));
  // The summary leaves as the content returns: 50,000 in view, 30,000 returning and a 1,000
  // summary make 79,000, too much for a window of 100,000, where the bound is 70,000.
  const after = tieredView(history, { window }).size + returning - summaryTokens(block);
  if (after > 0.7 * window)
    refuse(
      `恢复 ${id} 之后上下文约 ${shortCount(after)} token，太大了；用 peek（默认）查看，或者先压缩别的`,
      `Restoring ${id} would bring the context to ~${shortCount(after)} tokens, too much; use peek (the default) or compress something else first`,
    );
  const text = mt(
    `${id} 已恢复成${toRaw ? '原文' : '下一层'}，下一步起生效（从 #${from} 起的提示缓存会失效一次）。`,
    `${id} restored ${toRaw ? 'to the original messages' : 'one tier down'}; takes effect from the next step (the prompt cache from #${from} on is invalidated once).`,
  );
  return { text, details: { tiered: { op: 'restore', id, full } } };
}

export const requestedBlock = (args: Args): string => String(args.block ?? args.blockId ?? '').trim();

export function runDecompress(history: History, args: Args, window = USUAL_WINDOW): TieredResult {
  const state = foldState(history);
  const id = requestedBlock(args);
  // `all` also holds blocks that are no longer active, so a peek works on those too, while restore
  // refuses them.
  const block = state.all.get(id);
  if (!block)
    refuse(
      `没有块 ${id || '（没给）'}；块的编号见 context_status`,
      `No block ${id || '(none given)'}; see context_status for block ids`,
    );
  if (args.mode === 'restore') return restore(history, state, block, Boolean(args.full), window);

  const body = args.full ? serialize(history, block) : oneTierDown(history, state, block);
  // The cut may split a surrogate pair; toWellFormed replaces the lone half that is left.
  const lines = [`${id} ${refs(block)}${topicPart(block)}`, body.slice(0, PEEK_CHARS).toWellFormed()];
  if (body.length > PEEK_CHARS)
    lines.push(
      mt(
        '…（太长，截断了；可以用 context_search 找具体内容）',
        '…(truncated; use context_search to find specific content)',
      ),
    );
  return { text: lines.join('\n') };
}
