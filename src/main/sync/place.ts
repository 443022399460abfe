/*
 * Turns the stored settings into the one place the library syncs with, either a WebDAV server or a
 * cloud drive. Settings are read again at each call, so a change takes effect without building
 * this object anew. The state key, the automatic switch and the remote therefore follow the
 * provider chosen at that moment. Secrets are looked up by file, and the password is decrypted
 * only when a WebDAV remote is made.
 */
import type { CloudId, CloudStatus, SyncSettingsChange } from '@lumivane/core/channels';
import { Dav, type Remote } from '@lumivane/core/sync';
import type { CloudAccess, CloudHost } from './cloud-access.ts';
import { clientSecretFile, PASSWORD_FILE, tokenFile } from './secrets.ts';
import { type StoredSettings, settingsIn } from './settings.ts';

export interface PlacePorts extends CloudHost {
  clouds: CloudAccess;
  /** The library in use. */
  root(): string;
}

/** The place on a drive with which the settings have the library sync. */
export function chosenPlace(ports: PlacePorts) {
  const { settings, secrets, clouds } = ports;

  // An account without its token file, or a token without an account, doesn't count as connected.
  const isConnected = (id: CloudId) => Boolean(settings.cloud(id).account) && secrets.has(tokenFile(id));

  function isConfigured(): boolean {
    const { provider, url, user } = settings.read();
    // Looks only for the password file, so asking this often never bothers the keychain.
    if (provider === 'webdav') return url !== '' && user !== '' && secrets.has(PASSWORD_FILE);
    // A client id may be the user's own or built in, but one of them has to exist besides the
    // connection.
    return (Boolean(settings.cloud(provider).clientId) || clouds.hasBuiltinClient(provider)) && isConnected(provider);
  }

  const isAutomatic = () => settings.read().auto && isConfigured();

  // Library, account and folder make up the key, as in "root|url|user|folder" for WebDAV or
  // "root|provider|account id|folder" for a cloud. Changing one of them leads to another stored
  // state, so a run never compares files with what was synced elsewhere.
  function stateKey(root = ports.root()): string {
    const { provider, url, user, folder } = settings.read();
    const account = provider === 'webdav' ? [url, user] : [provider, settings.cloud(provider).account?.id ?? ''];
    return [root, ...account, folder].join('|');
  }

  function markRefused({ provider }: StoredSettings, isRefused: boolean): void {
    const stored = provider === 'webdav' ? settings.read().davFailed : settings.cloud(provider).expired;
    // An unset flag counts as false, and an unchanged one is not written again.
    if (isRefused === Boolean(stored)) return;
    if (provider === 'webdav') settings.change({ davFailed: isRefused });
    else settings.changeCloud(provider, { expired: isRefused });
  }

  const storedPassword = () => secrets.readSecret(PASSWORD_FILE);

  // The password comes as a function so that a cloud drive never causes it to be decrypted.
  async function remoteFor(chosen: StoredSettings, password: () => Promise<string>): Promise<Remote> {
    if (chosen.provider !== 'webdav') return clouds.remote(chosen.provider, chosen.folder);
    return new Dav(ports.request, { ...chosen, password: await password() });
  }

  function cloudStatus(id: CloudId): CloudStatus {
    const { account = null, clientId = '', clientSecret, expired = false, expiresAt } = settings.cloud(id);
    return {
      connected: isConnected(id),
      expired,
      expiresAt,
      account,
      clientId,
      hasSecret: Boolean(clientSecret) || secrets.has(clientSecretFile(id)),
      builtin: clouds.hasBuiltinClient(id),
      connecting: clouds.isConnecting(id),
    };
  }

  return {
    isConfigured,
    isAutomatic,
    stateKey,
    markRefused,
    cloudStatus,
    remote: (chosen = settings.read()): Promise<Remote> => remoteFor(chosen, storedPassword),

    /** Null when the connection works with these settings laid over the stored ones, else the reason. */
    async test({ password, ...change }: SyncSettingsChange): Promise<string | null> {
      // An empty field means "not changed": with url '' and folder 'Books' only the folder
      // replaces its stored value.
      const given = Object.fromEntries(Object.entries(change).filter(([, value]) => value !== ''));
      // A password just typed goes before the stored one; with neither, an empty one is tried.
      const secret = async () => password || (secrets.has(PASSWORD_FILE) ? storedPassword() : '');
      try {
        await (await remoteFor({ ...settings.read(), ...settingsIn(given) }, secret)).check();
        return null;
      } catch (error) {
        return (error as Error).message;
      }
    },
  };
}
