// What the model gets in place of the history. Its beginning stays the same from request to request, for the cache.
import { mt } from '@lumivane/core/i18n';
import { type Fold, type Message, textOf, type UserMessage } from '../messages/index.ts';
import { cut, topicPart } from './excerpts.ts';
import {
  activeBlocks,
  emptyState,
  type FoldState,
  foldState,
  type History,
  isRealUser,
  messagesOf,
  refs,
  replay,
  summaryTokens,
} from './folds.ts';
import { compressibleRanges, LISTED_RANGES, type RangeInfo, rangeList } from './ranges.ts';
import { floorFor, growthFor, sumTokens, tokensOf } from './sizes.ts';

/**
 * Both limits are string lengths, not tokens. The first holds for one message of the user, the
 * second for all of them in one block, so five messages cut at 600 use up the 3000.
 */
const CARRY_EACH = 600;
const CARRY_ALL = 3000;

/**
 * Shared by the description of the compress tool and the regular reminder, so both give the same
 * advice. It is a function, so `mt` is asked at each use and not once when the module loads.
 */
export const PHILOSOPHY = (): string =>
  mt(
    '按需压缩，不按比例：只压当前这一步已经用不到的内容，比如读完的文件、跑完的命令输出、走不通的尝试和已有结论的讨论；还在用的、之后要逐字引用的先留着。' +
      '摘要必须自成一体：写明完整路径和行号、函数签名、报错原文、做出的决定和理由、约束、具体数值、用户的要求（带 #编号引用原话）和还没完成的目标；写代码时还要写清做到哪一步（哪个文件怎么改了、选了什么值、哪些验证过、哪些还没有）。' +
      '冗长的日志和重复的读取直接丢掉。不要每一步都压：每压一次都多一次请求，折叠点之后的提示缓存也要重新付费，所以等提醒来了再一次压几段。摘要写在压缩调用里，不要写进回复。',
    'Compress by need, not by percentage: fold only what the current step no longer needs, such as files already read, finished command output, dead ends and settled discussions; leave what is still in use or will be quoted word for word. ' +
      "A summary must stand alone: full paths with line numbers, signatures, exact error messages, decisions with their reasons, constraints, exact values, the user's requests (quoted with their #reference) and open goals; in code work also the state of the implementation in progress (which file changed how, chosen values, what is verified and what is not). " +
      'Drop long logs and repeated reads. Do not compress after every step: each compression costs an extra request and makes the prompt cache behind the fold point be paid again, so wait for a reminder and fold several ranges at once. ' +
      'Put summaries into the compress call, never into the reply.',
  );

/**
 * The fallback line covers an empty list, so the heading doesn't stand over nothing.
 */
export function rangesSection(ranges: readonly RangeInfo[]): string {
  const list = rangeList(ranges) || mt('- （暂时没有可压缩的区间）', '- (no compressible ranges right now)');
  return `${mt('可压缩的区间：', 'Compressible ranges:')}\n${list}`;
}

const nudgeText = (ranges: readonly RangeInfo[]): string =>
  [
    mt(
      '［lumivane 提醒］这是一条省上下文的提醒，不是快满了的警告。如果下面有已经用完的内容，在两步之间用 context_compress 把它们折成摘要（可以一次压几段）；现在正在用的就先不压，以后再说。',
      '[lumivane reminder] This is an efficiency nudge to keep context lean, not an overflow warning. If any of the content below is already consumed, fold it into summaries with context_compress between steps (several ranges in one call is fine); if you are still using it, leave it for later.',
    ),
    PHILOSOPHY(),
    rangesSection(ranges),
  ].join('\n');

/**
 * Leaves out the advice of `PHILOSOPHY`, which the compress tool's description carries anyway, and
 * goes straight to the ranges.
 */
export const emergencyText = (ranges: readonly RangeInfo[]): string =>
  [
    mt(
      '［lumivane 提醒］上下文快满了，现在就用 context_compress 压缩，先压已经用完的工具输出。不压的话会自动把最旧的部分折起来。',
      '[lumivane reminder] The context is almost full: compress now with context_compress, starting with consumed tool output. Otherwise the oldest part will be folded automatically.',
    ),
    rangesSection(ranges),
  ].join('\n');

/**
 * Inserted texts take the role of the user, and `lumivane.nudge` is what tells them from words the
 * user typed: 'context' marks a reminder, 'fold' a summary.
 */
const inserted = (nudge: string, text: string, timestamp = 0): UserMessage => ({
  role: 'user',
  content: [{ type: 'text', text }],
  timestamp,
  lumivane: { nudge },
});

export const nudgeMsg = (text: string, timestamp?: number): UserMessage => inserted('context', text, timestamp);

