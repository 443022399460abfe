import { setTimeout as sleep } from 'node:timers/promises';
import type { BotMcpTool, McpElicit, McpElicitation, McpElicitResult, McpPort } from '@lumivane/ai/bots/ports';
import { mt } from '@lumivane/core/i18n';
import { askElicitFirst, connectors } from '../../connectors/index.ts';

const LISTING_MS = 20_000;
/** In one call: a connector must not fill a chat. */
const MOST_QUESTIONS = 10;

/** By caller, what answers the questions of its calls under way. */
const calls = new Map<string, { server: string; answer: McpElicit; asked: number }[]>();
/** Only servers that were listed for a bot; another name could start a project's own. */
const known = new Set<string>();

const nameOf = (server: string, tool: string) => `mcp__${server}__${tool}`.replace(/[^\w-]/g, '_').slice(0, 64);

async function tools(servers?: string[]): Promise<BotMcpTool[]> {
  if (servers?.length === 0) return [];
  const service = await connectors();
  const found = await Promise.race([
    service.mcpTools({ ...(servers && { only: servers }), patience: LISTING_MS }).catch(() => []),
    sleep(LISTING_MS + 1000, [], { ref: false }),
  ]);
  return found
    .filter(({ key }) => servers?.includes(key) ?? true)
    .map(({ key, name, description, inputSchema, readOnly }) => {
      known.add(key);
      return { name: nameOf(key, name), server: key, tool: name, description, inputSchema, readOnly };
    });
}

const unreached = async (servers?: string[]): Promise<string[]> =>
  servers?.length === 0 ? [] : (await connectors()).unreached(servers);

const call: McpPort['call'] = async (session, _callId, server, tool, args, { signal, elicit }) => {
  if (!known.has(server))
    throw new Error(
      mt(`Bot 用不了这个 MCP 工具：${server} · ${tool}`, `This Bot cannot use this MCP tool: ${server} · ${tool}`),
    );
  const entry = { server, answer: elicit, asked: 0 };
  calls.set(session, [...(calls.get(session) ?? []), entry]);
  try {
    const { callMcp } = await connectors();
    return await callMcp(session, server, tool, args, signal);
  } finally {
    const left = (calls.get(session) ?? []).filter((one) => one !== entry);
    if (left.length > 0) calls.set(session, left);
    else calls.delete(session);
  }
};

/** Answers a question that a server asks during a bot's call. With several calls nobody can tell whose it is. */
async function answer(session: string, request: McpElicitation, withdrawn: AbortSignal): Promise<McpElicitResult> {
  const [only, ...others] = (calls.get(session) ?? []).filter(({ server }) => server === request.server);
  if (!only || others.length > 0) return { action: 'decline' };
  only.asked++;
  if (only.asked > MOST_QUESTIONS) return { action: 'cancel' };
  return only.answer(request, withdrawn).catch(() => ({ action: 'decline' }));
}

askElicitFirst((session, ...question) => (calls.has(session) ? answer(session, ...question) : null));

/** The user's own MCP servers, as far as a bot's settings name them. */
export const mcpPort: McpPort = { tools, unreached, call, endTurn: async () => {} };
