import type { AndroidFilters, WebKitRule } from '@lumivane/core/ad-filters';
import type { Api } from '@lumivane/core/capabilities';
import type { FileBeside, FolderListing, PhoneChatRequests, RemoteChatRow, ThemeSource } from '@lumivane/core/channels';
import type { VaultFS } from '@lumivane/core/library';
import type { MusicBridge } from './music.ts';
import type { PencilSurface } from './pencil.ts';

type Asks<Channel extends keyof PhoneChatRequests> = (
  ...args: Parameters<PhoneChatRequests[Channel]>
) => Promise<ReturnType<PhoneChatRequests[Channel]>>;

/** What the phone page adds to the capabilities of the computer it is connected to. */
export interface PhoneExtras {
  readonly device: string;
  readonly host: string;
  /** The device's right at this moment, such as `view` or `operate`. */
  readonly perm: string;
  /** Whether it may also allow what outside shells ask for. */
  readonly approvesShells: boolean;
  readonly phoneNav?: PhoneNav;
  /** What the page's address asks for, such as `zarize/ID`. */
  readonly place?: string | undefined;
  /** This page stands in for one that the computer no longer knew, after minutes without a line or a new start. */
  readonly renewed?: boolean;
  /**
   * Writes a file of handwriting by what has changed since `expected`, for the computer to merge. False when the file
   * holds more than this text now; undefined when it has to be written another way.
   */
  readonly pushInk?: (path: string, text: string, expected: string) => Promise<boolean | undefined>;
  /** The page is loaded anew after a long absence, and saves first what it holds. */
  readonly reportUnsaved: (holdsWords: boolean) => void;
  /** What was typed in pages that are gone and has had no answer, for this one to save; `open` are the locks of the others. */
  readonly takeTyped?: (open: ReadonlySet<string | undefined>) => { words: string; save(): Promise<unknown> }[];
  /** Whether the page has lost its computer, or its library there, for good: it can save nothing more. */
  readonly isOver: () => boolean;
  readonly listDir: (path?: string, hidden?: boolean) => Promise<FolderListing>;
  readonly openChat: (chat: string) => Promise<Record<string, unknown> | null>;
  readonly chatList: (query?: string) => Promise<RemoteChatRow[]>;
  /** Hands the link of a push subscription to the phone app. */
  readonly openNtfy: (link: string) => void;

  /** Whether a message may enter a running turn of an outside shell, and whether queued ones can be changed. */
  readonly steer: boolean;
  readonly queue: boolean;
  /** The id under which the computer keeps a message to a shell. */
  readonly receiptOf: (chat: string, command: string, text: string) => string;
  /**
   * These run outside shells on the computer. One that it doesn't offer is absent. `command` is made for each message
   * and repeated with it, so that the computer takes it once.
   */
  readonly startKvrChat?: Asks<'remote:startKvrChat'>;
  readonly replyKvrChat?: Asks<'remote:replyKvrChat'>;
  readonly updateKvrChat?: Asks<'remote:updateKvrChat'>;
  readonly transferKvrChat?: Asks<'remote:transferKvrChat'>;
  readonly undoKvrTransfer?: Asks<'remote:undoKvrTransfer'>;
}

export interface PreviewTurn {
  role: 'user' | 'assistant';
  text: string;
  /** Only its end is here. */
  clipped?: boolean;
}

/** Present when the phone app navigates for the page. */
export interface PhoneNav {
  readonly modes: string[];
  readonly local: boolean;
  readonly resume?: string;
  select(id: string): void;
  /** What the app keeps of the computer's conversations, for when it can't be reached. */
  history(rows: { id: string; title: string; project?: string; updated?: string }[]): void;
  preview(id: string, title: string, lines: string[], writable?: boolean, turns?: PreviewTurn[]): void;
  readonly [member: string]: unknown;
}

/** What the native pane tells: that a page has loaded, or what it has posted to the app. */
export interface WebPaneEvent {
  /** The page's address. */
  url: string;
  posted?: string;
}

/** The phone app's native pane for web sites. */
export interface WebPane {
  open(url: string): Promise<void>;
  setRect(rect: { x: number; y: number; width: number; height: number }): Promise<void>;
  setVisible(visible: boolean): Promise<void>;
  load(...args: unknown[]): Promise<void>;
  back(): Promise<void>;
  forward(): Promise<void>;
  reload(): Promise<void>;
  close(): Promise<void>;
  setDesktop(...args: unknown[]): Promise<void>;
  setSiteModes(...args: unknown[]): Promise<void>;
  exec(script: string): Promise<unknown>;
  on(handler: (event: WebPaneEvent) => void): () => void;
}

/** The Linux environment inside the phone app, in which the phone's own conversations run commands. */
export interface PhoneLinux {
  status(): Promise<{ installed: boolean; installing: boolean }>;
  install(onProgress: (progress: LinuxProgress) => void): Promise<void>;
}

export interface LinuxProgress {
  stage: string;
  done: number;
  total: number;
  entries: number;
}

