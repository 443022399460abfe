import type { Fields } from '../browser/index.ts';
import type { AppWindow, Bounds } from '../types.ts';

export interface GuestState {
  /** Empty before the first load. */
  url: string;
  title: string;
  /** The site's icon as a small picture in a `data:` address, or empty. */
  icon: string;
  loading: boolean;
  canBack: boolean;
  canForward: boolean;
  zoom: number;
  /** Why the address could not be loaded, such as `ERR_NAME_NOT_RESOLVED`; else empty. */
  error: string;
  /** The page's process has died; `reload` revives it. */
  crashed: boolean;
}

/** The page stands still until it has its answer. */
export interface GuestDialog {
  kind: 'alert' | 'confirm' | 'prompt' | 'beforeunload' | 'login';
  /** Of the frame or server that asks. */
  url: string;
  message: string;
  preset: string;
  /** `text` is what was typed, or for a login the user's name. */
  answer(accepted: boolean, text?: string, password?: string): void;
}

export interface GuestResponse {
  url: string;
  method: string;
  status: number;
  /** It brings the guest's next document, or a download. */
  isMainFrame: boolean;
  /** Names are in lower case; of several headers with one name, the first. */
  headers: Record<string, string>;
}

export interface GuestEvents {
  state: [];
  /** The main frame shows a new document. */
  navigated: [];
  dialog: [dialog: GuestDialog];
  /** It was answered, or the page has gone on by itself. */
  dialogClosed: [dialog: GuestDialog];
  fileChooser: [chooser: { multiple: boolean; choose(paths: string[]): Promise<void> }];
  /** Of documents, media and scripts' own requests. */
  response: [response: GuestResponse];
  /** `lost` when its browser has ended under it. */
  closed: [lost: boolean];
}

/** Where a window's page has room for a guest, in that page's CSS pixels. */
export interface GuestPlace extends Bounds {
  /** The page's device pixel ratio, and the size of its viewport. */
  scale: number;
  viewport: { width: number; height: number };
  /** The guest fills its screen, and so draws no frame of its own. */
  fullScreen?: boolean;
}

/** A web page in a browser of its own, which shares nothing with the application's pages. */
export interface Guest {
  /** Never used again, in any session. */
  readonly id: number;
  readonly session: GuestSession;
  readonly state: Readonly<GuestState>;
  isDestroyed(): boolean;
  /** Web addresses only. Resolves when the load has been ordered. Like `go` and `reload`, it ends a stuck script. */
  load(url: string): Promise<void>;
  /** Does nothing at the end of the history. */
  go(step: -1 | 1): Promise<void>;
  reload(ignoreCache?: boolean): Promise<void>;
  stop(): Promise<void>;
  setZoom(factor: number): Promise<void>;
  /** Without asking the page. */
  close(): Promise<void>;
  /** One command of the DevTools Protocol. Never enable `Runtime`: sites take that for automation. */
  send(method: string, params?: Fields): Promise<Fields>;
  /** In the main frame: in the page's own world, or in the isolated one of this name. */
  evaluate(expression: string, options?: { world?: string; userGesture?: boolean }): Promise<unknown>;
  /** A guest that nobody keeps awake is hidden: it neither paints nor takes input. */
  keepAwake(): Promise<Disposable>;
  capture(format?: 'png' | 'jpeg', quality?: number): Promise<Uint8Array>;
  /** Gives the page this size. Resolves to the page's CSS pixels in one of the place's, before zoom. */
  resize(place: Pick<GuestPlace, 'width' | 'height' | 'scale' | 'fullScreen'>): Promise<number>;
  /** Sends JPEG frames while it is awake, at most `ahead` (two) before those shown; the result stops them. */
  stream(
    show: (jpeg: Uint8Array) => Promise<void>,
    options?: { quality?: number; maxWidth?: number; ahead?: number },
  ): () => void;
  /** Lays the page's own window over the place, where `session.canDock`. Null takes it away. */
  dock(at: { window: AppWindow; place: GuestPlace } | null): Promise<void>;
  on<K extends keyof GuestEvents>(event: K, listener: (...args: GuestEvents[K]) => void): () => void;
}

/** One document of a guest, seen from a script's isolated world. */
export interface GuestFrame {
  readonly guest: Guest;
  readonly url: string;
  readonly isMain: boolean;
  /** Fails once the document is gone. */
  evaluate(expression: string, options?: { userGesture?: boolean }): Promise<unknown>;
}

/** Runs in every frame as soon as it has a new document, unseen by the page. */
export interface GuestScript {
  world: string;
  /** Runs there before the page's own scripts, while there is no `post` yet. */
  early?: string;
  /** May call `post(text)`. Null leaves the frame out. */
  source(frame: GuestFrame): string | null;
  onMessage?(text: string, frame: GuestFrame): void;
}

