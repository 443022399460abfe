import type { Api } from '@lumivane/core/capabilities';
import { toPageAddress } from '@lumivane/runtime/page';
import { type Platform, setPageAddresses } from '@lumivane/ui/kit/platform';
import { desktopPlatform } from './desktop.ts';
import { phoneShell, webPlatform } from './web.ts';

interface PageGlobals {
  /** Set by the bridge of a window, or by the phone page. */
  kq?: Api;
  /** What the phone app offers its page; `true` previews the phone interface in a plain browser. */
  __phoneShell?: true | Partial<Platform>;
}

function choosePlatform({ kq, __phoneShell }: PageGlobals): Platform {
  if (kq) return desktopPlatform(kq);
  if (!__phoneShell) return webPlatform();
  return phoneShell(webPlatform(), __phoneShell === true ? {} : __phoneShell);
}

if ((globalThis as PageGlobals).kq) setPageAddresses(toPageAddress);

/** All that this page's interface can reach, fixed for the life of the page. */
export const platform: Platform = choosePlatform(globalThis as PageGlobals);
