export { buildMcpTools, mcpInlineTokens, mcpLazyUsed, shownCall } from './build.ts';
export { calledTool, onDemandTools } from './on-demand.ts';
export {
  bounded,
  fullName,
  type McpContent,
  type McpPort,
  type McpResult,
  type McpTool,
} from './tool.ts';
