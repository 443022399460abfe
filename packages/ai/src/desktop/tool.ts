// What the outside program `agent-desktop` answers. Every field may be missing: readers tolerate that.
import type { PermState, Rect } from '@lumivane/core/channels';

export const AD_PROTOCOL = '2.5';

export interface Disposition {
  /** `not_delivered`, `delivery_uncertain`, or one of its words for input that arrived. */
  delivery: string;
  retry: 'safe' | 'unsafe' | 'unknown';
}

export interface AdError {
  code: string;
  /** English, and different in each version: nothing may be decided by it. */
  message: string;
  details?: Record<string, unknown> & { kind?: string };
  disposition?: Disposition;
}

export interface AdEnvelope<Data = unknown> {
  ok: boolean;
  version?: string;
  command: string;
  data?: Data;
  error?: AdError;
}

export interface AdRunOpts {
  timeoutMs?: number;
  signal?: AbortSignal;
  session?: string;
  /** Acts with the real pointer and keyboard, on the window in front. */
  headed?: boolean;
}

/** Runs one command. It never throws: whatever happens becomes an envelope. */
export type AdRun<Options = AdRunOpts> = (args: string[], options?: Options) => Promise<AdEnvelope>;

export interface AdApp {
  name: string;
  pid?: number;
  bundle_id?: string;
  presentation?: string;
}

export interface AdWindow {
  /** `w-` and a number, used again after a restart. */
  id: string;
  app_name: string;
  title?: string;
  pid?: number;
  /** Tells apart windows of the same id from before and after a restart. */
  process_instance?: string;
  bounds?: Rect;
  is_focused?: boolean;
  visible?: boolean;
  /** Its interface can be read. */
  accessible?: boolean;
}

export interface AdDisplay {
  id: string;
  bounds: Rect;
  scale?: number;
  is_primary?: boolean;
}

export interface AdNode {
  role?: string;
  name?: string;
  description?: string;
  value?: string;
  /** On elements that can be acted on; bare, or with its snapshot. */
  ref_id?: string;
  bounds?: Rect;
  states?: string[];
  available_actions?: string[];
  children?: AdNode[];
}

export interface AdSnapshotData {
  snapshot_id?: string;
  app?: string;
  window?: { id?: string; title?: string };
  tree?: AdNode;
  /** False when it did not read the whole window. */
  complete?: boolean;
}

export interface AdBatchEntry {
  index: number;
  ok: boolean;
  command?: string;
  /** `not_started` for a step that never began. */
  execution?: string;
  not_started_reason?: string;
  error?: AdError;
  data?: { disposition?: Disposition; surfaces?: (string | { kind?: string; surface?: string; type?: string })[] };
}

export interface AdBatchData {
  results?: AdBatchEntry[];
  stopped?: { reason?: string };
}

export type AdPermissions = Partial<Record<'accessibility' | 'screen_recording', { state?: PermState }>>;
