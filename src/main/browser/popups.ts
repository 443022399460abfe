/*
 * Tells sign-in addresses from ordinary ones and turns the features a popup asks for into a window
 * size within fixed bounds.
 */
import { isAtOrBelow } from '@lumivane/core/text';

const AUTH_HOSTS = [
  'accounts.google.com',
  'appleid.apple.com',
  'login.microsoftonline.com',
  'login.live.com',
  'api.twitter.com',
];
/** Most links to these are ordinary pages. */
const MIXED_HOSTS = ['facebook.com', 'github.com', 'discord.com'];

export function isAuthUrl(url: string): boolean {
  const address = URL.parse(url);
  if (!address) return false;
  const isOn = (domains: string[]) => domains.some((domain) => isAtOrBelow(address.hostname, domain));
  return isOn(AUTH_HOSTS) || (isOn(MIXED_HOSTS) && /oauth|authorize|login|dialog/i.test(address.pathname));
}

export function popupSize(features: string[] = []): { width: number; height: number } {
  // A missing, zero or unreadable number falls back to the usual one: `width=2000` gives 1000,
  // `width=100` gives 380, and `width=abc` gives 520.
  const length = (name: string, usual: number, least: number, most: number) => {
    const given = Number(features.find((feature) => feature.startsWith(`${name}=`))?.slice(name.length + 1));
    return Math.min(most, Math.max(least, given || usual));
  };
  return { width: length('width', 520, 380, 1000), height: length('height', 680, 420, 900) };
}
