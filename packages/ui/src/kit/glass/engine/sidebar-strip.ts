import { isNarrow } from '../../appearance/index.ts';
import { create, px } from '../motion/index.ts';
import { isFullLens } from './level.ts';

/** Lets the colours of the content bleed into the sidebar. Gives the pass that places the strip, or takes it away. */
export function installSidebarStrip(signal: AbortSignal): () => void {
  const strip = create('div', 'lg-bleed');
  const sizes = new ResizeObserver(([entry]) => {
    strip.style.left = px(entry!.target.getBoundingClientRect().right);
  });
  let followed: Element | null = null;

  function updateSidebarBleed(): void {
    const isWanted = !signal.aborted && isFullLens() && !isNarrow();
    const sidebar = isWanted ? document.querySelector('.app:not(:has(.mu-main, .composer)) > .sidebar') : null;
    if (sidebar === followed) return;
    followed = sidebar;
    sizes.disconnect();
    strip.remove();
    if (!sidebar) return;
    sidebar.parentElement!.append(strip);
    sizes.observe(sidebar);
  }
  signal.addEventListener('abort', updateSidebarBleed);
  return updateSidebarBleed;
}
