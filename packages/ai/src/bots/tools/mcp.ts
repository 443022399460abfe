import { bounded } from '../../mcp-tools/index.ts';
import { hashText } from '../../messages/index.ts';
import type { BotMcpTool, McpElicitation, McpElicitResult, McpPort } from '../ports/index.ts';
import { type BotTool, botTool } from './tool.ts';

/** Names that were cut, or lost their own letters, may read alike. No provider takes two tools of one name. */
function withOwnNames(tools: readonly BotMcpTool[]): BotMcpTool[] {
  const byName = Map.groupBy(tools, ({ name }) => name);
  return tools.map((one) => {
    const { name, server, tool } = one;
    if (byName.get(name)?.length === 1) return one;
    return { ...one, name: `${name.slice(0, 55)}_${hashText(`${server} · ${tool}`).slice(0, 8)}` };
  });
}

/** The tools of the servers that the bot may use. What a server asks meanwhile is declined: its card could wait for hours. */
export const mcpTools = (port: McpPort, tools: readonly BotMcpTool[], session: string): BotTool[] =>
  withOwnNames(tools).map(({ name, server, tool, description, inputSchema, readOnly }) =>
    botTool(
      { name, label: `${server} · ${tool}`, description, parameters: inputSchema },
      { family: 'mcp', server, tool, readOnly },
      async (args, { id, signal }) => {
        const elicit = async (_: McpElicitation): Promise<McpElicitResult> => ({ action: 'decline' });
        const result = await port.call(session, id, server, tool, args, { signal, elicit });
        const content = bounded(result.content);
        const text = content.flatMap((part) => (part.type === 'text' ? part.text : [])).join('\n');
        if (result.isError) throw new Error(text || `${server} · ${tool}`);
        const images = content.flatMap((part) => (part.type === 'image' ? part : []));
        return { text, images: images.map(({ data, mimeType }) => ({ data, mimeType })) };
      },
    ),
  );
