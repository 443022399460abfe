// What a conversation takes along to another shell, and what it leaves behind.
import { tx } from '@lumivane/core/i18n';
import type { ChatMessage } from '../chat/index.ts';

/** Stands in for a shell's own history where that can't be read. It holds no image data. */
export const transferRecord = (messages: readonly ChatMessage[]) =>
  messages.map(({ role, text = '', images = [], auto, tools, think, plans = [], transfer }) => {
    // Plans without text are dropped here, so a message with only such plans gets no `plans` key.
    const planTexts = plans.map((plan) => plan.text).filter(Boolean);
    // Filters by undefined and not by falsiness, so an exit code of 0 or an empty output stays in
    // the record.
    const calls = tools.map(({ id, name, status, detail, kvr: { out, exit, diff } = {} }) => ({
      ...{ id, name, status },
      ...Object.fromEntries(Object.entries({ detail, out, exit, diff }).filter(([, value]) => value !== undefined)),
    }));
    // Role and text are there for each message; the other keys appear only when they hold
    // something. Images shrink to their number.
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

interface HandoverContext {
  complete?: boolean;
  missing?: boolean;
  /** How many turns stand only in its table of contents. */
  listed?: number;
  clipped?: boolean;
  tokens: number;
}

/**
 * The first match wins: complete, then missing history, then a clipped last turn. Clipping is
 * named only when no turn is listed, so with 3 listed turns the label speaks of those 3 even if
 * something was clipped as well.
 */
export function handoverLabel({ complete, missing, listed: m = 0, clipped, tokens: n }: HandoverContext): string {
  if (complete) return tx('交接上下文：完整，约 {n} 个 token', { n });
  if (missing) return tx('交接上下文：部分（有的历史读不到），约 {n} 个 token', { n });
  if (!m && clipped) return tx('交接上下文：部分（最新一轮截断，可回翻），约 {n} 个 token', { n });
  return tx('交接上下文：部分（{m} 轮在目录里，可回翻），约 {n} 个 token', { m, n });
}

type Counted =
  | ('thinking' | 'truncatedOutputs' | 'imagesDropped' | 'imagesOverLimit')
  | ('encryptedSummaries' | 'missingResults' | 'redacted' | 'sidechain');

export function handoverLosses({
  lost,
}: {
  lost: Partial<Record<Counted, number>> & { degradedTools?: Record<string, number> };
}): string[] {
  // Counts by tool name: `{ a: 2, b: 1 }` becomes one line with the sum 3 and the names a and b.
  const tools = lost.degradedTools ?? {};
  const names = Object.keys(tools).join(tx('、'));
  // The order of these pairs is the order in which the losses are shown. Both image counts share
  // one line, since either way the image stayed behind.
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
  // A count of 0 or undefined gives an empty array, which `flatMap` removes, so no line speaks of
  // zero losses.
  return lines.flatMap(([n, line]) => (n ? line(n) : []));
}
