export { failureIn, withFailure } from './answers.ts';
export { botSealing, pushTopic } from './bots.ts';
export { createHostClient, type HostAddr, type HostClient } from './client.ts';
export { type AgreedKey, exchangeByCode } from './code-exchange.ts';
export { deviceName } from './device-name.ts';
export { baseOf, createHostFinder, DEFAULT_PORT, distanceOf, type HostLink, type PairedHost } from './finding.ts';
export { type FramePiece, framePieces, openFrame, withBytes } from './frame-text.ts';
export type {
  CallFrame,
  DeviceRights,
  HeldFrame,
  HelloFrame,
  HostCapabilities,
  HostFrame,
  PartFrame,
  ReplyFrame,
} from './frames.ts';
export {
  BODY_SHA_HEADER,
  botMsg,
  ctEqual,
  EMPTY_SHA,
  isDeviceId,
  isPageNonce,
  type Jx2,
  jx2Header,
  kdOf,
  macOf,
  pageIdOf,
  parseJx2,
  pingMsg,
  reqMsg,
  sha256Hex,
  wsMsg,
} from './login.ts';
export { answerSealer, type PairReply, pairByCode } from './pairing.ts';
export { type Announcement, openAnnouncement, rendezvousTopic, sealAnnouncement } from './rendezvous.ts';
