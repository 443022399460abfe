import { bounded, calledTool, fullName, type McpTool, onDemandTools } from '../../mcp-tools/index.ts';
import { hashText } from '../../messages/index.ts';
import { checkedSchema } from '../../tool-schema/index.ts';
import type { BotMcpTool, McpElicit, McpElicitation, McpElicitResult, McpPort, McpResult } from '../ports/index.ts';
import { type Args, type BotTool, botTool, type MeantCall } from './tool.ts';

/**
 * A name that was cut, or lost letters of its own, may read like another. It is marked also while the other isn't there:
 * a call that waits for its owner must never find a tool of another server under its name.
 */
function withOwnName(one: BotMcpTool): BotMcpTool {
  const { name, server, tool } = one;
  const start = `mcp__${server}`;
  if (name === `${start}__${tool}` && name.indexOf('__', 'mcp__'.length) === start.length) return one;
  return { ...one, name: `${name.slice(0, 55)}_${hashText(`${server} · ${tool}`).slice(0, 8)}` };
}

/** Passes a connector's question on to the owner. It is void once the signal is aborted. */
export type AskOwner = (request: McpElicitation, signal: AbortSignal, callId: string) => Promise<McpElicitResult>;

/** Calls tools. What their connectors ask meanwhile is void with the call. */
const callerOf =
  (port: McpPort, session: string, ask: AskOwner) =>
  async (id: string, server: string, tool: string, args: Args, signal?: AbortSignal): Promise<McpResult> => {
    const ended = new AbortController();
    const elicit: McpElicit = (request, withdrawn) =>
      ask(request, AbortSignal.any([ended.signal, signal, withdrawn].filter((one) => one !== undefined)), id);
    try {
      return await port.call(session, id, server, tool, args, { ...(signal && { signal }), elicit });
    } finally {
      ended.abort();
    }
  };

const declared = (call: ReturnType<typeof callerOf>, tools: readonly BotMcpTool[]): BotTool[] =>
  tools.map(withOwnName).map(({ name, server, tool, description, inputSchema, readOnly }) =>
    botTool(
      { name, label: `${server} · ${tool}`, description, parameters: checkedSchema(inputSchema) },
      { family: 'mcp', server, tool, readOnly },
      async (args, { id, signal }) => {
        const result = await call(id, server, tool, args, signal);
        const content = bounded(result.content);
        const text = content.flatMap((part) => (part.type === 'text' ? part.text : [])).join('\n');
        if (result.isError) throw new Error(text || `${server} · ${tool}`);
        const images = content.flatMap((part) => (part.type === 'image' ? part : []));
        return { text, images: images.map(({ data, mimeType }) => ({ data, mimeType })) };
      },
    ),
  );

/** The tools of the servers that the bot may use, and a pair that looks them up and calls them. */
export function mcpTools(
  port: McpPort,
  tools: readonly BotMcpTool[],
  session: string,
  ask: AskOwner = async () => ({ action: 'cancel' }),
): BotTool[] {
  const callTool = callerOf(port, session, ask);
  const all = tools.map(({ tool, server, ...rest }): McpTool => ({ ...rest, name: tool, server, key: server }));
  if (all.length === 0) return [];
  const pair = onDemandTools(all, {
    // Every call of a bot has been judged before.
    approve: async () => {},
    call: ({ key, name }, args, signal) => callTool('', key, name, args, signal),
  });

  function meant(args: Args): MeantCall | undefined {
    try {
      const { tool, input } = calledTool(all, args);
      const { server, name, readOnly } = tool;
      return { tool: fullName(tool), args: input, binding: { family: 'mcp', server, tool: name, readOnly } };
    } catch {
      // The call itself will say what is wrong.
      return undefined;
    }
  }
  return [
    ...declared(callTool, tools).map((one): BotTool => ({ ...one, form: 'each' })),
    ...pair.map(
      (tool): BotTool => ({
        tool,
        binding: { family: 'own', effect: 'internal' },
        ...(tool.name === 'mcp_call' && { meant }),
        form: 'pair',
      }),
    ),
  ];
}
