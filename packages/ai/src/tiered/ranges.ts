// What may be folded, and what is protected.
import { mt } from '@lumivane/core/i18n';
import { type Fold, textOf, toolCallsOf } from '../messages/index.ts';
import { oneLine } from './excerpts.ts';
import {
  activeBlocks,
  contains,
  type FoldState,
  foldState,
  type History,
  isRealUser,
  type Range,
  refs,
  summaryTokens,
} from './folds.ts';
import { RECENT_TOKENS, recentFor, shortCount, tokensOf } from './sizes.ts';

const RECENT_MSGS = 4;
export const MIN_RANGE = 800;
const RANGE_MAX = 30_000;
const DISTILL_MIN = 3;
const DISTILL_TOKENS = 2000;
export const LISTED_RANGES = 12;

/** What is folded or kept as one: a block, a reply with its tool results, or any other message. */
export interface Unit extends Range {
  /**
   * For a block this is the cost of its summary, not of the messages it hides.
   */
  tokens: number;
  block?: Fold;
}

export interface Zone {
  /** Where the protected tail begins. */
  recent: number;
  /**
   * It is -1 when there is no real user message, and then protects nothing.
   */
  lastUser: number;
}

export interface RangeInfo extends Range {
  /** What it costs in the view now. */
  tokens: number;
  /**
   * Counts the messages in the history, also those that a block hides.
   */
  msgs: number;
  tools: string;
  head: string;
  blocks: number;
}

export const costOf = (units: readonly Unit[]): number => units.reduce((sum, { tokens }) => sum + tokens, 0);

/**
 * Cuts the history into adjoining units, oldest first. The active blocks are sorted and don't
 * overlap, so one index is enough to walk them. A block must begin where a unit begins: if one
 * began among the tool results of a step, the walk would pass its start and neither it nor later
 * blocks would match.
 */
export function unitsOf(history: History, state: FoldState, end = history.length): Unit[] {
  const blocks = activeBlocks(state);
  const units: Unit[] = [];
  for (let from = 0, next = 0; from < end; from = units[units.length - 1].to + 1) {
    if (blocks[next]?.from === from) {
      const block = blocks[next++];
      units.push({ from, to: block.to, tokens: summaryTokens(block), block });
      continue;
    }
    const unit = { from, to: from, tokens: tokensOf(history[from]) };
    // Tool results stay with their reply, because providers refuse a call or a result alone.
    while (history[from].role === 'assistant' && unit.to + 1 < end && history[unit.to + 1].role === 'toolResult')
      unit.tokens += tokensOf(history[++unit.to]);
    units.push(unit);
  }
  return units;
}

/**
 * Walks back until both minimums are met, and the unit that crosses the line is protected whole.
 * With 8000 tokens and 4 messages, a last step of 100 tokens and 2 messages is not enough, so a
 * step of 9000 before it is taken too.
 */
export function protectedZone(history: History, units: Unit[], tokens = RECENT_TOKENS, messages = RECENT_MSGS): Zone {
  let recent = history.length;
  for (let i = units.length - 1, taken = 0, count = 0; i >= 0 && (taken < tokens || count < messages); i--) {
    taken += units[i].tokens;
    count += units[i].to - units[i].from + 1;
    recent = units[i].from;
  }
  return { recent, lastUser: history.findLastIndex(isRealUser) };
}

export const unitProtected = ({ from, to }: Unit, { recent, lastUser }: Zone): boolean =>
  to >= recent || (from <= lastUser && lastUser <= to);

/** The range of these units without system messages at its ends; none when they are all there is. */
export function spanOf(history: History, units: readonly Unit[]): Range[] {
  // System messages are dropped only at the ends; one in the middle stays inside the range. The
  // result is a list of one or none so that callers can use flatMap.
  const foldable = units.filter(({ from, block }) => block || history[from].role !== 'system');
  return foldable.length > 0 ? [{ from: foldable[0].from, to: foldable.at(-1)!.to }] : [];
}

