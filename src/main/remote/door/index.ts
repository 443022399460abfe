export { type BotDevice, type BotSocketHandler, type BotSocketPorts, createBotSockets } from './bot-sockets.ts';
export { createLogin, type LoginDesk, type LoginPorts, type PageAbout } from './login.ts';
export { createPairing, type PairingPorts } from './pairing.ts';
export type { QueryVectors } from './query-vector.ts';
export { readBody, sendJson, TooLarge } from './requests.ts';
export type { BytesApart } from './send-bytes.ts';
export { createRemoteServer, type RemoteServer, type ServerPorts } from './server.ts';
