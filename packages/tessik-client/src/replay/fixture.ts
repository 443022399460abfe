import type { EngineEvent, EngineInfo, ErrorRecord, OpenProject, ProjectSnapshot } from '@lumivane/core/music';

export const FIXTURE_FORMAT = 1;

export interface Emitted {
  ev: EngineEvent;
  /** Base64. */
  bin?: string;
}

export interface RecordedReply {
  method: string;
  /** Without the project's handle. */
  params: Record<string, unknown>;
  result?: unknown;
  error?: ErrorRecord;
  /** Base64. */
  bin?: string;
  /** What the engine told everybody with its answer. */
  emits?: Emitted[];
}

/** What a real engine said in one session, about one song. Its handle is `replay`. */
export interface Fixture {
  format: typeof FIXTURE_FORMAT;
  name: string;
  description: string;
  engine: EngineInfo;
  project: OpenProject;
  /** Of the engine, when the recording began. */
  startClockMs: number;
  durationMs: number;
  snapshot: ProjectSnapshot;
  /** In order; `at` counts milliseconds from the start. */
  events: (Emitted & { at: number })[];
  replies: RecordedReply[];
}

export const HANDLE = 'replay';

/** The same text for equal parameters, whatever the order of their fields. */
export const signature = (value: unknown): string =>
  JSON.stringify(value, (_, part) =>
    part !== null && typeof part === 'object' && !Array.isArray(part)
      ? Object.fromEntries(Object.entries(part).sort(([one], [other]) => (one < other ? -1 : 1)))
      : part,
  );

const SLICE = 32_768;

export function toBase64(bytes: Uint8Array): string {
  let binary = '';
  for (let at = 0; at < bytes.length; at += SLICE) binary += String.fromCharCode(...bytes.subarray(at, at + SLICE));
  return btoa(binary);
}

export const fromBase64 = (text: string): Uint8Array => Uint8Array.from(atob(text), (char) => char.charCodeAt(0));
