/*
 * Renders the browser tab that a pane tab names in arg, but only while chatKey owns it; the effect
 * has adoptBrowserTab settle that ownership after rendering.
 */
import { useEffect } from 'react';
import type { PaneTabProps } from '../../agents/pane-tabs/index.ts';
import { TabView } from '../tab-view/index.ts';
import { useTabs } from '../tabs/index.ts';
import { adoptBrowserTab } from './pane.ts';

export function PaneBrowser({ tab, chatKey }: PaneTabProps) {
  const own = useTabs(({ tabs }) => tabs.find(({ id, owner }) => id === tab.arg && owner === chatKey)?.id);
  useEffect(() => adoptBrowserTab(tab, chatKey), [tab, chatKey]);
  return own ? <TabView key={own} id={own} /> : null;
}
