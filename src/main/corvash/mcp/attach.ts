// The endpoint in the form that each family of shells understands. No form puts the token on a command line or into
// an environment.
import { createHash } from 'node:crypto';
import type { McpAttachment, McpServerSpec } from '../adapter/index.ts';
import { mcpSystemPrompt } from './instructions.ts';
import { CALL_TIMEOUT_MS } from './tool-calls.ts';

/** Left to itself a shell gives a call up, while the user may still be reading its card. */
const PATIENCE_MS = CALL_TIMEOUT_MS + 10_000;

const withUrl = (servers: McpServerSpec[]) => servers.filter(({ url }) => url);
const pairs = (map: Record<string, string> = {}) => Object.entries(map).map(([name, value]) => ({ name, value }));

export function claudeAttach(servers: McpServerSpec[]): McpAttachment {
  const kept = withUrl(servers);
  if (!kept[0]) return {};
  const entries = kept.map(({ name, url, headers = {} }) => [
    name,
    { type: 'http', url, headers, timeout: PATIENCE_MS },
  ]);
  return {
    config: { mcpServers: Object.fromEntries(entries) },
    args: ['--append-system-prompt', mcpSystemPrompt(kept[0].name)],
  };
}

export function codexAttach(servers: McpServerSpec[]): McpAttachment {
  const patience = { tool_timeout_sec: PATIENCE_MS / 1000 };
  const entries = withUrl(servers).map(({ name, url, headers = {} }) => [
    name,
    { url, http_headers: headers, ...patience },
  ]);
  return entries.length > 0 ? { config: { mcp_servers: Object.fromEntries(entries) } } : {};
}

function acpAttach(servers: McpServerSpec[], http = false): McpAttachment {
  const acp = servers.flatMap(({ name, url, headers, bridge }): object[] => {
    if (http && url) return [{ type: 'http', name, url, headers: pairs(headers) }];
    return bridge ? [{ name, command: bridge.command, args: bridge.args, env: pairs(bridge.env) }] : [];
  });
  return acp.length > 0 ? { acp } : {};
}

/** Both forms: only once it runs does an agent say whether it speaks MCP over HTTP. */
export function acpAttachNegotiated(servers: McpServerSpec[]): McpAttachment {
  const acpHttp = acpAttach(withUrl(servers), true).acp;
  return { ...acpAttach(servers), ...(acpHttp && { acpHttp }) };
}

/** Tells a resident shell process that what it was attached with is stale. */
export const attachKey = (attachment?: McpAttachment): string =>
  attachment ? createHash('sha256').update(JSON.stringify(attachment)).digest('hex').slice(0, 16) : '';
