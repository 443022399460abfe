import { isRecord } from '@lumivane/core/formats';
import { Globe } from 'lucide-react';
import { useState } from 'react';
import { preference } from '../../kit/preferences/index.ts';
import { hostOf } from './addresses.ts';

const MOST_ICONS = 200;
const LONGEST_ADDRESS = 4000;

const icons = preference<Record<string, unknown>>('browser-icons', {}, (stored) =>
  isRecord(stored) ? stored : undefined,
);

/** The picture itself is kept: showing a bookmark or the history tells no site anything. */
export function rememberIcon(url: string, icon: string): void {
  const host = hostOf(url);
  if (!icon || icon.length > LONGEST_ADDRESS || icons.get()[host] === icon) return;
  const others = Object.entries(icons.get()).filter(([other]) => other !== host);
  icons.set(Object.fromEntries([...others, [host, icon]].slice(-MOST_ICONS)));
}

/** The list of icons tells where the user has been. */
export function keepIconsOf(urls: string[]): void {
  const hosts = new Set(urls.map(hostOf));
  icons.set(Object.fromEntries(Object.entries(icons.get()).filter(([host]) => hosts.has(host))));
}

/** The icon that the site showed at its last visit, else a globe. */
export function SiteIcon({ url, size = 16 }: { url: string; size?: number }) {
  const icon = icons.use()[hostOf(url)];
  const [failed, setFailed] = useState('');
  if (typeof icon !== 'string' || !icon.startsWith('data:image/') || icon === failed)
    return <Globe className="web-icon" size={size} aria-hidden />;
  return (
    <img
      className="web-icon"
      src={icon}
      alt=""
      width={size}
      height={size}
      draggable={false}
      onError={() => setFailed(icon)}
    />
  );
}
