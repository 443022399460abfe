import type { CloudId } from '@lumivane/core/channels';
import type { CloudRemote, WebRequest } from '@lumivane/core/sync';
import type { Secrets } from './secrets.ts';
import type { Settings } from './settings.ts';

/** What the driver gives to the cloud drives. */
export interface CloudHost {
  settings: Settings;
  secrets: Secrets;
  request: WebRequest;
  /** Tells the windows that the status has changed. */
  changed(): void;
}

/** What the driver needs of them. Only `remote` and `connect` may decrypt a secret. */
export interface CloudAccess {
  name(id: CloudId): string;
  /** There is a client id without the user giving one. */
  hasBuiltinClient(id: CloudId): boolean;
  isConnecting(id: CloudId): boolean;
  /** The same object for as long as authorization and folder stay the same. */
  remote(id: CloudId, folder: string): Promise<CloudRemote>;
  /** Drops the cached remote. */
  forget(): void;
  /**
   * Signs in, and stores the token and the cloud's record. The driver then makes it the provider and starts a run.
   */
  connect(id: CloudId, client?: { clientId?: string; clientSecret?: string }): Promise<void>;
  cancel(): void;
}
