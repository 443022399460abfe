import type { Rights } from './rights.ts';

export interface Rect {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface DesktopSettings {
  /** Agents may operate other programs. */
  enabled: boolean;
  /** An agent's own pointer is drawn over what it works on. */
  cursor: boolean;
  /** The agents' own screen. */
  screen: { name: string; width: number; height: number; hidpi: boolean };
  /** Bots that work alone take their windows there. */
  botWorkScreen: boolean;
}

export type PermState = 'granted' | 'denied' | 'not_required' | 'unknown';

/** An open work screen, in the coordinates of the program that operates others. */
export interface ScreenDisplay {
  id: string;
  bounds: Rect;
  scale: number;
}

export interface WorkScreenStatus {
  supported: boolean;
  open: boolean;
  display?: ScreenDisplay;
  /** Windows that were moved there. */
  windows: { id: string; app: string; title: string }[];
  /** The virtual display's driver on Windows. */
  driver?: 'installed' | 'missing' | 'unknown';
  error?: string;
}

export interface DesktopStatus {
  platform: 'mac' | 'windows' | 'other';
  /** The program that operates others is there and answers. */
  available: boolean;
  version?: string;
  permissions?: { accessibility: PermState; screenRecording: PermState };
  error?: string;
  health?: { ok: true } | { ok: false; message: string; stale?: string[] };
  screenLive?: 'granted' | 'denied' | 'unknown';
  screen: WorkScreenStatus;
  settings: DesktopSettings;
}

export type DesktopActivityKind = 'apps' | 'launch' | 'observe' | 'act' | 'screenshot' | 'screen' | 'pointer';

/** A call that began or ended. */
export interface DesktopActivity {
  /** Whose call it is. */
  key: string;
  kind: DesktopActivityKind;
  phase: 'start' | 'end';
  at: number;
}

export type LiveState = 'ok' | 'failing';

export interface DesktopLiveFrame {
  jpeg: Uint8Array;
  w: number;
  h: number;
  at: number;
}

export type DesktopPermission = 'request' | 'settings' | 'accessibility' | 'screen' | 'reveal' | 'screen-live';

export interface DesktopRequests {
  'desktop:status': () => DesktopStatus;
  /** What is known without running anything. */
  'desktop:quick-status': () => DesktopStatus;
  'desktop:set': (
    change: (Partial<Omit<DesktopSettings, 'screen'>> & { screen?: Partial<DesktopSettings['screen']> }) | null,
  ) => DesktopStatus;
  'desktop:permission': (kind: DesktopPermission) => DesktopStatus;
  'desktop:health': () => DesktopStatus;
  'desktop:screen': (action: 'open' | 'close') => DesktopStatus;
  'desktop:install-driver': () => { ok: boolean; error?: string };
  /** Frames come through the port of `desktop:live-port`. */
  'desktop:live': (wish?: { on?: boolean; width?: number; fps?: number } | null) => void;
  'desktop:live-source': () => { id: string } | null;
  /** All windows without an id. */
  'desktop:move-back': (window?: string | null) => DesktopStatus;
}

export interface DesktopEvents {
  'desktop:changed': [status: DesktopStatus];
  'desktop:activity': [activity: DesktopActivity];
  'desktop:live-state': [state: LiveState];
  'desktop:live-port': [];
}

export const rights: Rights<DesktopRequests> = {
  'desktop:status': 'view',
  'desktop:quick-status': 'view',
  'desktop:health': 'view',
  'desktop:set': 'approve',
  // These open system dialogs or change what the person at the computer sees.
  'desktop:permission': 'never',
  'desktop:screen': 'never',
  'desktop:install-driver': 'never',
  'desktop:live': 'never',
  'desktop:live-source': 'never',
  'desktop:move-back': 'never',
};
