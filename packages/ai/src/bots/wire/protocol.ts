import {
  type BotId,
  type BotMethod,
  botMethodRights,
  type HostEvent,
  type InputEvent,
  type RpcResponse,
} from '@lumivane/core/bots';
import { framePieces, openFrame } from '@lumivane/core/remote';
import { bytesToHex, randomBytes } from '@noble/hashes/utils.js';
import type { DeviceCommand } from '../devices/index.ts';

// What a bot host and its clients on other devices say to each other. Screens travel apart, as binary messages.

/** Who a device is. It says so in its first message, since an address is written down in too many places. */
export type Credential = { auth: string } | { auth2: { d: string; t: number; n: string; s: string } };

export interface DeviceOffer {
  name: string;
  kind: string;
}

export type DeviceAnswer = { id: string; ok: true; r?: unknown } | { id: string; ok: false; e: string };

export interface WireRequest {
  /** The same whenever the request is sent again. */
  id: string;
  m: string;
  p?: unknown;
}

export type ClientFrame =
  | WireRequest
  /** The frame of a screen has been shown. */
  | { fa: { b: BotId; n: number } }
  | { in: { b: BotId; e: readonly InputEvent[] } }
  /** The same, sealed with the device's key. */
  | { in: { b: BotId; x: string } }
  | { dv: DeviceOffer }
  | { dr: DeviceAnswer };

export interface Session {
  /** Changes when the host has forgotten which requests it has answered. */
  boot: string;
  /** Of this connection alone. */
  session: string;
}

export type HostFrame =
  | { authed: Session }
  | { id: string; r: RpcResponse }
  | { ev: HostEvent }
  | { dq: DeviceCommand }
  /** The host is still there. */
  | { beat: true };

/** How long the host keeps an answer for a client that may have missed it. */
export const ANSWERS_LAST_MS = 15 * 60_000;

/** Whether a request may run twice, since it only reads, or sets what it sets again. */
export const isRepeatable = (method: string): boolean =>
  !Object.hasOwn(botMethodRights, method) || botMethodRights[method as BotMethod] === 'view';

/** How this place turns bytes into text and back. */
export interface Base64 {
  encode(bytes: Uint8Array): string;
  decode(text: string): Uint8Array;
}

export const randomId = (): string => bytesToHex(randomBytes(12));
const mark = `bytes ${randomId()}`;

export const writeFrame = <Frame extends ClientFrame | HostFrame>(frame: Frame, { encode }: Base64): string =>
  framePieces(frame, mark, undefined)
    .map((piece) => (typeof piece === 'string' ? piece : encode(piece)))
    .join('');

/** What a frame says, checked by nobody yet. */
export const readFrame = (text: string, { decode }: Base64): unknown => openFrame(text, decode);
