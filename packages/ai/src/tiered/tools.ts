// The four tools with which the model manages its own context.
import { mt, tx } from '@lumivane/core/i18n';
import { flag, number, parameters, text } from '../tool-schema/index.ts';
import {
  type Args,
  requestedBlock,
  requestedRanges,
  runCompress,
  runDecompress,
  type TieredResult,
} from './compress.ts';
import { topicPart } from './excerpts.ts';
import { activeBlocks, foldState, type History, historyBeforeCall, refs, summaryTokens, TIERED_TOOL } from './folds.ts';
import { compressibleRanges } from './ranges.ts';
import { runSearch } from './search.ts';
import { shortCount, sumTokens } from './sizes.ts';
import { PHILOSOPHY, rangesSection, tieredView } from './view.ts';

/** `prepareArguments` runs before the arguments are checked against the schema. */
const tieredToolDecls = () => [
  {
    name: TIERED_TOOL.compress,
    label: tx('压缩上下文'),
    description: `${mt(
      '把对话里已经用完的一段或几段折成你写的摘要，用消息编号 #from–#to 指定（编号见 context_status 或提醒里的列表）。内容不会丢：之后可以用 context_decompress 查看或恢复原文，context_search 也仍能搜到。区间可以包含已经折叠的块，把它们提炼成更高的一层。区间会对齐到完整的步骤（工具调用和它的结果不分开）；最近的内容和最后一条用户消息不能压。下一步起生效。',
      'Fold one or more consumed parts of the conversation, given by message refs #from–#to (from context_status or the list in a reminder), into summaries that you write. Nothing is lost: context_decompress can show or restore the original messages later, and context_search still finds them. A range may cover blocks that are already folded, to distil them into a higher tier. Ranges are aligned to whole steps (a tool call and its result stay together); the most recent content and the latest user message cannot be compressed. Takes effect from the next step.',
    )}\n${PHILOSOPHY()}`,
    parameters: parameters({
      ranges: {
        type: 'array',
        items: parameters(
          {
            from: number(mt('起始消息编号', 'First message ref')),
            to: number(mt('结束消息编号（含）', 'Last message ref (inclusive)')),
            summary: text(
              mt('自成一体的摘要（这一段唯一的记录）', 'A self-contained summary (the only record of this range)'),
            ),
          },
          { topic: text(mt('几个字的主题', 'A short topic')) },
        ),
      },
    }),
    // `Object(args)` turns null or undefined into an empty object, so the lookup gets something to
    // read from even when the model sends no arguments. The result is built anew with `ranges`
    // alone, so whatever else the model sent is dropped before the schema check.
    prepareArguments: (args: unknown) => ({ ranges: requestedRanges(Object(args)) }),
  },
  {
    name: TIERED_TOOL.decompress,
    label: tx('展开压缩内容'),
    description: mt(
      '查看或恢复一个压缩过的块。默认 peek：把内容作为这次的结果返回（退一层：下层块的摘要 + 没被盖住的原文；full 为 true 时是全部原文），不改上下文、不影响缓存。mode 为 restore 时在上下文里恢复（退一层，full 时恢复成原文），从那里起的缓存会失效一次，只在之后要反复用到原文时才这样做。',
      "Look at or restore a compressed block. Default peek: returns the content as this result (one tier down: lower blocks' summaries + uncovered original messages; with full true, all original messages) without changing the context or the cache. mode restore unfolds it in the context (one tier down, or to the originals with full); the prompt cache from there is invalidated once, so only do this when you will need the original repeatedly.",
    ),
    parameters: parameters(
      { block: text(mt('块编号，如 b3', 'Block id, e.g. b3')) },
      {
        mode: { type: 'string', enum: ['peek', 'restore'] },
        full: flag(mt('一直退到原文', 'Go all the way to the original messages')),
      },
    ),
    // The spread comes first and `block` last, so the value found by `requestedBlock` replaces a
    // raw `block`, while `mode` and `full` pass through as the model wrote them.
    prepareArguments: (args: unknown) => ({ ...Object(args), block: requestedBlock(Object(args)) }),
  },
  {
    name: TIERED_TOOL.search,
    label: tx('检索上下文'),
    description: mt(
      '在这段对话里按关键词找：所有块的摘要和全部原始消息（包括已折叠的）。结果给出消息编号和所在的块，解压前先用它找到对的块。',
      'Keyword search over this conversation: every block summary and all original messages (folded ones included). Results give message refs and the block they are in; use it before decompressing to find the right block.',
    ),
    parameters: parameters(
      { query: { type: 'string' } },
      { limit: number(mt('最多几条（默认 5）', 'Max results (default 5)')) },
    ),
  },
  {
    name: TIERED_TOOL.status,
    label: tx('上下文概况'),
    description: mt(
      '看上下文用量、折叠中的块和可压缩的区间（带编号和大小）。',
      'Show context usage, folded blocks and compressible ranges (with refs and sizes).',
    ),
    parameters: parameters({}),
  },
];

