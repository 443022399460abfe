// The MCP endpoint through which a shell uses the library's tools, with a token of its own for every turn.
export { acpAttachNegotiated, attachKey, claudeAttach, codexAttach } from './attach.ts';
export { asksItself, isReadTool, phoneClassOf, phoneLocalWhy } from './classes.ts';
export { createHubMcp, type HubMcp, type McpProvider, type ProjectTools } from './hub-endpoint.ts';
export type { McpGateCard, ProjectMcpTool } from './ports.ts';