export interface GuestRequest {
  url: string;
  method: string;
  /** As the protocol names it: `Document`, `Script`, `XHR`… */
  type: string;
  /** Missing for workers and extensions. */
  guest?: Guest;
  /** The document that asks, or that holds the frame being loaded; empty where there is none. */
  sourceUrl: string;
  /** It loads a guest's main frame. */
  isMainFrame: boolean;
}

/** False blocks a request, a body answers it in the server's place. */
export type GuestVerdict = boolean | { type: string; body: Uint8Array };

export interface GuestPopup {
  /** Missing when an extension opens the page and no guest has been used yet. */
  opener?: Guest;
  url: string;
  /** Such as `width=400`; only for a script that asked for a window and not for a tab. */
  features?: string[];
}

export interface GuestDownload {
  guest?: Guest;
  url: string;
  /** As the site suggests it. */
  name: string;
  /** Where the bytes go; whoever takes the download moves the file from there. */
  file: string;
  cancel(): void;
  onProgress?(received: number, total: number): void;
  readonly ended: Promise<'completed' | 'cancelled' | 'interrupted'>;
}

export interface GuestCookie {
  name: string;
  value: string;
  /** With a leading dot it holds for the subdomains too. */
  domain: string;
  path: string;
  /** Seconds since the epoch; not positive for a session cookie. */
  expires: number;
  httpOnly: boolean;
  secure: boolean;
  sameSite?: 'Strict' | 'Lax' | 'None';
  partitionKey?: { topLevelSite: string; hasCrossSiteAncestor: boolean };
}

export interface GuestSessionEvents {
  /** Before its first request. */
  guest: [guest: Guest];
  /** A popup that `keepsOpener` has let live; it wants a place to be shown. */
  popup: [guest: Guest, popup: GuestPopup];
  /** A page wants a new tab. It gets the guest if that can't be loaded from its address alone. */
  newTab: [popup: GuestPopup, guest?: Guest];
  /** A download without a listener for its progress is cancelled. */
  download: [download: GuestDownload];
  cookie: [cookie: GuestCookie, removed: boolean];
  ended: [];
}

export interface GuestSessionOptions {
  partition: string;
  profile: string;
  /** Where running downloads lie. It is emptied first. */
  downloads: string;
  language?: string;
  /** Without windows and sound, whatever the desktop offers. */
  unseen?: boolean;
  /** Neither sockets nor real-time connections lead its pages to this computer or its network. For requests there is `judge`. */
  publicOnly?: boolean;
  /** Keeps sign-ins and what sites store, but neither a history nor copies of pages. */
  forgetful?: boolean;
  /** Decides every request but WebSockets. One that it fails on goes through. */
  judge?(request: GuestRequest): GuestVerdict | Promise<GuestVerdict>;
  /** Whether a new page lives on as a guest that can answer its opener. */
  keepsOpener?(popup: GuestPopup): boolean;
  /** Has two seconds before the browser ends, also when the application quits. */
  beforeClose?(): Promise<void>;
}

/** One browser with its own cookies, for the pages of one partition. */
export interface GuestSession {
  readonly partition: string;
  readonly canDock: boolean;
  readonly userAgent: string;
  readonly version: string;
  /**
   * A blank page. `extensionPage` is loaded in it, which `load` refuses; it takes `active` for the page that the user
   * has in front.
   */
  open(extensionPage?: string, active?: Guest): Promise<Guest>;
  guests(): Guest[];
  /** Whether it shows or loads something, or holds what was copied last. */
  isInUse(): Promise<boolean>;
  /** It counts as in use until the result is disposed of. */
  keep(): Disposable;
  /** For the documents that load from now on; the result ends that. */
  addScript(script: GuestScript): () => void;
  /** Runs in the page's own world before its scripts, in every frame of this host. */
  addStartScript(host: string, source: string): Promise<void>;
  removeStartScripts(): Promise<void>;
  cookies(): Promise<GuestCookie[]>;
  /** One that expires in the past is removed. */
  setCookies(cookies: GuestCookie[]): Promise<void>;
  /** The browser's own record of visits, by which it colours links: since a time in milliseconds, or of one address. */
  forgetVisits(since: number, url?: string): Promise<void>;
  /** Gives the browser's id of the extension. */
  loadExtension(folder: string): Promise<string>;
  /** Keeps what it has stored, which removing does not. */
  disableExtension(id: string): Promise<void>;
  removeExtension(id: string): Promise<void>;
  /** A browser without windows has a clipboard of its own, whose content must be carried over. */
  readonly clipboard: { read(): Promise<Clipping>; write(content: Clipping): Promise<void> } | null;
  /** Writes cookies and storage, and ends the browser. */
  close(): Promise<void>;
  on<K extends keyof GuestSessionEvents>(event: K, listener: (...args: GuestSessionEvents[K]) => void): () => void;
}

export interface Clipping {
  text: string;
  html: string;
}
