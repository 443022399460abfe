import type { KeyboardEvent, MouseEvent, PointerEvent } from 'react';
import { useEffect, useRef } from 'react';
import { followDrag } from '../../canvas/index.ts';
import { currentProject } from '../../session/index.ts';

/** Listens to one strip alone for as long as a button is held. Nothing is stored. */
export function useMomentarySolo(strip: string) {
  const held = useRef<(() => void) | null>(null);
  const release = () => {
    held.current?.();
    held.current = null;
  };
  const press = () => {
    const project = currentProject();
    if (held.current || !project) return;
    project.previewStrip(strip, { solo: true }).catch(() => {});
    window.addEventListener('blur', release);
    held.current = () => {
      window.removeEventListener('blur', release);
      project.previewStrip(strip, { solo: null }).catch(() => {});
    };
  };
  const latest = useRef(release);
  latest.current = release;
  useEffect(() => () => latest.current(), []);
  return {
    onPointerDown(event: PointerEvent<HTMLElement>) {
      if (event.button !== 0) return;
      press();
      followDrag(event.nativeEvent, { element: event.currentTarget, done: release, cancel: release });
    },
    onBlur: release,
    onKeyDown(event: KeyboardEvent) {
      if (event.key !== 'Enter' || event.repeat) return;
      event.preventDefault();
      press();
    },
    onKeyUp: (event: KeyboardEvent) => event.key === 'Enter' && release(),
    onContextMenu: (event: MouseEvent) => event.preventDefault(),
  };
}
