import type {
  AdDisplay,
  AdRun,
  AdRunOpts,
  DesktopActOpts,
  DesktopElement,
  DesktopImage,
  DesktopObserveOpts,
  DesktopPointAt,
  DesktopPointerOpts,
  DesktopPreview,
  DesktopScreenOpts,
  DesktopShotOpts,
  DesktopStep,
  PointerTarget,
  RiskCtx,
  WindowHits,
} from '@lumivane/ai/desktop';
import type {
  DesktopActivity,
  DesktopPermission,
  DesktopRequests,
  DesktopSettings,
  DesktopStatus,
  ScreenDisplay,
  WorkScreenStatus,
} from '@lumivane/core/channels';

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

/** A whole screen of its own for the agents, which each system makes in its way. */
export interface ScreenDriver {
  probe(): Promise<Pick<WorkScreenStatus, 'supported' | 'driver' | 'error'>>;
  open(settings: DesktopSettings['screen'], displays: () => Promise<AdDisplay[]>): Promise<ScreenDisplay>;
  close(display: string): Promise<void>;
  onGone?(gone: () => void): void;
  install?(): Promise<{ ok: boolean; error?: string }>;
  /** Windows of programs below `skip` are our own. */
  windowAt?(x: number, y: number, skip?: string): Promise<WindowHits>;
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
  restoreAll(): Promise<number>;
  windows(): Moved[];
  busy(): boolean;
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
  topology?(): void | Promise<void>;
}

/** What agents and bots do with other programs. `key` names the conversation; errors carry texts for the model. */
export interface DesktopCore {
  status(): Promise<DesktopStatus>;
  apps(key: string): Promise<string>;
  launch(key: string, app: string, signal?: AbortSignal): Promise<string>;
  observe(
    key: string,
    options: DesktopObserveOpts,
    signal?: AbortSignal,
  ): Promise<{ text: string; snapshotId?: string; image?: DesktopImage }>;
  describe(key: string, snapshot: string, refs: string[]): DesktopElement[] | null;
  act(key: string, options: DesktopActOpts, signal?: AbortSignal): Promise<{ text: string; ok: boolean }>;
  /** Throws when the steps would no longer do what the user was asked about while a card waited. */
  sameStill(key: string, snapshot: string, steps: readonly DesktopStep[], signal?: AbortSignal): Promise<void>;
  screenshot(key: string, options: DesktopShotOpts, signal?: AbortSignal): Promise<{ text: string } & DesktopImage>;
  screen(key: string, options: DesktopScreenOpts, signal?: AbortSignal): Promise<string>;
  /** A press that would land on another program than `expect` names is refused. */
  pointer(key: string, options: DesktopPointerOpts, signal?: AbortSignal, expect?: string[]): Promise<string>;
  end(key: string): Promise<void>;
}

export interface DesktopCoreFull extends DesktopCore {
  /** Whether agents get the tools at all. Loads and runs nothing. */
  ready(): boolean;
  settings(): DesktopSettings;
  setSettings(change: NonNullable<Parameters<DesktopRequests['desktop:set']>[0]>): Promise<DesktopSettings>;
  quickStatus(): Promise<DesktopStatus>;
  health(): Promise<DesktopStatus>;
  permission(kind: DesktopPermission): Promise<DesktopStatus>;
  setScreenLive(state: 'granted' | 'denied' | 'unknown'): void;
  checkScreenLive(): Promise<'granted' | 'denied' | null>;
  setLiveWanted(wanted: () => boolean): void;
  screenUi(action: 'open' | 'close'): Promise<DesktopStatus>;
  installDriver(): Promise<{ ok: boolean; error?: string }>;
  appOfWindow(key: string, window: string): Promise<string | null>;
  snapshotApp(key: string, snapshot: string): string | null;
  riskCtx(key: string, app: string, snapshot?: string): RiskCtx;
  /** Throws the reason why a program may not be touched. */
  checkApp(app: string, pid?: number): Promise<void>;
  pointerTargets(key: string, options: DesktopPointerOpts, signal?: AbortSignal): Promise<PointerTarget[]>;
  pointerApp(key: string, at: DesktopPointAt): string | null;
  screenLikely(): boolean;
  quit(): Promise<void>;
  restartHost(since?: number): Promise<void>;
  busy(): boolean;
  preview(owner: string, maxWidth: number): Promise<DesktopPreview>;
  moveBackUi(window?: string | null): Promise<DesktopStatus>;
  onActivity(listener: (activity: DesktopActivity) => void): () => void;
  liveHold(): boolean;
  startup(): Promise<void>;
  onChanged(listener: () => void): () => void;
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
  liveJpeg?(png: string, output: string, width: number): Promise<{ jpeg: Uint8Array; w: number; h: number } | null>;
  log?(...values: unknown[]): void;
}
