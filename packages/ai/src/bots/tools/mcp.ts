import type { BotMcpTool, McpElicitation, McpElicitResult, McpPort } from '../ports/index.ts';
import { type BotTool, botTool } from './tool.ts';

/** The tools of the servers that the bot may use. What a server asks meanwhile is declined: its card could wait for hours. */
export const mcpTools = (port: McpPort, tools: readonly BotMcpTool[], session: string): BotTool[] =>
  tools.map(({ name, server, tool, description, inputSchema, readOnly }) =>
    botTool(
      { name, label: `${server} · ${tool}`, description, parameters: inputSchema },
      { family: 'mcp', server, tool, readOnly },
      async (args, { id, signal }) => {
        const elicit = async (_: McpElicitation): Promise<McpElicitResult> => ({ action: 'decline' });
        const { content, isError } = await port.call(session, id, server, tool, args, { signal, elicit });
        const text = content.flatMap((part) => (part.type === 'text' ? part.text : [])).join('\n');
        if (isError) throw new Error(text || `${server} · ${tool}`);
        const images = content.flatMap((part) => (part.type === 'image' ? part : []));
        return { text, images: images.map(({ data, mimeType }) => ({ data, mimeType })) };
      },
    ),
  );
