// The hub's core: runs a chat's requests over any shell. Windows, files and the permission engine come in as ports.
export { type Corvash, createCorvash } from './orchestrator.ts';
export { createOps, cutOf, harnessOf, type OpsReq, placeOf } from './page-requests.ts';
export type { CoreDeps, Handoff, McpGrant, McpIssued, McpIssuer, PromptOpts } from './ports.ts';
export { isUsable, notFoundText } from './preparation.ts';
