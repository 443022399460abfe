export { type BotSealing, botSealing, pushTopic } from './bots.ts';
export {
  type ClientPorts,
  createHostClient,
  type HostAddr,
  type HostClient,
  type HostRequest,
  type HostResponse,
  type RequestResult,
  type TicketResult,
} from './client.ts';
export {
  baseOf,
  createHostFinder,
  DEFAULT_PORT,
  distanceOf,
  type FinderResponse,
  type FoundHost,
  type HostFinder,
  type HostLink,
  type PairedHost,
} from './finding.ts';
export { type FramePiece, framePieces, openFrame, withBytes } from './frame-text.ts';
export type {
  CallFrame,
  DeviceRights,
  EventFrame,
  HeldFrame,
  HelloFrame,
  HostCapabilities,
  HostFrame,
  PageFrame,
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
export { answerSealer, type PairingKeys, pairingKeys, type SealedAnswer } from './pairing.ts';
export { type Announcement, openAnnouncement, rendezvousTopic, sealAnnouncement } from './rendezvous.ts';
