export { buildMcpTools, mcpInlineTokens, mcpLazyUsed, shownCall } from './build.ts';
export type { McpContent, McpPort, McpResult, McpTool } from './tool.ts';
