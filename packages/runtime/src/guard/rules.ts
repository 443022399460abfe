/** Where pages and their frames may go. Addresses are those the application writes. */

import { origins } from '../server/index.ts';

const stripped = (address: string) => address.replace(/[?#].*$/s, '');
const isBlank = (address: string) => /^about:(blank|srcdoc)$/i.test(address);
const isEditor = (address: string) => address.startsWith(`${origins.editor}/`);

/** A page stays itself: only its query and fragment may change. */
export const mainNavAllowed = (current: string, target: string): boolean =>
  current !== '' && stripped(current) === stripped(target);

/** Exactly the widget host beside the main page; a query or fragment could carry data out. */
function widgetHostAllowed(main: string, target: string): boolean {
  const host = URL.parse('widget-host.html', stripped(main));
  return host !== null && target === host.href;
}

const frameNavAllowed = (main: string, target: string): boolean =>
  /^kq-pv:/i.test(target) || isBlank(target) || widgetHostAllowed(main, target);

/** `chain` holds the frame's own address and those of its parents, without the main page. */
export function subFrameNavAllowed(main: string, chain: string[], target: string): boolean {
  // The code editor shows its extensions' views in frames of its own.
  if (chain.slice(1).some(isEditor)) return isEditor(target) || isBlank(target) || /^(https|blob):/.test(target);
  if (isEditor(target)) return chain.length === 1 && chain.every((own) => isBlank(own) || isEditor(own));
  const inWidget = chain.some((address) => widgetHostAllowed(main, stripped(address)));
  return inWidget ? isBlank(target) || widgetHostAllowed(main, target) : frameNavAllowed(main, target);
}
