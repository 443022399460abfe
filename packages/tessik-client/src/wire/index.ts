export { type PortMessage, PROTOCOL_VERSION } from './messages.ts';
export { createPortPair } from './pair.ts';
export { type Port, wrapPort } from './port.ts';
