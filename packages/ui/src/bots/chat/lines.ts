import { isActiveRun } from '@lumivane/ai/bots/lines';
import type { WidgetRecord } from '@lumivane/ai/widgets';
import type { BotAnswer, BotMessage, BotPhrase, BotToolEntry } from '@lumivane/core/bots';
import { tx } from '@lumivane/core/i18n';
import type { ToolCall } from '../../agents/chat/index.ts';
import { toolLabel, toolRunningLabel } from '../../agents/thread/index.ts';

/** A call as the conversations of the agents show it. */
export const toolCall = ({ id, name, status, detail, draft, wait, sub, widget }: BotToolEntry): ToolCall => ({
  id,
  name,
  status: status === 'blocked' ? 'err' : status,
  ...(wait && { waits: wait }),
  ...(draft && { withheld: 'draft' }),
  ...(status === 'blocked' && { withheld: 'refused' }),
  // A connector's call without a target of its own is described by its name.
  ...(detail !== undefined && detail !== toolLabel(name) && { detail }),
  ...(widget && { widget: widget as unknown as WidgetRecord }),
  ...(sub && { sub: { ...sub, tools: sub.tools.map(toolCall) } }),
});

const HANDOFFS: [RegExp, (name: string, unfinished: boolean) => string][] = [
  [/^⟦(?:来自 Bot「(.*?)」|From Bot "(.*?)")/, (name) => tx('来自「{name}」', { name })],
  [
    /^⟦(?:「(.*?)」交回来的结果|Result handed back by "(.*?)")/,
    (name, unfinished) => (unfinished ? tx('「{name}」没做完', { name }) : tx('「{name}」交回来了', { name })),
  ],
  [/^⟦(?:「(.*?)」告诉你一声|"(.*?)" lets you know)/, (name) => tx('「{name}」告诉你一声', { name })],
];

/** Who handed over a block of a message, and what. */
export function handoffHeader(block: string, unfinished = false): { label: string; body: string } | null {
  const [header = '', ...rest] = block.split('\n');
  for (const [pattern, label] of HANDOFFS) {
    const found = pattern.exec(header);
    if (found)
      return {
        label: label(found[1] ?? found[2] ?? '', unfinished),
        body: rest.join('\n').replace(/\s*\n?⟦\/⟧\s*$/, ''),
      };
  }
  return null;
}

export const blocksOf = (text: string): string[] => text.split(/\n\s*\n(?=⟦)/);

const REPORT = /^⟦(?:外部内容·别的 Bot|External content·another bot) Zarize [^⟧\n]*⟧\n/;
/** Reports that a line of their own has told already. */
export const isOnlyReports = (text: string): boolean => blocksOf(text).every((block) => REPORT.test(block));

const isInProgress = ({ run }: BotAnswer): boolean => run !== undefined && isActiveRun(run.status);

/** Whether the chat's bot is at work just now. */
export const isRunning = (messages: readonly BotMessage[]): boolean =>
  messages.some((message) => message.role === 'assistant' && isInProgress(message));

/** What an answer in progress is doing; null while a card says so. */
export function botRunStatus(answer: BotAnswer, phrase?: BotPhrase): string | null {
  const { run, tools, live, todos } = answer;
  if (!isInProgress(answer)) return null;
  if (run?.status === 'queued') return tx('排队中');
  if (run?.status === 'waiting-computer') return tx('等电脑');
  if (tools.some(({ wait }) => wait)) return null;
  const tool = tools.findLast(({ status }) => status === 'run');
  if (tool?.name.startsWith('browser_') && phrase === 'on-screen') return tx('等屏幕交还…');
  if (tool?.name.startsWith('browser_') && phrase === 'screen-busy') return tx('等它的另一件事用完屏幕…');
  const inner = tool?.sub?.tools.findLast(({ status }) => status === 'run');
  if (tool) return toolRunningLabel(toolCall(inner ?? tool));
  if (live !== undefined) return tx('正在输入…');
  return todos?.find(({ status }) => status === 'in_progress')?.content ?? tx('思考中…');
}
