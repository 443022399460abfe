export { type BotClient, createBotClient } from './client.ts';
export type { WsLike } from './line.ts';
export type { Base64 } from './protocol.ts';
export { createWireServer, type ServedHost, type WireServer } from './server.ts';
