// The reading assistant has one page. It is a tab of the browser, where the user can also see it at full size.
import { type BrowserTab, loadInTab, openTab, useTabs } from '../tabs/index.ts';
import { useAssistantPages } from './shown-pages.ts';

export const assistantTab = (key: string, { tabs } = useTabs.getState()): BrowserTab | undefined =>
  tabs.findLast(({ owner }) => owner === key);

export const showAssistantPage = (key: string, shows = true): void => useAssistantPages.setState({ [key]: shows });

/** Gives the tab's id. */
export async function openAssistantPage(key: string, url: string): Promise<string> {
  const tab = assistantTab(key);
  showAssistantPage(key);
  if (!tab) return openTab(url, { owner: key, ai: key, background: true });
  await loadInTab(tab.id, url);
  return tab.id;
}
