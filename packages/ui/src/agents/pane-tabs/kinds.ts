import type { ComponentType, ReactNode } from 'react';
import { create } from 'zustand';
import type { Icon } from '../../frame/app/index.ts';
import type { Writing } from '../../kit/controls/index.ts';
import type { PaneTab } from './types.ts';

export interface PaneTabProps {
  tab: PaneTab;
  chatKey: string;
  /** A kept tab stays mounted while others show. */
  hidden: boolean;
}

export interface PaneTabKind {
  kind: string;
  icon: Icon;
  /** Stands in place of `icon` where it gives something. */
  iconOf?: (tab: PaneTab) => ReactNode;
  label: (tab: PaneTab, project: string | undefined) => string;
  /** Tells when `label` or `exists` may answer otherwise. */
  subscribe?: (changed: () => void) => () => void;
  /** Fills the pane below the tabs, as a flex column. */
  view: ComponentType<PaneTabProps>;
  /** Which text field a tab that opens takes the focus into, if any. */
  writes?: Writing;
  /** How many tabs with an `arg` stay mounted while others show. */
  keep?: number;
  /** Narrows `keep` to some tabs. */
  keeps?: (tab: PaneTab) => boolean;
  /** Kept tabs go as soon as another conversation shows. */
  onlyInCurrentChat?: boolean;
  /** False closes the tab: what it showed is gone. Also asked of tabs that come back after a restart. */
  exists?: (tab: PaneTab) => boolean;
  /** The new `arg` of what has been renamed or moved; the tab follows it. */
  movedTo?: (tab: PaneTab) => string | undefined;
  /** After the user has closed the tab or its conversation was deleted. A rejection is shown. */
  onClose?: (tab: PaneTab, chatKey: string) => unknown;
  /** Its tile on the new-tab page. `run` opens a tab, which takes that page's place; a rejection is shown. */
  start?: {
    label: () => string;
    note: () => string;
    order: number;
    when?: (chatKey: string) => boolean;
    run: (chatKey: string) => unknown;
  };
  /** Lists, below the tiles, what of this kind can be opened again. */
  recent?: ComponentType<{ chatKey: string }>;
}

export interface OverviewSection {
  id: string;
  /** Context 0, to-dos 10, tasks 20, changes 30, outputs 40, sources 50. */
  order: number;
  /** Renders nothing without content. */
  component: ComponentType<{ chatKey: string }>;
}

export const usePaneKinds = create<{ kinds: Record<string, PaneTabKind>; sections: OverviewSection[] }>(() => ({
  kinds: {},
  sections: [],
}));

export const registerPaneTabKind = (entry: PaneTabKind): void =>
  usePaneKinds.setState(({ kinds }) => ({ kinds: { ...kinds, [entry.kind]: entry } }));

export const registerOverviewSection = (section: OverviewSection): void =>
  usePaneKinds.setState(({ sections }) => ({ sections: [...sections, section].sort((a, b) => a.order - b.order) }));

export const paneTabKind = ({ kind }: Pick<PaneTab, 'kind'>): PaneTabKind | undefined =>
  usePaneKinds.getState().kinds[kind];

export const paneTabLabel = (tab: PaneTab, project?: string): string =>
  paneTabKind(tab)?.label(tab, project) ?? tab.title ?? '';
