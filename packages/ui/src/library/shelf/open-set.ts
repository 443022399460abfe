/*
 * Opens a set from a click, passing the native event to `swallowSecondClick` before the store
 * switches.
 */
import type { MouseEvent } from 'react';
import { useAppStore } from '../../frame/app/index.ts';
import { swallowSecondClick } from '../../kit/controls/index.ts';

export function openClickedSet(set: string, event: MouseEvent): void {
  swallowSecondClick(event.nativeEvent);
  useAppStore.getState().openSet(set);
}
