/*
 * Ties the hub's MCP server to the permission cards, core, transfers, privacy setting and log
 * through functions that look each one up when called, so the wiring itself builds no core.
 */
import { version } from '../../release/index.ts';
import { hubPath } from '../folder/index.ts';
import { createHubMcp, type McpProvider, type ProjectTools } from '../mcp/index.ts';
import { privacyStore } from '../privacy/index.ts';
import { coreIfBuilt, ensure } from './core.ts';
import { corvashGate } from './delivery.ts';
import { delegatedAppTools, log } from './guard.ts';

export const createEndpoint = (provider: () => McpProvider | undefined, projectTools: ProjectTools) =>
  createHubMcp({
    provider,
    runFolder: hubPath('run'),
    gate: async (...card) => corvashGate(...card),
    // A note is dropped while no core exists; a thread read, by contrast, builds the core on
    // demand.
    note: (sid, event) => coreIfBuilt()?.note(sid, event),
    threadRead: (...asked) => ensure().transfer.threadRead(...asked),
    privacyBlock: () => privacyStore().get().block,
    delegatedTools: delegatedAppTools,
    projectTools,
    log: (...parts) => log('-', 'corvash-mcp', ...parts),
    version,
  });
