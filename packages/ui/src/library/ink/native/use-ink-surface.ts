import { type RefObject, useEffect, useRef } from 'react';
import { useAppStore } from '../../../frame/app/index.ts';
import { installInkLayer } from './events.ts';
import { addSurface, refresh, type SurfaceOptions } from './surfaces.ts';

/** Lets a tablet's native pencil surface draw over the element while it shows. Does nothing elsewhere. */
export function useInkSurface(
  element: RefObject<HTMLElement | null>,
  kind: string,
  options: SurfaceOptions = {},
): void {
  const pencil = useAppStore((app) => app.platform?.pencil);
  const latest = useRef(options);
  latest.current = options;
  useEffect(() => {
    if (!pencil || !element.current) return;
    installInkLayer();
    return addSurface(element.current, kind, () => latest.current);
  }, [pencil, element, kind]);
  useEffect(refresh);
}
