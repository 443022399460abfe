import type { SetKey } from '@lumivane/core/formats';
import type { MouseEvent } from 'react';
import { create } from 'zustand';

interface OpenMenu {
  key: SetKey;
  x: number;
  y: number;
}

/** The item menu that is open on the shelf. */
export const useItemMenu = create<{ menu: OpenMenu | null }>()(() => ({ menu: null }));

const openItemMenu = (key: SetKey, x: number, y: number): void => useItemMenu.setState({ menu: { key, x, y } });

/** For `onContextMenu`. */
export const itemMenuAtPointer = (key: SetKey) => (event: MouseEvent) => {
  event.preventDefault();
  event.stopPropagation();
  openItemMenu(key, event.clientX, event.clientY);
};

/** For a button that opens the menu of the tile it stands on. */
export const itemMenuAtButton = (key: SetKey) => (event: MouseEvent) => {
  event.stopPropagation();
  const { right, bottom } = event.currentTarget.getBoundingClientRect();
  openItemMenu(key, right - 200, bottom + 4);
};
