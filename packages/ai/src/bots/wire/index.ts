export { type BotClient, type BotClientOptions, createBotClient, type WsLike } from './client.ts';
export type { Base64, Credential } from './protocol.ts';
export {
  createWireServer,
  type DeviceLogin,
  type FrameFlow,
  type ServedHost,
  type WireServer,
  type WireSink,
} from './server.ts';
