import type { AgentTool } from '@earendil-works/pi-agent-core';
import { blocksOf, hashText, type Message } from '../messages/index.ts';
import { declTokens } from '../plan/index.ts';
import { checkedSchema, declaredSchema } from '../tool-schema/index.ts';
import { mcpShownCall, onDemandTools } from './on-demand.ts';
import { type Args, fullName, type McpPort, type McpTool, runTool, titleOf } from './tool.ts';

const MAX_INLINE_TOKENS = 8000;
/** Providers refuse a request with more than 128, and some engines add a few of their own. */
const MAX_TOOLS = 116;
/** Providers refuse a request in which one tool has another name. */
const ACCEPTED_NAME = /^[\w-]{1,64}$/;

export interface McpToolSet {
  tools: AgentTool[];
  /** They are the pair that loads the others on demand. */
  lazy: boolean;
  tokens: number;
  /** What the tools would cost declared one by one. */
  inline: number;
}

const sum = (tools: Parameters<typeof declTokens>[0][]) => tools.reduce((total, tool) => total + declTokens(tool), 0);

/** The same from turn to turn, as the history has it. */
function declaredName(tool: McpTool, taken: Set<string>): string {
  const full = fullName(tool);
  if (ACCEPTED_NAME.test(full) && !taken.has(full)) return full;
  const clean = (name: string) => name.replace(/[^\w-]/g, '_');
  const readable = `mcp__${clean(tool.server).slice(0, 20)}__${clean(tool.name)}`.slice(0, 55);
  return `${readable}_${hashText(titleOf(tool)).slice(0, 8)}`;
}

function declarations(tools: readonly McpTool[]) {
  const taken = new Set<string>();
  return tools.map((tool) => {
    const name = declaredName(tool, taken);
    taken.add(name);
    return { name, description: tool.description, parameters: declaredSchema(tool.inputSchema), tool };
  });
}

export const mcpInlineTokens = (tools: readonly McpTool[]): number => sum(declarations(tools));

/** Whether a history has calls of the pair, which must then stay declared. */
export const mcpLazyUsed = (history: readonly Message[]): boolean =>
  history.some((message) =>
    blocksOf(message).some((block) => block.type === 'toolCall' && /^mcp_(call|describe)$/.test(block.name)),
  );

/** The servers' tools for the agent loop: one by one while that is cheap and `others` leave room for them, else on demand. */
export function buildMcpTools(
  list: McpTool[],
  port: McpPort,
  { lazy = false, max = MAX_INLINE_TOKENS, others = 0 } = {},
): McpToolSet {
  const inline = mcpInlineTokens(list);
  if (list.length > 0 && (lazy || list.length + others > MAX_TOOLS || inline > max)) {
    const tools = onDemandTools(list, port);
    return { tools, lazy: true, tokens: sum(tools), inline };
  }
  const tools = declarations(list).map(({ tool, ...declaration }): AgentTool & { fullName: string } => ({
    ...declaration,
    // The server itself holds each call against the schema.
    parameters: checkedSchema(tool.inputSchema),
    label: titleOf(tool),
    fullName: fullName(tool),
    executionMode: 'sequential',
    execute: (_id, args, signal) => runTool(tool, (args ?? {}) as Args, port, signal),
  }));
  return { tools, lazy: false, tokens: inline, inline };
}

/** A call as the chat shows it: that of a server's tool under its full name, however it was declared. */
export function shownCall(tools: readonly { name: string; fullName?: string }[], name: string, args: unknown) {
  return mcpShownCall(tools.find((tool) => tool.name === name)?.fullName ?? name, args);
}
