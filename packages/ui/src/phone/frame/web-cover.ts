import { useEffect, useState } from 'react';

/** Where panels take the whole width, and where they lie over the page. */
const PANEL_FILLS = '(max-width: 760px)';
const PANEL_OVERLAPS = '(max-width: 760px)';

const MODAL = '.modal-backdrop, .menu-backdrop, .settings-backdrop, .practice, .image-viewer';

const isVisible = (element: Element): boolean => element.checkVisibility?.({ opacityProperty: true }) ?? true;
const visible = (selector: string): Element[] => [...document.querySelectorAll(selector)].filter(isVisible);

/** How much of the phone's native web pane the page's own panels cover. */
export function phoneWebCover(element: Element): 'full' | 'strip' | undefined {
  if (!document.documentElement.classList.contains('mobile')) return undefined;
  const app = element.closest('.browser-main')?.closest('.app');
  const holds = (child: string) => app?.querySelector(`:scope > ${child}`) != null;
  if (matchMedia(PANEL_FILLS).matches && holds('.browser-ai')) return 'full';
  if (matchMedia(PANEL_OVERLAPS).matches && holds('.sb-scrim:not(.insp-scrim)')) return 'strip';
  return undefined;
}

export interface OverlayGeometry {
  modal: boolean;
  inspScrim: boolean;
  /** What the panels beside the page cover together. */
  drawer: { left: number; top: number; right: number; bottom: number } | null;
}

/** What lies over the native pane, which the page can't cover by itself. */
export function overlayGeometry(): OverlayGeometry {
  const boxes = visible('.inspector:not(.hidden), .browser-ai')
    .filter((element) => ['absolute', 'fixed'].includes(getComputedStyle(element).position))
    .map((element) => element.getBoundingClientRect());
  return {
    modal: visible(MODAL).length > 0,
    inspScrim: visible('.insp-scrim').length > 0,
    drawer:
      boxes.length === 0
        ? null
        : {
            left: Math.min(...boxes.map(({ left }) => left)),
            top: Math.min(...boxes.map(({ top }) => top)),
            right: Math.max(...boxes.map(({ right }) => right)),
            bottom: Math.max(...boxes.map(({ bottom }) => bottom)),
          },
  };
}

/** Whether a dialog, a menu or a drawer of the page is open, which the native pane would hide. */
export function useOverlay(): boolean {
  const [isOpen, setOpen] = useState(false);
  useEffect(() => {
    const look = () => {
      const { modal, inspScrim, drawer } = overlayGeometry();
      setOpen(modal || inspScrim || drawer !== null);
    };
    const observer = new MutationObserver(look);
    observer.observe(document.body, { childList: true, subtree: true, attributeFilter: ['class'] });
    look();
    return () => observer.disconnect();
  }, []);
  return isOpen;
}
