export { buildMcpTools, mcpInlineTokens, mcpLazyUsed, shownCall } from './build.ts';
export { bounded, type McpContent, type McpPort, type McpResult, type McpTool } from './tool.ts';