/**
 * Builds its report from one fold state and the history it is handed, and changes neither the
 * messages nor the folds. `runTieredTool` passes a history cut before the status call, so the
 * figures describe the conversation as it stood when the model asked.
 */
function runStatus(history: History, window?: number): TieredResult {
  const state = foldState(history);
  const active = activeBlocks(state);
  // The 20 goes where `nudgeAfter` passes `LISTED_RANGES`, so a status report and a reminder may
  // list different numbers of ranges.
  const ranges = compressibleRanges(history, state, window, 20);
  // The order of this array must match the names on the left, since `shortCount` turns all three
  // sums into display text in one go. The first is measured on the assembled view, with its
  // summaries and reminders, so it can lie far from the raw sum. The third starts one past
  // `lastFoldAt`, which leaves the message of the last fold itself out of the growth.
  const [size, raw, growth] = [
    tieredView(history, { window }).size,
    sumTokens(history),
    sumTokens(history.slice(state.lastFoldAt + 1)),
  ].map(shortCount);
  // `to` is inclusive, hence the minus one: 12 messages give the range 0 to 11.
  const [count, all] = [history.length, refs({ from: 0, to: history.length - 1 })];
  // Blocks that the state knows but that don't stand in the view now. With 5 known and 2 active
  // the report speaks of 3 more.
  const hidden = state.all.size - active.length;
  const lines = [
    mt(
      `发给模型的上下文约 ${size} token（原始对话约 ${raw}，共 ${count} 条，编号 ${all}）；上次压缩以来新增约 ${growth}。`,
      `Context sent to the model: ~${size} tokens (raw conversation ~${raw}, ${count} messages, refs ${all}); ~${growth} added since the last compression.`,
    ),
    active.length > 0
      ? mt(`折叠中的块（${active.length}）：`, `Folded blocks (${active.length}):`)
      : mt('还没有折叠的块。', 'No folded blocks yet.'),
    ...active.map((block) => {
      // The left figure is the size of what the block covers, the right one what its summary costs
      // instead, so the model can see what each fold saves.
      const change = `~${shortCount(block.tokens)} → ${shortCount(summaryTokens(block))}`;
      return `- ${block.id} ${refs(block)} · tier ${block.tier} · ${change}${topicPart(block)}`;
    }),
    hidden > 0 &&
      mt(
        `另有 ${hidden} 个块被上一层盖住或已恢复（context_search 仍能搜到）。`,
        `${hidden} more blocks are covered by a higher tier or restored (context_search still finds them).`,
      ),
    ranges.length > 0 ? rangesSection(ranges) : mt('暂时没有可压缩的区间。', 'No compressible ranges right now.'),
  ];
  // When nothing is hidden, the `hidden > 0 &&` entry is `false`; the filter takes it out so that
  // the word doesn't land in the text.
  return { text: lines.filter(Boolean).join('\n') };
}

/** The history includes the reply that makes the call. A refusal is thrown, in words for the model. */
export function runTieredTool(name: string, args: Args, history: History, window?: number): TieredResult {
  // Compressing and decompressing get the history whole, with the reply that makes the call still
  // at its end; the cut is made for the status alone.
  if (name === TIERED_TOOL.compress) return runCompress(history, args, window);
  if (name === TIERED_TOOL.decompress) return runDecompress(history, args, window);
  if (name === TIERED_TOOL.search) return runSearch(history, args);
  // Without the cut, the reply holding this very call would count towards the sizes, the message
  // count and the last ref.
  if (name === TIERED_TOOL.status) return runStatus(history.slice(0, historyBeforeCall(history)), window);
  // Reached only when a name matches none of the entries in `TIERED_TOOL` tested above, so a tool
  // added to the declarations needs its own branch here too.
  throw new Error(`unknown tool ${name}`);
}

/** The tools as both agent loops take them. `now` is asked at every call, with the further arguments of that call. */
export const tieredAgentTools = <Rest extends unknown[]>(
  now: (...rest: Rest) => { history: History; window?: number },
) =>
  tieredToolDecls().map((declaration) => ({
    ...declaration,
    executionMode: 'sequential' as const,
    // `now` is called inside, not when the tools are built, so a second call in the same run sees
    // the messages that the first one added. Errors from `runTieredTool` are not caught: they
    // reject the promise, and it is up to the loop to hand their words to the model. `details` is
    // undefined for a status report, which returns text only.
    async execute(_id: string, args: unknown, ...rest: Rest) {
      const { history, window } = now(...rest);
      const result = runTieredTool(declaration.name, Object(args), history, window);
      return { content: [{ type: 'text' as const, text: result.text }], details: result.details };
    },
  }));
