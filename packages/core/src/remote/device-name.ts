import { tx } from '../i18n/index.ts';

interface Browser {
  userAgent: string;
  maxTouchPoints: number;
}

/** By what people know the device that a browser runs on; null where the browser doesn't tell. */
export function deviceName({ userAgent, maxTouchPoints }: Browser): string | null {
  if (/Android/i.test(userAgent)) {
    const model = /Android[^;)]*;\s*([^;)]+?)(?:\s+Build[^;)]*)?\)/i.exec(userAgent)?.[1];
    // Chrome says K for every model, to hide it.
    if (model && model !== 'K') return model;
    return /Mobile/.test(userAgent) ? tx('安卓手机') : tx('安卓平板');
  }
  // An iPad passes for a Mac, and no Mac has a touch screen.
  if (/iPad/.test(userAgent) || (/Macintosh/.test(userAgent) && maxTouchPoints > 1)) return 'iPad';
  return /iPhone/.test(userAgent) ? 'iPhone' : null;
}
