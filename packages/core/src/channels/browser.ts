import type { Rights } from './rights.ts';

export interface ExtensionInfo {
  id: string;
  name: string;
  version: string;
  enabled: boolean;
  /** A data address. */
  icon?: string;
  popup?: string;
  options?: string;
  error?: string;
}

export interface AdblockState {
  on: boolean;
  /** The lists are loaded and in use. */
  ready: boolean;
  /** When the lists were last fetched. */
  updatedAt?: number;
}

export interface BrowserSettings {
  /** Cookies without an expiry outlive a restart. */
  keepSessions: boolean;
  /** Downloads are listed. */
  recordDownloads: boolean;
}

export type SiteId = 'x';

export interface ChromeLoginOpts {
  /** Adds another Google account. */
  add?: boolean;
  continueUrl?: string;
  /** Signs in to this site instead of Google. */
  site?: SiteId;
}

export type ChromeLoginResult = { ok: true; cookies: number; added?: boolean } | { ok: false; error: string };

/** A guest that wants a small window of its own: a sign-in popup or an extension's page. */
export interface GuestWindow {
  guest: number;
  title: string;
  width: number;
  height: number;
  /** An extension's popup, which Escape closes. */
  isPopup?: boolean;
}

export interface DownloadItem {
  id: string;
  url: string;
  filename: string;
  path?: string;
  state: 'progressing' | 'completed' | 'cancelled' | 'interrupted';
  received: number;
  /** 0 when no size is announced. */
  total: number;
  started: number;
  finished?: number;
  /** Files that came with it, such as a video's subtitles. */
  extras?: string[];
  /** What it is doing now, or why it failed. */
  note?: string;
}

/** A media file or stream that a page has loaded. */
export interface FoundMedia {
  id: string;
  url: string;
  kind: 'file' | 'hls' | 'dash';
  mime: string;
  size: number;
  audio: boolean;
  at: number;
}

export interface GrabTools {
  ytdlp: string | null;
  ffmpeg: string | null;
}

export interface GrabFormats {
  /** The highest first. */
  qualities: { height: number; fps?: number; hdr?: boolean; size?: number }[];
  /** Bytes of the sound alone. */
  audio?: number;
}

export interface BrowserRequests {
  'browser:settings': (change?: Partial<BrowserSettings>) => BrowserSettings;
  /** What the browser itself keeps of the visits since a time, or of all to an address. */
  'browser:forgetVisits': (since: number, url?: string) => void;
  'web:history': (guest: number) => { canBack: boolean; canForward: boolean };
  'web:go': (guest: number, direction: number) => void;

  'ext:list': () => ExtensionInfo[];
  'ext:install': (linkOrId: string) => ExtensionInfo;
  /** Asks for the folder unless given one; null when that is cancelled. */
  'ext:loadUnpacked': (folder?: string) => ExtensionInfo | null;
  'ext:remove': (id: string) => void;
  'ext:toggle': (id: string, on: boolean) => void;
  'ext:openPage': (id: string, page: 'popup' | 'options') => void;

  'adblock:get': () => AdblockState;
  'adblock:set': (on: boolean) => AdblockState;
  /** Fetches the lists anew; the old ones stay in use if that fails. */
  'adblock:update': () => AdblockState;

  'browser:chromeLogin': (options?: ChromeLoginOpts) => ChromeLoginResult;
  'browser:googleSignedIn': () => boolean;
  'browser:siteSignedIn': (site: SiteId) => boolean;

  'downloads:list': () => DownloadItem[];
  'downloads:open': (id: string) => void;
  'downloads:reveal': (id: string) => void;
  /** To a library path; gives the names of the extra files that were copied along. */
  'downloads:copyInto': (id: string, path: string) => string[];
  'downloads:cancel': (id: string) => void;
  'downloads:remove': (id: string) => void;
  'downloads:trash': (id: string) => void;
  'downloads:clear': () => void;
  'downloads:setRecord': (on: boolean) => void;

  'grab:list': (guest: number) => { url: string; title: string; site: boolean; items: FoundMedia[]; tools: GrabTools };
  'grab:install': () => GrabTools;
  'grab:formats': (guest: number, options?: { item?: string }) => GrabFormats;
  /** Without `item`, the page's own video. How it goes shows in the downloads. */
  'grab:download': (guest: number, options?: { item?: string; audioOnly?: boolean; height?: number }) => void;
}

export const rights: Rights<BrowserRequests> = {
  'browser:settings': 'operate',
  'browser:forgetVisits': 'operate',
  'web:history': 'view',
  'web:go': 'operate',
  'ext:list': 'operate',
  'ext:install': 'never',
  'ext:loadUnpacked': 'never',
  'ext:remove': 'operate',
  'ext:toggle': 'operate',
  'ext:openPage': 'operate',
  'adblock:get': 'view',
  'adblock:set': 'operate',
  'adblock:update': 'operate',
  'browser:chromeLogin': 'operate',
  'browser:googleSignedIn': 'view',
  'browser:siteSignedIn': 'view',
  'downloads:list': 'view',
  'downloads:open': 'never',
  'downloads:reveal': 'operate',
  'downloads:copyInto': 'operate',
  'downloads:cancel': 'operate',
  'downloads:remove': 'operate',
  'downloads:trash': 'operate',
  'downloads:clear': 'operate',
  'downloads:setRecord': 'operate',
  'grab:list': 'view',
  'grab:install': 'operate',
  'grab:formats': 'view',
  'grab:download': 'operate',
};

export interface BrowserEvents {
  /** A page wants a new tab; `background` after a click that asks for that. `guest` is open already. */
  'browser:popup': [url: string, opener?: number, background?: boolean, guest?: number];
  'browser:window': [window: GuestWindow];
  'browser:chromeLoginStatus': [status: string];
  /** With the record of a download that has just started, and those that run or have just ended without a record. */
  'downloads:changed': [started: DownloadItem | null, unrecorded?: DownloadItem[]];
  'grab:changed': [guest: number, count: number];
  'grab:install': [progress: { stage: 'yt-dlp' | 'ffmpeg' | 'done'; received: number; total: number }];
}
