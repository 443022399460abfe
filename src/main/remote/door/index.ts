export { type BotDevice, type BotSocketHandler, type BotSockets, createBotSockets } from './bot-sockets.ts';
export { createLogin, type LoginDesk, type PageAbout } from './login.ts';
export { createPairing } from './pairing.ts';
export { readBody, sendJson, TooLarge } from './requests.ts';
export type { BytesApart } from './send-bytes.ts';
export { createRemoteServer } from './server.ts';