/** The user's own words go along, whatever the summary has made of them. */
function summaryMsg(block: Fold, raw: History, timestamp?: number): UserMessage {
  const carried: string[] = [];
  let budget = CARRY_ALL;
  for (const [i, message] of raw.entries()) {
    // Gives a falsy value for a spent budget, for a message that isn't the user's own and for one
    // with only blanks; the next line skips all three. With 200 left of the budget, the limit for
    // the next message is 200 and no longer 600.
    const words = budget > 0 && isRealUser(message) && cut(textOf(message).trim(), Math.min(CARRY_EACH, budget));
    if (!words) continue;
    // The ref is counted from the start of the block, so `raw` must be the unbroken run of
    // messages from `block.from` on: in a block from 10, the message at index 2 becomes #12.
    carried.push(`#${block.from + i}: ${words}`);
    budget -= words.length;
  }
  if (carried.length > 0) carried.unshift(mt('这一段里用户的原话：', 'What the user said in this range (verbatim):'));
  const head = mt(
    `[已压缩 ${block.id} · ${refs(block)} · 第 ${block.tier} 层${topicPart(block)}。这是过去的记录，不是新的请求；需要细节时用 context_search / context_decompress 查原文，不必重新读文件]`,
    `[Compressed ${block.id} · ${refs(block)} · tier ${block.tier}${topicPart(block)}. This is a record of the past, not a new request; for details use context_search / context_decompress instead of re-reading files]`,
  );
  return inserted('fold', [head, block.summary, ...carried].join('\n'), timestamp);
}

/** The positions after which a reminder stands. Each comes with the fold state there, valid until the next is asked for. */
function* nudgePoints(history: History, window: number, step = growthFor(window)): Generator<[number, FoldState]> {
  // One state object is carried through the whole walk and brought forward by `replay`, so a
  // caller must use it before asking for the next point.
  const [state, floor] = [emptyState(), floorFor(window)];
  // `total` counts raw tokens, `growth` those since the last reminder or compression, `saving`
  // what the folds standing at this point take off.
  let [total, growth, saving] = [0, 0, 0];
  for (let at = 0; at < history.length; at++) {
    const { role } = history[at];
    const tokens = tokensOf(history[at]);
    total += tokens;
    growth += tokens;
    // Has to run at every position and in order, ahead of the `continue` below, or folds made
    // between two boundaries would be lost from the state.
    const events = replay(history, state, at);
    if (events.length > 0)
      saving = activeBlocks(state).reduce((sum, block) => sum + Math.max(0, block.tokens - summaryTokens(block)), 0);
    // Only compressing starts the count afresh; other fold events change `saving` but leave the
    // growth standing.
    if (events.some(({ op }) => op === 'compress')) growth = 0;
    // A reminder may not come between the results of one step, so a tool result followed by
    // another is no boundary. At the end of the history there is no next message, and the last
    // result or user message counts.
    const isBoundary = (role === 'toolResult' || role === 'user') && history[at + 1]?.role !== 'toolResult';
    // `total - saving` estimates what is sent. Growth isn't reset while that lies under the floor,
    // so the reminder comes at the first boundary where both conditions hold.
    if (!isBoundary || growth < step || total - saving < floor) continue;
    growth = 0;
    yield [at, state];
  }
}

/**
 * Reminder texts are kept per message object, so the same text is sent again in later requests and
 * the prompt cache stays valid. Being weak, the map lets go of a text together with its message.
 */
const nudgeTexts = new WeakMap<Message, { at: number; text: string }>();

function nudgeAfter(history: History, at: number, state: FoldState, window: number): UserMessage {
  let known = nudgeTexts.get(history[at]);
  // The position is compared too, because the refs in the text are wrong once the same message
  // stands elsewhere.
  if (known?.at !== at) {
    // Only the history up to this point is looked at, so messages that come later can't change
    // what an earlier reminder says.
    known = { at, text: nudgeText(compressibleRanges(history.slice(0, at + 1), state, window, LISTED_RANGES)) };
    nudgeTexts.set(history[at], known);
  }
  return nudgeMsg(known.text, history[at].timestamp);
}

export interface ViewOptions {
  /** Without it there are no reminders. */
  window?: number;
  /**
   * Replaces the step that `growthFor(window)` would give; left undefined, the default applies.
   */
  growth?: number;
}

/** The messages to send: summaries in place of folded ranges, and reminders to fold more. */
export function tieredView(history: History, { window, growth }: ViewOptions = {}) {
  // The loop below walks these once with a single index, so they must come in order of `from` and
  // not overlap.
  const blocks = activeBlocks(foldState(history));
  const nudges = new Map<number, UserMessage>();
  // A reminder inside a folded range, ends included, would have no message to stand behind, so it
  // is left out.
  for (const [at, state] of window ? nudgePoints(history, window, growth) : [])
    if (!blocks.some(({ from, to }) => from <= at && at <= to)) nudges.set(at, nudgeAfter(history, at, state, window!));

  const view: Message[] = [];
  for (let at = 0, next = 0; at < history.length; at++) {
    if (blocks[next]?.from === at) {
      const block = blocks[next++];
      const raw = messagesOf(history, block);
      // System messages in the range are kept as they are, ahead of the summary, since folding
      // them would turn instructions into a record of the past.
      view.push(...raw.filter(({ role }) => role === 'system'), summaryMsg(block, raw, raw[0].timestamp));
      // The loop's own `at++` then leads to the first message after the block: for a block 3–7,
      // `at` becomes 7 and goes on with 8.
      at = block.to;
    } else {
      view.push(history[at]);
      if (nudges.has(at)) view.push(nudges.get(at)!);
    }
  }
  return { view, size: sumTokens(view), folded: blocks.length, nudges: nudges.size };
}
