import type { BotId, BotUsage, RunId, ScreenHolder, ScreenState } from '@lumivane/core/bots';
import type { ModelRef } from '@lumivane/core/channels';
import type {
  DesktopActOpts,
  DesktopImage,
  DesktopObserveOpts,
  DesktopPointerOpts,
  DesktopPreview,
  DesktopScreenOpts,
  DesktopShotOpts,
} from '../../desktop/index.ts';
import type { BotRoots, DesktopPort } from '../../guard/index.ts';
import type { ElementInfo, FocusInfo } from '../../page-scripts/index.ts';
import type { PhoneNative } from '../../phone/index.ts';

export interface ComputerInfo {
  name: string;
  os: string;
  arch: string;
  caps: {
    /** Commands can be kept to the bot's folders; without it every command counts as outside the sandbox. */
    confineWrites: boolean;
    blockNetwork: boolean;
    screens: number;
    desktopControl: boolean;
    /** Runs that nobody watches take their windows there. */
    workScreen: boolean;
  };
}

export interface FsEntry {
  name: string;
  dir: boolean;
  size?: number;
  mtime?: number;
}

export interface ExecRequest {
  botId: BotId;
  confine: 'workspace' | 'none';
  network: boolean;
  env?: Record<string, string>;
  cwd?: string;
  command: string;
  timeoutMs?: number;
}

export interface ExecResult {
  code: number | null;
  out: string;
  killed?: true;
}

export interface FileText {
  text: string;
  image?: { data: string; mimeType: string };
}

export interface ComputerFs {
  /** The bot's own work folder and the one that all bots share, as real paths. */
  roots(bot: BotId): Promise<Required<BotRoots>>;
  list(path: string, bot: BotId): Promise<FsEntry[]>;
  /** Numbered lines of a text, or a picture. */
  read(path: string, range: { offset?: number; limit?: number }, bot: BotId): Promise<FileText>;
  bytes(
    path: string,
    range: { offset: number; length: number },
    bot: BotId,
  ): Promise<{ bytes: Uint8Array; mime: string; size: number }>;
  write(path: string, content: Uint8Array | string, bot: BotId): Promise<void>;
  edit(path: string, change: { before: string; after: string; all?: boolean }, bot: BotId): Promise<string>;
  glob(pattern: string, folder: string | undefined, bot: BotId): Promise<string>;
  grep(
    query: { pattern: string; path?: string; glob?: string; ignoreCase?: boolean },
    bot: BotId,
    signal?: AbortSignal,
  ): Promise<string>;
  trash(path: string, bot: BotId): Promise<void>;
}

export interface PageText {
  tab: string;
  url: string;
  title: string;
  text: string;
}

export interface ScreenShot {
  jpeg: Uint8Array;
  w: number;
  h: number;
  at?: number;
}

/** The browser on a bot's screen. What acts gets the facts that the action was judged by, and refuses when they changed. */
export interface BrowserDriver {
  tabs(): Promise<ScreenState['tabs']>;
  open(url: string, newTab?: boolean): Promise<PageText>;
  read(tab?: string, full?: boolean): Promise<PageText>;
  screenshot(tab?: string): Promise<ScreenShot>;
  describe(ref: number, tab?: string): Promise<ElementInfo | null>;
  /** Null when the tab shows none. */
  page(tab?: string): Promise<{ url: string; title: string } | null>;
  focused(tab?: string): Promise<FocusInfo | null>;
  click(ref: number, tab?: string, expect?: unknown): Promise<PageText>;
  type(
    ref: number,
    text: string,
    options: { submit?: boolean; append?: boolean },
    tab?: string,
    expect?: unknown,
  ): Promise<PageText>;
  press(key: string, tab?: string, expect?: unknown): Promise<PageText>;
  scroll(direction: string, amount?: number, tab?: string): Promise<PageText>;
  back(tab?: string): Promise<PageText>;
  fillSecret?(
    ref: number,
    value: string,
    options: { submit?: boolean; tab?: string; expect: unknown; signal: AbortSignal },
  ): Promise<{ entered?: boolean }>;
}

export interface FrameWish {
  fps: number;
  maxWidth: number;
  quality: number;
}

