import type { ComponentType } from 'react';

/** The parts of an open set's screen. Each comes from its own feature, loaded on first use. */
export type SetPane = 'source' | 'map' | 'note';

const panes = new Map<SetPane, ComponentType>();

export function registerSetPane(pane: SetPane, component: ComponentType): void {
  panes.set(pane, component);
}

export const setPane = (pane: SetPane): ComponentType | undefined => panes.get(pane);
