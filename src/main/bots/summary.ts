import type { BotHost } from '@lumivane/ai/bots/host';
import type { HostSummary } from '@lumivane/core/bots';

/** What the rest of the application knows of the bots without loading them. */
export interface Running {
  summary: HostSummary;
  /** Background commands at work. */
  jobs(): number;
  host?: BotHost;
  /** Closes the hidden window in which bots use the library. */
  closeLibrary?(): void;
  /** Ends the work that bots have handed to Zarize, before the application quits. */
  endDelegations?(): void;
  /** Moves the bots' host to the library that is open now. */
  openLibrary?(): Promise<void>;
}

export const quietSummary: HostSummary = {
  running: 0,
  pending: 0,
  status: 'ok',
  open: 0,
  routines: 0,
  dueSoon: false,
  dedicated: false,
  expiring: 0,
};
