import type { AdDisplay, AdRun, AdRunOpts, WindowHits } from '@lumivane/ai/desktop';
import type { DesktopSettings, ScreenDisplay, WorkScreenStatus } from '@lumivane/core/channels';
import type { LeasePorts } from './lease/index.ts';
import type { Point } from './rects.ts';

export interface DesktopPaths {
  /** `agent-desktop`. Like the others null where it isn't there. */
  bin: string | null;
  /** `lumivane-desktop`, on macOS only. */
  helper: string | null;
  /** `lumivane-screen`, on macOS only. */
  screen: string | null;
  pointer: string | null;
  dir: string;
  /** Where `agent-desktop` keeps its own files. */
  home: string;
  /** Ends with a slash; on macOS only. */
  tmp?: string;
}

export interface RunOpts extends AdRunOpts {
  /** A time after which the command must not start any more. */
  by?: number;
}

/** What `ScreenDriver.open` may throw. Its message is for the model, the reason becomes words for people. */
export interface ScreenOpenError extends Error {
  reason?: string;
  detail?: string;
}

/** A whole screen of its own for the agents, which each system makes in its way. */
export interface ScreenDriver {
  probe(): Promise<Pick<WorkScreenStatus, 'supported' | 'driver' | 'error'>>;
  open(settings: DesktopSettings['screen'], displays: () => Promise<AdDisplay[]>): Promise<ScreenDisplay>;
  close(display: string): Promise<void>;
  onGone?(gone: () => void): void;
  install?(): Promise<{ ok: boolean; error?: string }>;
  /** Windows of programs below `skip` are our own. */
  windowAt?(x: number, y: number, skip?: string): Promise<WindowHits>;
  /** Where the mouse stands; null when that is asked faster elsewhere. */
  cursor?(): Promise<Point | null>;
}

/** A window that was moved to the work screen, and where it stood. */
export interface Moved {
  key: string;
  id: string;
  app: string;
  title: string;
  pid?: number;
  instance?: string;
  from: { display: string; x: number; y: number; width: number; height: number };
  at: number;
}

/** `window_id` decides when both are given. */
export interface ScreenSel {
  window_id?: string;
  app?: string;
}

export interface WorkScreen {
  status(): Promise<WorkScreenStatus>;
  display(): ScreenDisplay | null;
  open(by?: 'agent' | 'user'): Promise<string>;
  close(): Promise<string>;
  moveIn(key: string, sel: ScreenSel, signal?: AbortSignal): Promise<string>;
  /** Every key's windows without one. */
  moveBack(key: string | null, sel: ScreenSel | 'all'): Promise<string>;
  restoreAll(before?: number): Promise<number>;
  windows(): Moved[];
  busy(): boolean;
  /** To be told once the outside tool knows the displays as they are now. */
  displaysChanged(): Promise<void>;
  reprobe(): void;
  install?(): Promise<{ ok: boolean; error?: string }>;
}

export interface WorkScreenOptions {
  run: AdRun;
  driver: ScreenDriver | null;
  /** Keeps the moved windows over a crash. */
  file: string;
  settings(): DesktopSettings['screen'];
  changed?(): void;
  log?(...values: unknown[]): void;
  idleMs?: number;
  pruneMs?: number;
  retryMs?: number;
  /** Told when displays have come or gone. */
  topology?(): void | Promise<void>;
  platform?: string;
  /** Processes whose windows are our own: they are never moved there. */
  ownProcesses?(): Promise<number[]>;
}

export interface ImageOps {
  size(image: Uint8Array): Promise<{ width: number; height: number }>;
  resize(image: Uint8Array, width: number, height: number): Promise<{ data: Uint8Array; mime: string }>;
}

export interface CoreDeps {
  paths(): DesktopPaths;
  settings(): DesktopSettings;
  saveSettings(settings: DesktopSettings): void;
  platform?: string;
  img?: ImageOps;
  driver?: ScreenDriver | null;
  staleApps?(): Promise<string[]>;
  /** Processes whose windows are our own, whatever the system calls their program. */
  ownProcesses?(): Promise<number[]>;
  cursor?: LeasePorts['cursor'];
  openBanner?: LeasePorts['openBanner'];
  liveJpeg?(png: string, output: string, width: number): Promise<{ jpeg: Uint8Array; w: number; h: number } | null>;
  log?(...values: unknown[]): void;
}
