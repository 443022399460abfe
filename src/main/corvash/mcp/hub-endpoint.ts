// The endpoint as the hub runs it: its tools, the privacy check of their results, and each turn's token.
import { mkdirSync } from 'node:fs';
import type { McpContent } from '@lumivane/ai/mcp-tools';
import type { KvEvent } from '@lumivane/core/channels';
import { THREAD_TOOL, type ThreadQuery } from '../history/index.ts';
import { egressOrWithhold } from '../privacy/index.ts';
import type { McpIssuer } from '../turns/index.ts';
import type { McpCallCtx, McpDeps, McpGateAnswer, McpToolDef, ProjectMcpTool } from './ports.ts';
import { ensureBridge, removeRunFile, writeTokenFile } from './run-folder.ts';
import { createMcpServer } from './server.ts';
import { threadQuery, threadToolDef } from './thread-tool.ts';
import { isWidgetMcpTool, runWidgetMcp, widgetToolDefs } from './widgets.ts';

/** The library's tools. */
export interface McpProvider {
  tools(): McpToolDef[];
  run(call: Omit<McpCallCtx, 'cwd'> & { root: string }): Promise<McpContent[]>;
}

/** The tools of what a chat is about, such as a song. */
export type ProjectTools = (sid: string) => Promise<ProjectMcpTool[]>;

export interface HubMcpPorts extends Pick<McpDeps, 'log' | 'version'> {
  /** Until there is one, turns run without the endpoint. */
  provider(): McpProvider | undefined;
  runFolder: string;
  /** Null when the chat has no owner. */
  gate(...card: Parameters<McpDeps['gate']>): Promise<McpGateAnswer | null>;
  /** Sends an event through the chat's running turn. */
  note(sid: string, event: KvEvent): void;
  privacyBlock(): boolean;
  /** One page of the chat's history. Without it the history tool is not offered. */
  threadRead(sid: string, query: ThreadQuery, root: string): Promise<string>;
  /** For a chat that runs on a bot's behalf: the only tools that it may use. */
  delegatedTools?(sid: string): string[] | undefined;
  projectTools?: ProjectTools;
}

export type HubMcp = ReturnType<typeof createHubMcp>;

export function createHubMcp(ports: HubMcpPorts) {
  const { provider, runFolder, threadRead, log, version } = ports;
  /** By token. */
  const tokenFiles = new Map<string, string>();

  const mcpOutbound = (sid: string, text: string[]) =>
    egressOrWithhold({ source: 'mcp_result', text, send: (event) => ports.note(sid, event) }, ports.privacyBlock);

  const server = createMcpServer({
    tools: () => [...(provider()?.tools() ?? []), threadToolDef(), ...widgetToolDefs()],
    async call({ cwd, ...call }) {
      if (isWidgetMcpTool(call.name)) return [{ type: 'text', text: runWidgetMcp(call.sid, call.name, call.args) }];
      if (call.name === THREAD_TOOL)
        return [{ type: 'text', text: await threadRead(call.sid, threadQuery(call.args), cwd) }];
      const library = provider();
      if (!library) throw new Error('Lumivane tools are not ready');
      return library.run({ ...call, root: cwd });
    },
    gate: async (...card) => (await ports.gate(...card)) ?? 'deny',
    outbound: mcpOutbound,
    log,
    version,
  });

  function removeTokenFile(token: string): void {
    const file = tokenFiles.get(token);
    if (file) removeRunFile(file);
    tokenFiles.delete(token);
  }

  const issuer: McpIssuer = {
    async issue(grant) {
      const delegated = ports.delegatedTools?.(grant.sid);
      if (!provider() || delegated?.length === 0) return null;
      const issued = await server.issue({
        ...grant,
        tools: delegated?.filter((name) => grant.tools?.includes(name) ?? true) ?? grant.tools,
        projectTools: delegated ? undefined : await ports.projectTools?.(grant.sid),
      });
      return {
        ...issued,
        revoke() {
          issued.revoke();
          removeTokenFile(issued.token);
        },
      };
    },

    bridge({ url, token }) {
      mkdirSync(runFolder, { recursive: true, mode: 0o700 });
      const file = writeTokenFile(runFolder, token);
      tokenFiles.set(token, file);
      const env = { LUMIVANE_MCP_URL: url, LUMIVANE_MCP_TOKEN_FILE: file };
      return { command: process.execPath, args: [ensureBridge(runFolder)], env };
    },
  };

  return {
    issuer,
    recent: server.calls.recent,
    /** Also withdraws the cards that wait. */
    revokeChat: server.revokeSid,
    stop(): void {
      server.stop();
      for (const token of tokenFiles.keys()) removeTokenFile(token);
    },
  };
}
