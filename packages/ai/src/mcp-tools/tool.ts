import type { AgentTool } from '@earendil-works/pi-agent-core';
import { mt } from '@lumivane/core/i18n';

export interface McpTool {
  /** The server's name as it is shown. */
  server: string;
  /** What the server is called by; for a project's server it holds the project's folder too. */
  key: string;
  name: string;
  description: string;
  inputSchema: Record<string, unknown>;
  readOnly: boolean;
}

export type McpContent = { type: 'text'; text: string } | { type: 'image'; data: string; mimeType: string };

export interface McpResult {
  content: McpContent[];
  isError: boolean;
  structured?: unknown;
}

export type Args = Record<string, unknown>;

export interface McpPort {
  /** Throws when the call is denied. */
  approve(
    call: { tool: string; input: Args },
    card: { tool: string; title: string; detail: string },
    signal?: AbortSignal,
  ): Promise<void>;
  call(tool: McpTool, args: Args, signal?: AbortSignal): Promise<McpResult>;
}

/** Characters of one result. More could fill the context, and every later request would fail with it. */
const MAX_TEXT = 100_000;

/** The name under which the guard, the rules and the chat know a tool. */
export const fullName = ({ server, name }: McpTool): string => `mcp__${server}__${name}`;

export const titleOf = ({ server, name }: McpTool): string => `${server} · ${name}`;

export function bounded(content: McpContent[]): McpContent[] {
  let room = MAX_TEXT;
  const kept = content.flatMap((block): McpContent[] => {
    if (block.type !== 'text') return [block];
    const text = block.text.slice(0, Math.max(0, room)).toWellFormed();
    room -= block.text.length;
    return text ? [{ type: 'text', text }] : [];
  });
  if (room >= 0) return kept;
  const text = mt(
    `（结果太长，后面的 ${-room} 字没有给出）`,
    `(The result is too long; ${-room} more characters are left out)`,
  );
  return [...kept, { type: 'text', text }];
}

/** Asks the guard, then the server. */
export async function runTool(
  tool: McpTool,
  input: Args,
  port: McpPort,
  signal?: AbortSignal,
): ReturnType<AgentTool['execute']> {
  const detail = JSON.stringify(input, null, 2);
  await port.approve({ tool: fullName(tool), input }, { tool: fullName(tool), title: titleOf(tool), detail }, signal);
  const result = await port.call(tool, input, signal);
  const content = bounded(result.content);
  if (!result.isError) return { content, details: undefined };
  const text = content.flatMap((block) => (block.type === 'text' ? block.text : [])).join('\n');
  throw new Error(text || mt('工具执行失败', 'Tool execution failed'));
}
