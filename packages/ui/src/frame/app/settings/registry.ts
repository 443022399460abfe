import type { ComponentType } from 'react';
import { useShallow } from 'zustand/react/shallow';
import type { AppState } from '../app-state.ts';
import { useAppStore } from '../app-store.ts';
import { isOffered, type Registered, registered } from '../feature-failures.ts';
import type { Icon } from '../views.ts';

export interface SettingsPageEntry {
  id: string;
  label: () => string;
  icon: Icon;
  /** Smaller comes first. */
  order: number;
}

export interface SettingsSection {
  /** The page it stands on. */
  page: string;
  id: string;
  component: ComponentType;
  /** Whether it is offered on this platform and in this state; always when left out. */
  when?: (app: AppState) => boolean;
  /** Smaller comes first; 0 when left out. */
  order?: number;
  /** Devices that may not approve see it greyed, and why. */
  approversOnly?: true;
}

/** One page in the list that a narrow window shows first. */
export interface SettingsRow {
  id: string;
  /** Rows of the same group that follow one another stand together. */
  group?: string;
  name: string;
  icon: Icon;
  open: () => void;
}

type Index = ComponentType<{ rows: SettingsRow[] }>;
let phoneIndex: Index | null = null;

/** Sets what lists the pages on a phone. */
export function setSettingsIndex(index: Index): void {
  phoneIndex = index;
}
export const settingsIndex = (): Index | null => phoneIndex;

const pages = new Map<string, SettingsPageEntry>();
const sections: Registered<SettingsSection>[] = [];

export function registerSettingsPage(page: SettingsPageEntry): void {
  pages.set(page.id, page);
}

export function registerSettingsSection(section: SettingsSection): void {
  sections.push(registered(section));
  sections.sort((a, b) => (a.order ?? 0) - (b.order ?? 0));
}

const offered = (app: AppState) => sections.filter((section) => isOffered(section, app));

/** The pages that have something on them. */
export const useSettingsPages = (): SettingsPageEntry[] =>
  useAppStore(
    useShallow((app) => {
      const filled = new Set(offered(app).map(({ page }) => page));
      return [...pages.values()].filter(({ id }) => filled.has(id)).sort((a, b) => a.order - b.order);
    }),
  );

export const useSettingsSections = (page: string | undefined): SettingsSection[] =>
  useAppStore(useShallow((app) => offered(app).filter((section) => section.page === page)));
