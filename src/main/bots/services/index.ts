export { createClock } from './clock.ts';
export { type HostIdentity, hostIdentity } from './identity.ts';
export { mcpPort } from './mcp.ts';
export { createModelPort } from './models.ts';
export { createPresence } from './presence.ts';
export { createSealKey } from './seal-key.ts';
