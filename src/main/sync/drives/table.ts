/*
 * Lists for each cloud what a login and its token requests need, and which class then does the
 * work. The functions in oauth.ts read these entries, and call `make` once they have a token
 * holder.
 */
import { type CloudId, cloudRedirect } from '@lumivane/core/channels';
import { DropboxRemote } from './dropbox.ts';
import { GoogleDriveRemote } from './google-drive.ts';
import type { CloudSpec } from './oauth.ts';
import { OneDriveRemote } from './onedrive.ts';

/**
 * Each entry has to ask for a refresh token in its cloud's own way, or cloudExchange throws:
 * Dropbox by `token_access_type`, Google by `access_type`, OneDrive by the `offline_access` scope.
 */
export const CLOUDS: Record<CloudId, CloudSpec> = {
  dropbox: {
    name: 'Dropbox',
    redirect: cloudRedirect('dropbox'),
    authUrl: 'https://www.dropbox.com/oauth2/authorize',
    authParams: { token_access_type: 'offline' },
    tokenUrl: 'https://api.dropboxapi.com/oauth2/token',
    // Passes on request, token holder and folder as they come, so the constructor has to take them
    // in that order.
    make: (...given) => new DropboxRemote(...given),
  },
  gdrive: {
    name: 'Google Drive',
    redirect: cloudRedirect('gdrive'),
    authUrl: 'https://accounts.google.com/o/oauth2/v2/auth',
    authParams: { access_type: 'offline', prompt: 'consent' },
    tokenUrl: 'https://oauth2.googleapis.com/token',
    // Only the files that this application made.
    scope: 'https://www.googleapis.com/auth/drive.file',
    needsSecret: true,
    make: (...given) => new GoogleDriveRemote(...given),
  },
  onedrive: {
    name: 'OneDrive',
    redirect: cloudRedirect('onedrive'),
    authUrl: 'https://login.microsoftonline.com/common/oauth2/v2.0/authorize',
    authParams: { prompt: 'select_account' },
    tokenUrl: 'https://login.microsoftonline.com/common/oauth2/v2.0/token',
    scope: 'Files.ReadWrite User.Read offline_access',
    make: (...given) => new OneDriveRemote(...given),
  },
};
