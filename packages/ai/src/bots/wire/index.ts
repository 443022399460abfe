export { type BotClient, createBotClient, type WsLike } from './client.ts';
export type { Base64 } from './protocol.ts';
export { createWireServer, type ServedHost, type WireServer } from './server.ts';
