import type { EngineEvent, EngineInfo, ErrorRecord } from '@lumivane/core/music';

export const PROTOCOL_VERSION = 1;

/** What travels between a client and the engine's host. Bytes only lie in `bin`. */
export type PortMessage =
  | { t: 'hello'; protocol: number; role: 'renderer' | 'main'; clientId: string }
  | { t: 'req'; id: number; method: string; params: object }
  | { t: 'cancel'; id: number }
  | { t: 'welcome'; protocol: number; gen: number; engine: EngineInfo; clockMs: number }
  | { t: 'reject'; error: ErrorRecord }
  | { t: 'res'; id: number; ok: true; result: unknown; bin?: Uint8Array }
  | { t: 'res'; id: number; ok: false; error: ErrorRecord }
  | ({ t: 'ev'; bin?: Uint8Array } & EngineEvent);