function describe(history: History, range: Range, units: readonly Unit[]): RangeInfo {
  const inside = units.filter((unit) => contains(range, unit));
  const calls = inside.flatMap(({ from, block }) => (block ? [] : toolCallsOf(history[from])));
  const tools = Array.from(
    Map.groupBy(calls, ({ name }) => name),
    ([name, { length }]) => (length > 1 ? `${name}×${length}` : name),
  );
  // The first block or real user message gives the heading. A range that starts in the middle of a
  // turn may have neither, and then the heading is empty.
  const named = inside.find(({ from, block }) => block || isRealUser(history[from]));
  return {
    ...range,
    tokens: costOf(inside),
    msgs: range.to - range.from + 1,
    tools: tools.join(' '),
    head: named ? named.block?.topic || oneLine(named.block?.summary ?? textOf(history[named.from]), 60) : '',
    blocks: inside.filter(({ block }) => block).length,
  };
}

/** Steps of one turn, or a run of blocks that is worth a higher tier; oldest first. */
function* groupsOf(history: History, units: Unit[], zone: Zone): Generator<Unit[]> {
  const steps: Unit[] = [];
  const run: Unit[] = [];
  let size = 0;
  // splice(0) hands over the collected steps and empties the array, so the same array serves the
  // next group.
  const closeSteps = () => {
    size = 0;
    return steps.splice(0);
  };
  // A run that is too short or too small gives an empty group, which the minimum size in
  // compressibleRanges drops. Three blocks of about 780 tokens make 2340 and pass.
  const closeRun = () => {
    const blocks = run.splice(0);
    return blocks.length >= DISTILL_MIN && costOf(blocks) >= DISTILL_TOKENS ? blocks : [];
  };
  for (const unit of units) {
    // A protected unit ends both groups, so no range reaches across it.
    if (unitProtected(unit, zone)) yield* [closeRun(), closeSteps()];
    else if (unit.block) {
      yield closeSteps();
      run.push(unit);
    } else {
      const first = history[unit.from];
      // A system message between two blocks doesn't end their run.
      if (run.length > 0 && first.role !== 'system') yield closeRun();
      // Four steps of 7000 make 28,000; a fifth would make 35,000 and so begins a new group. A
      // single step above the maximum still forms a group of its own.
      if (isRealUser(first) || size + unit.tokens > RANGE_MAX) yield closeSteps();
      steps.push(unit);
      size += unit.tokens;
    }
  }
  yield* [closeRun(), closeSteps()];
}

/** The oldest `most` ranges that the model may fold. */
export function compressibleRanges(
  history: History,
  state = foldState(history),
  window?: number,
  most = Number.POSITIVE_INFINITY,
): RangeInfo[] {
  const units = unitsOf(history, state);
  // Groups are made on demand, so take ends the walk once it has enough. The size is checked again
  // after spanOf, because the system messages it trims no longer count.
  return groupsOf(history, units, protectedZone(history, units, recentFor(window)))
    .filter((group) => costOf(group) >= MIN_RANGE)
    .flatMap((group) => spanOf(history, group).map((range) => describe(history, range, group)))
    .filter(({ tokens }) => tokens >= MIN_RANGE)
    .take(most)
    .toArray();
}

export const rangeLine = ({ msgs, tokens, blocks, tools, head, ...range }: RangeInfo): string =>
  [
    refs(range),
    `${msgs} ${mt('条', 'msgs')}`,
    `~${shortCount(tokens)}`,
    blocks > 0 && `${blocks} ${mt('个块', 'blocks')}`,
    tools,
    head && `"${head}"`,
  ]
    .filter(Boolean)
    .join(' · ');

export const rangeList = (ranges: readonly RangeInfo[]): string =>
  ranges.map((range) => `- ${rangeLine(range)}`).join('\n');
