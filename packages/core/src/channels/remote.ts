import type { DevicePerm } from '../device-rights/index.ts';
import type { Rights } from './rights.ts';

export interface RemoteAddress {
  address: string;
  /** What it leads through, as the user knows it. */
  kind: string;
}

export interface TsInfo {
  state: 'missing' | 'login' | 'ready' | 'error';
  /** Known also before our route stands. */
  url: string | null;
  /** Whether the tailnet gives out certificates. */
  https: boolean;
  serve: 'off' | 'ours' | 'conflict' | null;
  conflict: 'other' | 'funnel' | null;
  error: string | null;
}

export type TsSetResult =
  | { ok: true }
  | {
      ok: false;
      code: 'missing' | 'login' | 'https-off' | 'permission' | 'conflict' | 'timeout' | 'failed';
      /** Where the user can switch on what is missing. */
      url?: string;
    };

export interface TunnelState {
  state: 'off' | 'downloading' | 'starting' | 'ready' | 'error';
  url: string | null;
  error: string | null;
  /** Percentage of the program's download. */
  progress: number;
}

export interface RemoteDevice {
  id: string;
  name: string;
  kind: 'phone' | 'tablet' | 'computer';
  perm: DevicePerm;
  /** Whether it may answer the tool cards of outside shells. */
  kvrApprove: boolean;
  created: number;
  lastSeen: number;
  online: boolean;
  /** It mirrors handwriting right now. */
  live: boolean;
  expired?: true;
  /** Paired before devices signed their requests. */
  needsRepair?: true;
}

export interface RemoteStatus {
  enabled: boolean;
  running: boolean;
  port: number;
  error: string | null;
  addresses: RemoteAddress[];
  code: string | null;
  codeUntil: number | null;
  devices: RemoteDevice[];
  tailscale: { enabled: boolean; info: TsInfo | null };
  tunnel: boolean;
  phoneControl: boolean;
  /** Names that the user added for this computer. */
  hosts: string[];
  tunnelState: TunnelState;
  /** What the code's picture says. */
  link: string | null;
}

/** An answer that was given from a paired device. */
export interface RemoteAuditEntry {
  t: number;
  device: string;
  name: string;
  decision: 'allow' | 'deny' | 'allowAll' | 'allowRule' | 'answer';
  tool: string;
  /** The folder and name of a file, never more of the card. */
  path?: string;
}

/** A connected phone that lets this computer's agents operate its apps. */
export interface ControlledPhone {
  device: string;
  name: string;
  /** The one that agents use. */
  used: boolean;
  /** The apps that the user has allowed for whole conversations. */
  apps: string[];
}

/** A way through an app that has served before, and is gone again before the model is asked. */
export interface LearnedRoad {
  id: string;
  app: string;
  /** What the user had asked for; `…` stands for what changes. */
  ask: string;
  steps: number;
  used: number;
}

export interface FolderListing {
  path: string;
  parent: string | null;
  dirs: string[];
  home: string;
  error?: 'missing' | 'denied';
}

export interface RemoteRequests {
  'remote:status': () => RemoteStatus;
  /** The devices that are connected now. Unlike the status it loads nothing. */
  'remote:online': () => Pick<RemoteDevice, 'id' | 'name' | 'kind'>[];
  'remote:set': (change: { enabled?: boolean; tunnel?: boolean; phoneControl?: boolean }) => RemoteStatus;
  'remote:newCode': (perm?: DevicePerm) => RemoteStatus;
  'remote:revoke': (device: string) => RemoteStatus;
  /** The name may come out a little different: no two devices have the same. */
  'remote:rename': (device: string, name: string) => RemoteStatus;
  'remote:setPerm': (device: string, perm: DevicePerm) => RemoteStatus;
  'remote:setHosts': (names: string[]) => RemoteStatus;
  'remote:setKvrApprove': (device: string, on: boolean) => RemoteStatus;
  'remote:tailscale': () => RemoteStatus;
  'remote:tailscaleSet': (on: boolean) => { status: RemoteStatus; result: TsSetResult };
  'remote:tailscaleOpen': (what: 'download' | 'admin' | 'app', url?: string) => void;
  'remote:audit': (limit?: number) => RemoteAuditEntry[];
  'remote:auditClear': () => void;
  'remote:listDir': (path?: string, hidden?: boolean) => FolderListing;
  'remote:phones': () => ControlledPhone[];
  'remote:choosePhone': (device: string) => void;
  /** Agents ask for each app again. */
  'remote:forgetApps': (device: string) => void;
  'remote:roads': (device: string) => LearnedRoad[];
  'remote:forgetRoad': (device: string, id: string) => void;
  /** For measuring agents: what the phone that they use has, and what an app shows there. */
  'remote:phoneApps': () => { pkg: string; name: string }[];
  'remote:readApp': (pkg: string, ocr?: boolean) => string[];
}

export const rights: Rights<RemoteRequests> = {
  'remote:status': 'never',
  'remote:online': 'never',
  'remote:set': 'never',
  'remote:newCode': 'never',
  'remote:revoke': 'never',
  'remote:rename': 'never',
  'remote:setPerm': 'never',
  'remote:setHosts': 'never',
  'remote:setKvrApprove': 'never',
  'remote:tailscale': 'never',
  'remote:tailscaleSet': 'never',
  'remote:tailscaleOpen': 'never',
  'remote:audit': 'never',
  'remote:auditClear': 'never',
  'remote:phones': 'never',
  'remote:choosePhone': 'never',
  'remote:forgetApps': 'never',
  'remote:roads': 'never',
  'remote:forgetRoad': 'never',
  'remote:phoneApps': 'never',
  'remote:readApp': 'never',
  'remote:listDir': 'operate',
};

export interface RemoteEvents {
  'remote:changed': [];
}