/** The phone's key store: one text, which only this app can read. */
export interface PairingStore {
  read(): Promise<string | null>;
  write(text: string | null): Promise<void>;
}

/** What the phone app offers to block ads in its pane for web sites. One that blocks none lacks `adblockApply`. */
export interface AdblockBridge {
  request?(
    url: string,
    method: 'GET',
    headers: Record<string, string>,
    timeout: number,
  ): Promise<{ status: number; body64: string }>;
  /** Stores one list under an identifier. On iOS only. */
  adblockCompile?(id: string, rules: WebKitRule[]): Promise<unknown>;
  /** On iOS, tells which identifiers it did not find. */
  adblockApply?(
    on: boolean,
    selection: { ids?: string[]; data?: AndroidFilters },
  ): Promise<{ missing?: string[] } | undefined>;
  /** Deletes every other list. */
  adblockPrune?(ids: string[]): Promise<unknown>;
}

/** The buttons that the page draws for a window without a title bar. */
export interface WinControls {
  ctl: Api['winCtl'];
  onMaxed: Api['onMaxed'];
  onFull: Api['onFull'];
}

type LocalModels = Api['local'];
type ComputerSideModelActions = 'delete' | 'chooseDir' | 'resetDir' | 'installEngine' | 'cancelInstall' | 'reveal';

/**
 * Everything that the interface can reach outside its page. A member that a page may not use is absent: test for it
 * before offering what needs it.
 */
export interface Platform {
  os: 'mac' | 'win' | 'linux';
  shell: 'desktop' | 'mobile' | 'web';
  viaRemote?: PhoneExtras;

  fs: VaultFS;
  currentVault: Api['vault']['current'];
  chooseVault: Api['vault']['choose'];
  openFiles: Api['openFiles'];
  copyIn?: Api['copyIn'];
  /** Where a dropped file lies on the computer, from where `copyIn` takes it; nothing for one that a page has made. */
  pathOf?(file: File): string | undefined;
  /** The pictures that a dropped text shows and that lie in its folder on the computer. */
  picturesBeside?(file: File): Promise<FileBeside[]>;
  onVaultChanged?: Api['onVaultChanged'];
  onSourceMoved?: Api['onSourceMoved'];
  linkTargets?: Api['fs']['linkTargets'];
  /** Shows a library file in the computer's file manager. */
  reveal?: Api['vault']['reveal'];
  /** Address of a library file for pictures, sound and video; load it through `toPageAddress`. */
  mediaUrl?(set: string, path: string): Promise<string>;
  exporter?: Api['exporter'];
  /** The system's share sheet, where there is no dialog for saving. */
  share?(name: string, bytes: Uint8Array): Promise<void>;

  newWindow?: Api['newWindow'];
  closeWindow?: Api['closeWindow'];
  reportUnsaved?(unsaved: boolean | 'asking'): void;
  onMenu?: Api['onMenu'];
  onConnection?: Api['onConnection'];
  winControls?: WinControls;
  winCtl?: Api['winCtl'];
  winCommand?: Api['winCommand'];
  windowButtons?: Api['windowButtons'];
  windowButtonsY?(y: number): void;
  deviceHome?: Api['deviceHome'];
  setThemeSource?(source: ThemeSource): void;
  features?: Api['features'];

  setLang?: Api['setLang'];
  savePack?: Api['savePack'];
  deletePack?: Api['deletePack'];
  fonts?: Api['fonts'];

  agent?: Api['agent'];
  ai?: Api['ai'];
  backup?: Api['backup'];
  bookmarks?: Api['bookmarks'];
  botLinks?: Api['botLinks'];
  bots?: Api['bots'];
  coding?: Api['coding'];
  desktop?: Api['desktop'];
  downloads?: Api['downloads'];
  extAgents?: Api['extAgents'];
  extensions?: Api['extensions'];
  grab?: Api['grab'];
  guests?: Api['guests'];
  pageScript?: Api['pageScript'];
  guestKeys?: Api['guestKeys'];
  keepAlive?: Api['keepAlive'];
  kernel?: Api['kernel'];
  local?: Omit<LocalModels, ComputerSideModelActions> & Partial<Pick<LocalModels, ComputerSideModelActions>>;
  music?: MusicBridge;
  quickMd?: Api['quickMd'];
  remoteHost?: Api['remote'];
  schedules?: Api['schedules'];
  semantic?: Api['semantic'];
  sync?: Api['sync'];
  terminal?: Api['terminal'];
  tex?: Api['tex'];
  uihost?: Api['uihost'];
  updater?: Api['updater'];

  /** Given by the phone app only. */
  statusBar?(...args: unknown[]): void;
  webPane?: WebPane;
  adblock?: AdblockBridge;
  pencil?: PencilSurface;
  onRemoteLink?(handler: (address: string) => void): () => void;
  pairingStore?: PairingStore;
  linux?: PhoneLinux;
}

/** Whether this is the phone app's own page, and not the computer's page inside it. */
export const isPhoneApp = (platform: Platform | null): boolean =>
  platform?.onRemoteLink !== undefined && platform.viaRemote === undefined;
