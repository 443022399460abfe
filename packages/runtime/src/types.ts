import type { Readable } from 'node:stream';

export interface Bounds {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface Point {
  x: number;
  y: number;
}

export interface Display {
  readonly id: string;
  readonly isPrimary: boolean;
  /** Pixels for each of the points in which windows are measured. */
  readonly scale: number;
  readonly bounds: Bounds;
  /** What windows may cover. */
  readonly workArea: Bounds;
}

export interface BannerOptions {
  /** Its page, of this size; the browser adds a thin frame. The page's scripts may call `tell` with a text. */
  html: string;
  width: number;
  height: number;
  /** Chooses the corner from the size that the window has got. */
  place(bounds: Bounds): Promise<Point>;
  tell(text: string): void;
  /** The user has closed it. */
  closed(): void;
}

/** A small window above all others, also those of other programs. It is none of the application's `allWindows`. */
export interface Banner {
  bounds(): Promise<Bounds>;
  move(to: Point): Promise<void>;
  close(): Promise<void>;
}

export interface WindowOptions {
  /** Path, query and hash below the application's own origin, such as `/index.html?role=uihost`. */
  address: string;
  /** Free text by which the application tells its windows apart. */
  role?: string;
  title?: string;
  bounds?: Partial<Bounds>;
  /** The least size that the user can give it. */
  minimum?: Pick<Bounds, 'width' | 'height'>;
  /** Created without being shown; `show` brings it up with the same page. */
  hidden?: boolean;
  /** Never shown at all: runs, stores and talks like a window, but never paints. */
  background?: boolean;
}

export interface WindowEvents {
  /** The page has loaded, again after each reload. */
  loaded: [];
  /** The user or the application asks the window to close; `hold` keeps it. */
  close: [request: { hold(): void; readonly held: boolean }];
  closed: [];
  focus: [];
  blur: [];
  show: [];
  hide: [];
  minimised: [];
  restored: [];
  maximised: [on: boolean];
  fullScreen: [on: boolean];
  /** The page process has died; `reload` revives it. */
  crashed: [];
}

/** The main process's end of a message port whose other end a page holds. */
export interface Port {
  /** Does nothing once the port is closed. */
  postMessage(message: unknown): void;
  close(): void;
  /** Resolves when either end has closed it, nobody in the page took it, or the page was reloaded or lost. */
  readonly closed: Promise<void>;
}

/** `closed`: by the page. `gone`: the page itself is, or it has loaded anew. `lost`: it may want another one. */
export type PortEnding = 'closed' | 'gone' | 'lost';

/** An end of a message port between a utility process and whoever speaks with it. */
export interface UtilityPort {
  /** Does nothing once the port is closed. */
  postMessage(message: unknown): void;
  /** What came before the first listener reaches it as soon as it is there. */
  on(event: 'message', listener: (message: unknown) => void): void;
  /** Called once, whichever end has closed the port or was lost. */
  on(event: 'close', listener: () => void): void;
  close(): void;
}

/** A program of ours in a process of its own. */
export interface Utility {
  readonly pid: number | undefined;
  readonly ended: Promise<{ code: number | null; signal: NodeJS.Signals | null }>;
  postMessage(message: unknown): void;
  /** A port between both processes, whose other end arrives there together with `message`. */
  openPort(message: unknown): UtilityPort;
  kill(signal?: NodeJS.Signals): void;
}

export interface UtilityOptions {
  /** By which the system lists the process. */
  name: string;
  env?: NodeJS.ProcessEnv;
  hear(message: unknown): void;
  /** Gets each line of its error output, which otherwise joins that of this process. */
  print?(line: string): void;
}

export type EditCommand = 'undo' | 'redo' | 'cut' | 'copy' | 'paste' | 'pasteAndMatchStyle' | 'delete' | 'selectAll';

/** One window of the application with the page it shows. */
export interface AppWindow {
  /** Number of the page: stable over reloads, never used again. */
  readonly id: number;
  readonly role: string;
  isDestroyed(): boolean;
  isVisible(): boolean;
  isFocused(): boolean;
  isMinimised(): boolean;
  isMaximised(): boolean;
  isFullScreen(): boolean;
  bounds(): Bounds;
  setBounds(bounds: Partial<Bounds>): Promise<void>;
  setTitle(title: string): void;
  show(options?: { focus?: boolean }): Promise<void>;
  hide(): Promise<void>;
  focus(): Promise<void>;
  minimise(): Promise<void>;
  restore(): Promise<void>;
  setMaximised(on: boolean): Promise<void>;
  setFullScreen(on: boolean): Promise<void>;
  /** Shows the page one step larger or smaller, or with 0 in its actual size. */
  zoom(step: -1 | 0 | 1): Promise<void>;
  /** Does to what has the focus in the page what the command's key would do. */
  edit(command: EditCommand): Promise<void>;
  reload(): Promise<void>;
  /** Asks first: raises `close`, which a listener may hold. */
  close(): void;
  /** Closes without asking. */
  destroy(): void;
  /** One message to the page; does nothing once the page is gone. */
  send(channel: string, ...args: unknown[]): void;
  /** The same with one end of a new message port, which listeners find in their event's `ports`. */
  sendWithPort(channel: string, args: unknown[], onMessage: (message: unknown) => void): Port;
  /**
   * The same with a port to a utility process, which gets its end together with `message`. What travels there never
   * passes through the main process. Resolves once the port has come to its end.
   */
  sendPortTo(utility: Utility, channel: string, args: unknown[], message: unknown): Promise<PortEnding>;
  /** A picture of the page or a part of it (CSS pixels), as PNG or JPEG. */
  capture(part?: Bounds, format?: 'png' | 'jpeg'): Promise<Uint8Array>;
  /** Returns the function that removes the listener. */
  on<K extends keyof WindowEvents>(event: K, listener: (...args: WindowEvents[K]) => void): () => void;
}

/** Who sent a request. */
export interface Sender {
  /** Number of the sending page, the `id` of its window. */
  readonly page: number;
  /** Which load of the page it was, from 1: what a page says while it reloads still carries the old number. */
  readonly load: number;
  readonly window: AppWindow | null;
}

// biome-ignore lint/suspicious/noExplicitAny: each channel has arguments of its own, typed by its callers.
export type RequestHandler = (sender: Sender, ...args: any[]) => unknown;

export interface SchemeRequest {
  method: string;
  /** The address as the application writes it, such as `kq-media://vault/set/assets/a%20b.png`, still encoded. */
  url: string;
  headers: Record<string, string | undefined>;
  /** Aborted when the page no longer wants the answer. */
  signal: AbortSignal;
}

export interface SchemeResponse {
  status: number;
  headers?: Record<string, string>;
  body?: Readable | Uint8Array | string;
}

export type SchemeHandler = (request: SchemeRequest) => SchemeResponse | Promise<SchemeResponse>;

export interface NotificationOptions {
  title: string;
  body: string;
  silent?: boolean;
  onClick?(): void;
  /** Takes the notification away once it no longer holds. */
  signal?: AbortSignal;
}

export interface FileFilter {
  name: string;
  extensions: string[];
}

export interface OpenDialog {
  title?: string;
  button?: string;
  defaultPath?: string;
  filters?: FileFilter[];
  multiple?: boolean;
  folders?: boolean;
  /** With `folders`: the dialog may create folders. */
  create?: boolean;
}

export interface SaveDialog {
  title?: string;
  button?: string;
  defaultPath?: string;
  filters?: FileFilter[];
}

export interface MessageDialog {
  message: string;
  detail?: string;
  buttons: string[];
  /** Index of the button that Enter presses. */
  preferred?: number;
  /** Index answered when the dialog is dismissed. */
  cancel?: number;
}

export interface MenuItem {
  label?: string;
  kind?: 'normal' | 'separator' | 'check';
  checked?: boolean;
  disabled?: boolean;
  click?: () => void;
  items?: MenuItem[];
}

export interface Tray {
  setTooltip(text: string): void;
  setMenu(items: MenuItem[]): void;
  destroy(): void;
}

export interface QuitEvent {
  /** Keeps the application running; the holder calls `quit` again on a later turn. */
  hold(): void;
  readonly held: boolean;
}

export interface SecondLaunch {
  /** The program first, then what it was given. */
  args: string[];
  folder: string;
  data: unknown;
}

export interface AppEvents {
  /** Someone asked the application to quit, and it can still be held. */
  beforeQuit: [event: QuitEvent];
  /** Nothing held the quit and every window has said its last words; the process goes on until `job` has settled. */
  willQuit: [waitFor: (job: Promise<unknown>) => void];
  /** A window has opened, or come back. */
  windowShown: [];
  windowsGone: [];
  /**
   * On macOS the user has told the system to quit the application, or perhaps only to close this window. Who listens may ask
   * which, and about open work.
   */
  quitAsked: [window?: AppWindow];
  /** The user has dropped or picked these files in a window. */
  filesGiven: [paths: string[]];
  /** On macOS: a click in the Dock while no window is open. */
  activate: [];
  secondLaunch: [launch: SecondLaunch];
  /**
   * Comes before `secondLaunch`. The launch waits as long as `isEnding` says so, and becomes the application if this process
   * ends meanwhile.
   */
  launchWaits: [launch: SecondLaunch, during: (isEnding: () => boolean) => void];
}

export type FolderName =
  'appData' | 'userData' | 'temp' | 'desktop' | 'downloads' | 'documents' | 'home' | 'executable';

/** Where the pages come from: a built folder, or a development server that serves the same paths. */
export type PageSource = { folder: string } | { server: string };

export interface StartOptions {
  pages: PageSource;
  /** Script file that runs in every application page before the page's own scripts. */
  bridge: string;
  /** Work to be done while the browser starts; the application is ready when both are. */
  meanwhile?: () => Promise<void>;
  /** Says why the application can't start, and resolves when the user has read it. */
  tellFault?: (fault: Error) => Promise<unknown>;
}
