// What a conversation takes along to another shell, and what it leaves behind.
import type { HandoffInfo, Lost, TransferCard, TransferNote } from '@lumivane/core/channels';
import { langTag, tx } from '@lumivane/core/i18n';
import type { ChatMessage, ToolCall } from '../../chat/index.ts';
import { privacyKindLabel } from '../status.ts';

/**
 * Names the fields one by one, so whatever else a widget holds stays out of the record.
 */
const shownOf = ({ id, title, fallback, state, err }: NonNullable<ToolCall['widget']>) => ({
  id,
  title,
  fallback,
  state,
  err,
});

/** Stands in for a shell's own history where that can't be read. It holds no image data. */
export const transferRecord = (messages: readonly ChatMessage[]) =>
  messages.map(({ role, text = '', images = [], auto, tools, think, plans = [], transfer }) => {
    const planTexts = plans.map((plan) => plan.text).filter(Boolean);
    // Only undefined values are dropped: an exit code of 0 or an empty output says something and
    // stays. A call without `kvr` simply has none of the three.
    const calls = tools.map(({ id, name, status, detail, widget, kvr: { out, exit, diff } = {} }) => ({
      ...{ id, name, status },
      ...Object.fromEntries(Object.entries({ detail, out, exit, diff }).filter(([, value]) => value !== undefined)),
      ...(widget && { widget: shownOf(widget) }),
    }));
    // Optional fields appear only when they hold something. Three images become `images: 3`, and a
    // transfer is reduced to the mark `xfer`.
    return {
      role,
      text,
      ...(images.length > 0 && { images: images.length }),
      ...(auto && { auto: true }),
      ...(calls.length > 0 && { tools: calls }),
      ...(think && { think }),
      ...(planTexts.length > 0 && { plans: planTexts }),
      ...(transfer && { xfer: true }),
    };
  });

export function handoverLabel({
  complete,
  missing,
  listed: m = 0,
  clipped,
  tokens: n = 0,
}: Partial<HandoffInfo>): string {
  // The order decides: `complete` wins over `missing`, and both over the rest. Clipping is
  // mentioned only when no turn is listed, so `{ listed: 4, clipped: true }` gets the last
  // sentence, with 4 turns.
  if (complete) return tx('交接上下文：完整，约 {n} 个 token', { n });
  if (missing) return tx('交接上下文：部分（有的历史读不到），约 {n} 个 token', { n });
  if (!m && clipped) return tx('交接上下文：部分（最新一轮截断，可回翻），约 {n} 个 token', { n });
  return tx('交接上下文：部分（{m} 轮在目录里，可回翻），约 {n} 个 token', { m, n });
}

/** The turns of Revazez or Dudor that a hand-over had no room for. No tool can read those back. */
export const turnsLeftBehind = ({ from, handoff }: TransferCard): number =>
  from.kind === 'zazeduz' ? (handoff?.listed ?? 0) : 0;

/**
 * Pairs each count with its sentence; a count that is absent or zero yields no line, so a transfer
 * without losses gives an empty list.
 */
export function handoverLosses({ lost }: { lost: Partial<Lost> }): string[] {
  // Maps a tool's name to its number of calls. `{ a: 3, b: 2 }` becomes one line with 5 calls and
  // both names.
  const tools = lost.degradedTools ?? {};
  const names = Object.keys(tools).join(tx('、'));
  const lines: [number | undefined, (n: number) => string][] = [
    [lost.thinking, (n) => tx('思考过程没有带过去（{n} 段）', { n })],
    [Object.values(tools).reduce((sum, n) => sum + n, 0), (n) => tx('{n} 次工具调用改成了文字：{names}', { n, names })],
    [lost.truncatedOutputs, (n) => tx('{n} 段过长的输出被截断', { n })],
    [(lost.imagesDropped ?? 0) + (lost.imagesOverLimit ?? 0), (n) => tx('{n} 张图片没有带过去', { n })],
    [lost.encryptedSummaries, (n) => tx('{n} 条加密的压缩摘要没有带过去', { n })],
    [lost.missingResults, (n) => tx('{n} 次命令没有记录输出', { n })],
    [lost.redacted, (n) => tx('{n} 处含令牌或密码的内容已打码', { n })],
    [lost.sidechain, (n) => tx('{n} 条子 agent 的记录没有带过去', { n })],
  ];
  return lines.flatMap(([n, line]) => (n ? line(n) : []));
}

