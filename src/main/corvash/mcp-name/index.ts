import { randomBytes } from 'node:crypto';

/** New at every start, so that no server of a project can pass for ours. */
export const LUMIVANE_MCP_SERVER = `lumivane_kvr${randomBytes(4).toString('hex')}`;

const PREFIX = `mcp__${LUMIVANE_MCP_SERVER}__`;

export const qualifiedTool = (name: string): string => PREFIX + name;

/** The plain name of one of our own tools, as a shell calls it. */
export const unqualifiedTool = (name: string): string | undefined =>
  (name.startsWith(PREFIX) && name.slice(PREFIX.length)) || undefined;
