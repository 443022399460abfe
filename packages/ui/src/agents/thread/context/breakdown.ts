/*
 * Prepares a context breakdown for display: it fits estimated token counts to a real total, sorts
 * tools into named groups and lists what the user attached by turn. The functions work
 * independently and return new data. Where one sets a field afterwards, it does so on records it
 * has just built, so the breakdown, tools and messages passed in stay unchanged.
 */
import type { ContextBreakdown, ContextItem } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import type { ChatMessage } from '../../chat/index.ts';

export type ContextTool = ContextBreakdown['tools'][number];

/** Scales the estimated counts so that they add up to what the provider really counted. */
export function scaleContextTokens(breakdown: ContextBreakdown, real?: number): ContextBreakdown {
  const { estimate } = breakdown;
  if (!real || estimate.total <= 0) return breakdown;
  // With an estimated total of 200 and a real count of 300, 50 tokens become 75. Entries are
  // rounded one by one, so a list may add up to slightly more or less than its scaled sum.
  const scale = (tokens: number) => Math.round((tokens * real) / estimate.total);
  const scaled = <T extends { tokens: number }>(entry: T): T => ({ ...entry, tokens: scale(entry.tokens) });
  // Only these two are rounded for the summary. Messages take whatever is left of the real count,
  // so the three parts always add up to it exactly.
  const [system, tools] = [scale(estimate.system), scale(estimate.tools)];
  return {
    ...breakdown,
    system: { ...breakdown.system, tokens: system },
    tools: breakdown.tools.map(scaled),
    items: breakdown.items.map(scaled),
    estimate: { system, tools, messages: real - system - tools, total: real },
  };
}

/** The last one takes every tool. */
const GROUPS: [id: string, tools: RegExp, name: () => string][] = [
  ['plan', /^exit_plan_mode$/, () => tx('方案')],
  ['skill', /^skill$/, () => tx('技能')],
  ['task', /^task(?:_|$)/, () => tx('子 agent')],
  ['workflow', /^workflow/, () => 'Ruzov Azir'],
  ['mcp', /^mcp_/, () => 'MCP'],
  ['app', /^app_|_(?:cards?|node|page)$/, () => tx('书库')],
  ['widget', /widget/, () => tx('组件')],
  ['browser', /^browser_/, () => tx('浏览器')],
  ['desktop', /^desktop_/, () => tx('电脑操作')],
  ['phone', /^phone_/, () => tx('手机操作')],
  ['main', /^/, () => tx('文件、命令与网页')],
];

export interface ToolGroup {
  id: string;
  name: string;
  tools: ContextTool[];
  tokens: number;
}

/**
 * A tool joins the first group whose pattern fits, so the order of GROUPS decides: workflow_page
 * goes to workflow although the app pattern fits as well. The last pattern matches any name, which
 * is why find cannot come back empty. Groups come out in the order of their first tool, and those
 * without tools are absent.
 */
export const toolGroupsOf = (tools: ContextTool[]): ToolGroup[] =>
  [...Map.groupBy(tools, ({ name }) => GROUPS.find(([, pattern]) => pattern.test(name))!)].map(
    ([[id, , name], own]) => ({
      id,
      name: name(),
      tools: own,
      tokens: own.reduce((sum, { tokens }) => sum + tokens, 0),
    }),
  );

export interface ContextFile {
  kind: 'image' | 'file';
  path: string;
  /** Number of the turn that brought it. */
  turn: number;
  /**
   * Set for pictures only; other files leave it undefined.
   */
  inCtx?: boolean;
}

/** What the user attached. A context loses its oldest pictures first, so those it still holds are the latest. */
export function contextFiles(messages: ChatMessage[], items: ContextItem[]): ContextFile[] {
  // The filter runs before the index is taken, so turns count user messages alone, starting at 1.
  const files = messages
    .filter(({ role }) => role === 'user')
    .flatMap(({ images = [], files = [] }, at): ContextFile[] => [
      ...images.map((path) => ({ kind: 'image' as const, path, turn: at + 1, inCtx: false })),
      ...files.map((path) => ({ kind: 'file' as const, path, turn: at + 1 })),
    ]);
  const held = items
    .flatMap(({ role, parts }) => (role === 'user' ? parts : []))
    .filter(({ kind }) => kind === 'image');
  const pictures = files.filter(({ kind }) => kind === 'image');
  // The reversal touches only the filtered list, but its records are the ones in files, so the
  // marks reach the result without changing its order. With five pictures and two still held, the
  // fourth and fifth are marked.
  for (const picture of pictures.reverse().slice(0, held.length)) picture.inCtx = true;
  return files;
}
