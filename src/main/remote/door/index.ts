export { type BotDevice, type BotSocketHandler, createBotSockets } from './bot-sockets.ts';
export { createLogin, type PageAbout } from './login.ts';
export { createPairing } from './pairing.ts';
export { readBody, sendJson, TooLarge } from './requests.ts';
export type { BytesApart } from './send-bytes.ts';
export { createRemoteServer } from './server.ts';
