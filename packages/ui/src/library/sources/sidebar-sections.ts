import type { ComponentType } from 'react';

/** What another feature shows below a set's sources. */
export interface SidebarSection {
  id: string;
  /** Names it in the message when it fails. */
  label: () => string;
  component: ComponentType<{ set: string }>;
}

export const sidebarSections: SidebarSection[] = [];

export function registerSidebarSection(section: SidebarSection): void {
  sidebarSections.push(section);
}
