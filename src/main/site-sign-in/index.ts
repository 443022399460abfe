import { join } from 'node:path';
import { getFolder } from '@lumivane/runtime';
import type { GuestSession } from '@lumivane/runtime/guests';
import { handle, sendTo } from '../channels/index.ts';

export function registerSiteSignIn(session: () => Promise<GuestSession>): void {
  const sites = () => import('./sites.ts');
  handle('browser:googleSignedIn', async () => (await sites()).GOOGLE.signedIn(await (await session()).cookies()));
  handle('browser:siteSignedIn', async (_, site) => {
    const known = (await sites()).SITES.get(site);
    return known?.signedIn(await (await session()).cookies()) ?? false;
  });
  handle('browser:chromeLogin', async ({ window }, options) => {
    const { chromeLogin, findChrome } = await import('./chrome.ts');
    const status = (text: string) => window && sendTo(window, 'browser:chromeLoginStatus', text);
    const profile = join(getFolder('userData'), 'chrome-login');
    return chromeLogin({ program: findChrome(), profile, session, status }, options ?? {});
  });
}
