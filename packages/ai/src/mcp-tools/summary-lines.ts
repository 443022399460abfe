import { mt } from '@lumivane/core/i18n';

interface ServerTool {
  server: string;
  /** The full name, `mcp__<server>__<tool>`. */
  name: string;
}

function serverLine(server: string, tools: ServerTool[], budget: number): string {
  const names: string[] = [];
  let length = 0;
  for (const tool of tools) {
    const name = tool.name.replace(/^mcp__.+?__/, '');
    length += name.length + 2;
    if (length > budget && names.length > 0) break;
    names.push(name);
  }
  const omitted = tools.length - names.length;
  const more = mt(
    ` …另有 ${omitted} 个，用 mcp_describe 列出全部`,
    ` … ${omitted} more; list them all with mcp_describe`,
  );
  return `- ${server} (${tools.length}): ${names.join(', ')}${omitted > 0 ? more : ''}`;
}

/** One line for each server, with as many of its tools' names as fit into `budget` characters. */
export const mcpSummaryLines = (tools: readonly ServerTool[], budget = 600): string =>
  [...Map.groupBy(tools, (tool) => tool.server)].map(([server, own]) => serverLine(server, own, budget)).join('\n');
