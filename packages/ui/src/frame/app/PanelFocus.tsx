import { type RefObject, useEffect } from 'react';
import { useFocusInside } from '../../kit/controls/index.ts';

/** In a panel that lies over the page: leads the keyboard into it and keeps it there, and gives the focus back after. */
export function PanelFocus({ panel }: { panel: RefObject<HTMLElement | null> }) {
  useEffect(() => {
    // The panel itself, so that a screen reader says its name.
    if (!panel.current?.contains(document.activeElement)) panel.current?.focus({ preventScroll: true });
  }, [panel]);
  useFocusInside(panel);
  return null;
}