/**
 * Functions, so that each sentence is translated when it is shown and not when the module loads.
 * The type demands an entry for each `TransferNote`.
 */
const NOTES: Record<TransferNote, () => string> = {
  nonPublicFormat: () => tx('写进的是目标外壳的非公开会话格式，它升级后可能不认'),
  crossVendor: () => tx('这段对话的内容会被另一家的服务看到'),
  sourceRecent: () => tx('来源会话不久前还在被写入，转接的是此刻的快照'),
  sourceUntested: () => tx('来源外壳的版本没测过，读出的历史可能不完整'),
  toolsAsText: () => tx('文件读写等工具调用在目标里只是文字，没有结构化记录'),
  branched: () => tx('来源有分支，转接的是最后一条分支'),
  compacted: () => tx('来源压缩过上下文，更早的内容只剩摘要'),
  noCheckpoints: () => tx('转接前的轮次没有文件检查点'),
  fromRecord: () => tx('来源：Lumivane 记录（外壳内部的思考和没显示的工具细节不在其中）'),
  historyMissing: () => tx('这段对话用过的外壳会话有的已经读不到，那部分历史没有带过去'),
  'portableFallback:version': () => tx('目标外壳的版本没测过，改用便携上下文（摘要）'),
  'portableFallback:versionUnknown': () => tx('检测不到目标外壳的版本，改用便携上下文（摘要）'),
  'portableFallback:noWriter': () => tx('目标外壳不能写入会话，改用便携上下文（摘要）'),
  'portableFallback:provider': () => tx('目标外壳的模型提供方读不出来，改用便携上下文（摘要）'),
};

/** What the user should not overlook. */
export function cardWarnings(card: TransferCard): string[] {
  const { notes, privacy = [], from, handoff } = card;
  const [m, name] = [turnsLeftBehind(card), from.name ?? ''];
  // If 5 turns were left behind out of 5, not even the latest one fitted, and the sentence says
  // so. With 3 of 5 it speaks of the earliest 3. Used only when `m` is above 0.
  const left =
    m === handoff?.turns
      ? tx('最近一轮太长，放不下，所以一轮也没有带过去。它们都还在原来的 {name} 对话里', { name })
      : tx('最早的 {m} 轮放不下，没有带过去，也不能回翻。它们还在原来的 {name} 对话里', { m, name });
  // Duplicates are removed after labelling, not before, as different rules can share a label:
  // `wif` and `mnemonic` give one word.
  const kinds = [...new Set(privacy.map(({ rule }) => privacyKindLabel(rule)))].join(tx('、'));
  const missing = notes.includes('historyMissing') ? NOTES.historyMissing() : '';
  return [m > 0 ? left : '', missing, kinds && tx('转过去的内容里查到了：{kinds}', { kinds })].filter(Boolean);
}

/** A note of a newer version has no sentence here, and is left out. */
export function cardDetails({ notes, to, portable, snapshotAt }: TransferCard): string[] {
  const { name, version: v, versionTested, file } = to;
  const size = portable && { n: portable.tokens, m: portable.omitted };
  // `historyMissing` is skipped because `cardWarnings` already shows it. `Object.hasOwn` makes
  // sure that a note matches only an entry of the table, not something inherited. Parts that don't
  // apply come out false or undefined and are removed at the end.
  return [
    ...notes.map((note) => note !== 'historyMissing' && Object.hasOwn(NOTES, note) && NOTES[note]()),
    size && tx('作为新对话的首条上下文：约 {n} 个 token，省略了 {m} 条', size),
    v &&
      (versionTested
        ? tx('{name} {v}：转接测过这个版本', { name, v })
        : tx('{name} {v}：转接没测过这个版本', { name, v })),
    file && tx('写到：{file}', { file }),
    tx('来源快照时间：{t}', { t: new Date(snapshotAt).toLocaleString(langTag()) }),
  ].flatMap((line) => line || []);
}
