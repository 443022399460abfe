/*
 * Puts the tab strip above the active tab's view, and starts the browser and its key handling when
 * mounted.
 */
import './mode.css';
import { useEffect } from 'react';
import { TabView } from '../tab-view/index.ts';
import { useTabs } from '../tabs/index.ts';
import { takeUsualKeys } from './keys.ts';
import { startBrowser } from './start.ts';
import { TabStrip } from './TabStrip.tsx';

export function BrowserScreen() {
  const id = useTabs(({ active }) => active);
  useEffect(startBrowser, []);
  useEffect(takeUsualKeys, []);
  // A card that waits for an answer leaves the strip and the toolbar free.
  useEffect(() => {
    // Set on the root element, outside this component's own tree, so it has to be removed when the
    // screen goes.
    const { style } = document.documentElement;
    style.setProperty('--docks-below', '3');
    return () => void style.removeProperty('--docks-below');
  }, []);
  return (
    <div className="web-screen">
      <TabStrip />
      <TabView id={id} />
    </div>
  );
}
