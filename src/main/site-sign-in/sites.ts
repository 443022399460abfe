import type { SiteId } from '@lumivane/core/channels';
import { isAtOrBelow } from '@lumivane/core/text';
import type { GuestCookie } from '@lumivane/runtime/guests';
import { getDomain } from 'tldts';

export interface Site {
  name: string;
  owns(cookie: GuestCookie): boolean;
  signedIn(cookies: GuestCookie[]): boolean;
}

const isOf =
  (...domains: string[]) =>
  ({ domain }: GuestCookie) =>
    domains.some((own) => isAtOrBelow(domain, own));

const isOfCountry = ({ domain }: GuestCookie) => /^google\./.test(getDomain(domain.replace(/^\./, '')) ?? '');

export const GOOGLE: Site = {
  name: 'Google',
  owns: (cookie) =>
    isOfCountry(cookie) || isOf('youtube.com', 'googleusercontent.com', 'gstatic.com', 'youtube-nocookie.com')(cookie),
  signedIn: (cookies) =>
    cookies.filter(isOf('google.com')).some(({ name }) => name === 'SID' || name === '__Secure-1PSID'),
};

export const SITES = new Map<SiteId, Site & { start: string }>([
  [
    'x',
    {
      name: 'X',
      start: 'https://x.com/i/flow/login',
      owns: isOf('x.com', 'twitter.com'),
      signedIn: (cookies) => cookies.filter(isOf('x.com')).some(({ name }) => name === 'auth_token'),
    },
  ],
]);

const SESSION_NAMES = /^(?:SID|__Secure-[13]PSID|LSID|__Host-[13]PLSID|ACCOUNT_CHOOSER|__Host-GAPS)$/;

/** Changes with every sign-in, added account and sign-out, and with nothing else. */
export const sessionKey = (cookies: GuestCookie[]): string =>
  cookies
    .filter((cookie) => isOf('google.com')(cookie) && SESSION_NAMES.test(cookie.name))
    .map(({ domain, name, value }) => `${domain}|${name}=${value}`)
    .sort()
    .join(';');
