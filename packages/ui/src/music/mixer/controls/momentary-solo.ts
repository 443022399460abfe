/*
 * Solos strips in the engine's preview between a press and its release, by pointer or by Enter.
 * `held` keeps the function that undoes the running press; the ways of letting go lead to
 * `release`, which may be called twice without harm.
 */
import { groupedWith, PROJECT_ROW } from '@lumivane/core/music';
import type { KeyboardEvent, MouseEvent, PointerEvent } from 'react';
import { useEffect, useRef } from 'react';
import { followDrag } from '../../../kit/drag/index.ts';
import { currentProject } from '../../session/index.ts';
import { isUngrouped } from './use-drag-value.ts';

/** Listens to one strip, and the others of its group, alone for as long as a button is held. Nothing is stored. */
export function useMomentarySolo(strip: string) {
  const held = useRef<(() => void) | null>(null);
  const release = () => {
    held.current?.();
    held.current = null;
  };
  const press = (ungrouped: boolean) => {
    const project = currentProject();
    // A second press while one is held would overwrite the function that ends the first.
    if (held.current || !project) return;
    const mixer = project.mirror.getRow('project', PROJECT_ROW)?.mixer ?? {};
    // Fixed at the press, so the same strips are let go even if the group changes meanwhile.
    const strips = [strip, ...(ungrouped ? [] : groupedWith(mixer, strip))];
    const listen = (solo: true | null) => {
      for (const id of strips) project.previewStrip(id, { solo }).catch(() => {});
    };
    listen(true);
    // A button or key let go in another window sends no event here.
    window.addEventListener('blur', release);
    held.current = () => {
      window.removeEventListener('blur', release);
      listen(null);
    };
  };
  const latest = useRef(release);
  latest.current = release;
  // Removing the button while it is held also ends the solo.
  useEffect(() => () => latest.current(), []);
  return {
    onPointerDown(event: PointerEvent<HTMLElement>) {
      if (event.button !== 0) return;
      press(isUngrouped(event));
      followDrag(event.nativeEvent, { element: event.currentTarget, done: release, cancel: release });
    },
    onBlur: release,
    onKeyDown(event: KeyboardEvent) {
      // A held key repeats; just its first press counts.
      if (event.key !== 'Enter' || event.repeat) return;
      event.preventDefault();
      press(false);
    },
    onKeyUp: (event: KeyboardEvent) => event.key === 'Enter' && release(),
    onContextMenu: (event: MouseEvent) => event.preventDefault(),
  };
}
