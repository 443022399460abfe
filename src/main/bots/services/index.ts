export { cipher } from './cipher.ts';
export { createClock } from './clock.ts';
export { hostIdentity } from './identity.ts';
export { knowledgeTools, skillText } from './knowledge.ts';
export { mcpPort } from './mcp.ts';
export { botCatalog, createModelPort } from './models.ts';
export { createPresence } from './presence.ts';
export { pushPort } from './push.ts';
export { type Cipher, createSealKey } from './seal-key.ts';
