import type { DevicePerm } from '../device-rights/index.ts';

// What a phone's page and the computer say to each other on their socket.

/** Calls a request's handler. Sent again after a break until its answer came; the computer handles each `id` once. */
export interface CallFrame {
  id: number;
  ch: string;
  a: unknown[];
}

/** A piece of a long call's text, `of` characters in all. The computer answers with a `HeldFrame`. */
export interface PartFrame {
  part: number;
  at: number;
  of: number;
  text: string;
}

/** How many characters of a call's text the computer has. */
export interface HeldFrame {
  part: number;
  held: number;
}

/** What this computer offers beyond the ordinary calls. */
export interface HostCapabilities {
  remoteKvrReply: boolean;
  remoteKvrStart: boolean;
  remoteKvrSteer: boolean;
  remoteKvrQueue: boolean;
  remoteKvrSettings: boolean;
  remoteKvrTransfer: boolean;
}

export type DeviceRights = Pick<HelloFrame['hello'], 'perm' | 'kvrApprove'>;

/** Always the first frame, and never numbered. */
export interface HelloFrame {
  hello: {
    os: string;
    host: string;
    device: string;
    /** Whether the computer still knew this page: if not, calls without an answer will never get one. */
    resumed: boolean;
    /** The folder of the open library. */
    library: string;
    perm: DevicePerm;
    /** Whether the device may allow what outside shells ask for. */
    kvrApprove: boolean;
    capabilities: HostCapabilities;
  };
}

/** `source` is the failure's text in Chinese, where the computer speaks another language: the phone may have its own. */
export type ReplyFrame = ({ id: number; v: unknown } | { id: number; e: string; code?: string }) & { source?: string };

export interface EventFrame {
  ev: string;
  a: unknown[];
}

/** The Chinese of what the computer says itself in a frame, by its words there, for a page in another language. */
export interface Said {
  said?: Record<string, string>;
}

/** All but the hello carry their number as `n`, unless they may be lost. */
export type HostFrame = (ReplyFrame | EventFrame | DeviceRights | { reload: true }) & Said & { n?: number };