export interface BotScreen {
  id: string;
  botId: BotId;
  state(): ScreenState;
  /** Waits for its turn on the screen; resolves with what ends it. */
  lease(run: RunId, waitMs: number): Promise<() => void>;
  /** Rises whenever a person has used the screen. */
  gen(): number;
  browser: BrowserDriver;
  frames(wish: FrameWish): AsyncIterable<Required<ScreenShot>>;
  last(): Required<ScreenShot> | null;
  control: {
    holder(): ScreenHolder;
    take(by: { device: string; client: string; name?: string }): Promise<void>;
    input(client: string, event: unknown): void;
    release(): Promise<void>;
  };
}

export interface ScreenProvider {
  open(bot: BotId): Promise<BotScreen>;
  /** Doesn't wake it. */
  get(bot: BotId): BotScreen | null;
  states(): ScreenState[];
  onState(changed: (state: ScreenState) => void): () => void;
  close(bot: BotId): Promise<void>;
  /** Resolves when the owner closes the window. */
  openWindow?(bot: BotId, url?: string): Promise<void>;
}

export interface StormRequest {
  botId: BotId;
  cwd?: string;
  env?: Record<string, string>;
  model: ModelRef;
  task: string;
  timeoutMs: number;
}

/** Other programs on the computer. The key names the conversation; errors carry texts for the model. */
export interface DesktopProvider extends DesktopPort {
  apps(signal?: AbortSignal): Promise<string>;
  launch(app: string, signal?: AbortSignal): Promise<string>;
  observe(options: DesktopObserveOpts, signal?: AbortSignal): Promise<{ text: string; image?: DesktopImage }>;
  act(options: DesktopActOpts, signal?: AbortSignal): Promise<string>;
  screenshot(options: DesktopShotOpts, signal?: AbortSignal): Promise<{ text: string } & DesktopImage>;
  /** The display to which windows go while the bot works in them. */
  screen(options: DesktopScreenOpts, signal?: AbortSignal): Promise<string>;
  /** With the real mouse, in the programs that the owner has been asked about. */
  pointer(options: DesktopPointerOpts, apps: readonly string[], signal?: AbortSignal): Promise<string>;
}

export interface ConnectedPhone {
  name: string;
  /** The paired device, also after it has connected anew. */
  device?: string;
  /** The same object for as long as the phone stays connected. */
  native: PhoneNative;
}

/** The computer that a bot works on. */
export interface Computer {
  info(): Promise<ComputerInfo>;
  fs: ComputerFs;
  exec(request: ExecRequest, signal?: AbortSignal, output?: (text: string) => void): Promise<ExecResult>;
  /** The key carries the run that started the job; answers are for the model. */
  jobs: {
    start(key: string, request: ExecRequest): Promise<string>;
    output(key: string, id: string, filter?: string): Promise<string>;
    kill(key: string, id: string): Promise<string>;
    /** Its outcome comes like the end of a job. */
    watch(key: string, id: string, pattern: string, seconds?: number): Promise<string>;
  };
  download(
    bot: BotId,
    request: { url: string; path: string },
    signal?: AbortSignal,
  ): Promise<{ path: string; size: number; mime: string; finalUrl: string }>;
  /** Dudor as a worker, where there is a sandbox for it. */
  storm?: {
    available(): boolean;
    run(
      request: StormRequest,
      charge: (usage: BotUsage) => void,
      signal?: AbortSignal,
    ): Promise<{ report: string; error?: string }>;
  };
  screens?: ScreenProvider;
  /** The connected phone that this computer's bots may operate. */
  phone?(): ConnectedPhone | null;
  /** Other programs, for the conversation of this key. Absent where agents can't operate them. */
  desktop?(key: string): Promise<DesktopProvider>;
  /** Brings home the windows that a run has left on the work screen, once it is over. */
  tidyDesktop?(key: string): Promise<void>;
  /** Takes the real mouse back from a run that waits or is over. */
  returnMouse?(key: string): void;
  /** What the work screen shows, if it was used last by a conversation whose key begins so. */
  previewDesktop?(keyStart: string, maxWidth: number): Promise<DesktopPreview>;
}
