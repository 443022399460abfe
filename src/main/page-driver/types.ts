import type { Reason } from '@lumivane/ai/guard';
import type {
  BrowserToolName,
  ElementInfo,
  FocusInfo,
  InspectInfo,
  ScriptWorld,
  SecretRects,
  Snap,
} from '@lumivane/ai/page-scripts';
import type { KeyMod } from '@lumivane/core/channels';
import type { Guest, GuestDialog, GuestSession } from '@lumivane/runtime/guests';

export interface PageTab {
  /** As the model names it. */
  id: string;
  wc: Guest;
  /** The agent opened it. */
  mine: boolean;
}

export interface PageTabEntry {
  id: string;
  title: string;
  url: string;
  active: boolean;
  mine: boolean;
}

/** Points are the page's CSS pixels. */
export interface PageInput {
  click(wc: Guest, x: number, y: number): Promise<void>;
  key(wc: Guest, key: string, mods?: KeyMod[]): Promise<void>;
  /** Replaces the selection, as an input method would. */
  text(wc: Guest, text: string): Promise<void>;
}

export interface PageHooks {
  /** The empty text names the default tab. */
  resolve(tab: string, signal?: AbortSignal): Promise<PageTab>;
  list(signal?: AbortSignal): Promise<PageTabEntry[]>;
  open(url: string, newTab: boolean, signal?: AbortSignal): Promise<Omit<PageTab, 'mine'> & { mine?: boolean }>;
  /**
   * Asks a person, and rejects to refuse. `why`: nobody may allow such a step beforehand. `details`: all that it does
   * besides. False when nobody had to be asked.
   */
  permit?(
    wc: Guest,
    what: string,
    why: Reason | undefined,
    signal?: AbortSignal,
    details?: readonly string[],
  ): Promise<boolean>;
  /** The dialog that a page waits on, for a caller that does not answer dialogs by itself. */
  dialog?(wc: Guest): GuestDialog | undefined;
  /** Awaited before every run. */
  gate?(signal?: AbortSignal): Promise<void>;
  input?: PageInput;
  world?: ScriptWorld;
  exec?(wc: Guest, code: string): Promise<unknown>;
  /** Tabs of any other are refused. */
  session?: GuestSession;
  /** After an action; neither awaited nor can it fail a run. */
  acted?(tab: PageTab): unknown;
  /** A bot's own screen: texts do not speak of the user, and keys may be chords. */
  bot?: boolean;
  /** What the agent gets to see of a page's text. */
  veil?(text: string): string;
  capture?(tab: PageTab): Promise<Uint8Array>;
  /** The quality of screenshots; they are PNG without it. */
  jpeg?: number;
}

/** What was approved, at which address. Null: there was nothing. */
export interface PageExpect {
  element?: (ElementInfo & { url?: string }) | null;
  focus?: (FocusInfo & { url?: string }) | null;
}

export type PageOut = string | { text: string; image: string; mime: 'image/png' | 'image/jpeg' };

export type PageArgs = Record<string, unknown>;

export type PageRun = (args: PageArgs, signal?: AbortSignal, options?: { expect?: PageExpect }) => Promise<PageOut>;

export interface PageDriver {
  run: Record<BrowserToolName, PageRun>;
  describe(ref: number, tab?: string): Promise<InspectInfo | null>;
  snapshot(tab?: string, full?: boolean): Promise<Snap>;
  focused(tab?: string): Promise<FocusInfo>;
  page(tab?: string): Promise<{ tab: string; url: string; title: string }>;
  /** Drops the tab's element numbers. */
  clear(tab?: string): Promise<void>;
  /** Resolves when the page has come to rest, or its time is up. */
  settle(tab?: string, ms?: number): Promise<void>;
  /** Types a person's secret into a bot's page. Rejects only while nothing has been typed. */
  fillSecret(ref: number, value: string, options: SecretFill): Promise<{ entered?: boolean }>;
  /** Remembers which fields are secret, before a person does more with them, and gives what the masked ones hold. */
  noteSecrets(tab?: string): Promise<string[]>;
  /** What a picture of the page must not show. */
  secretRects(tab?: string): Promise<SecretRects>;
}

export interface SecretFill {
  tab?: string;
  /** The field that the person was shown. */
  expect: NonNullable<PageExpect['element']>;
  /** Press Enter afterwards. */
  submit?: boolean;
  signal?: AbortSignal;
}
