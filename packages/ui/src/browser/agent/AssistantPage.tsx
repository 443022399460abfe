/*
 * Shows the browser tab that one chat session owns inside the conversation, with a small header
 * above it. The tab is looked up in the shared tabs store, so the section disappears once the
 * session owns none. Enlarging activates that same tab and switches the app to browser mode, so no
 * second page is opened.
 */
import './agent.css';
import { tx } from '@lumivane/core/i18n';
import { Maximize2, X } from 'lucide-react';
import type { ChatViewProps } from '../../agents/chat-places/index.ts';
import { setAppMode } from '../../frame/app/index.ts';
import { IconButton } from '../../kit/controls/index.ts';
import { TabView } from '../tab-view/index.ts';
import { activateTab, leaveTabs, tabLabel, useTabs } from '../tabs/index.ts';
import { assistantTab } from './assistant.ts';

/** It stands in the conversation, so that the user sees a card and the page that it is about together. */
export default function AssistantPage({ sessionKey }: ChatViewProps) {
  // Passes on the state that the store hands to the selector, in place of assistantTab's default
  // argument.
  const tab = useTabs((state) => assistantTab(sessionKey, state));
  if (!tab) return null;
  const enlarge = () => {
    activateTab(tab.id);
    setAppMode('browser');
  };
  return (
    <section className="assistant-page" aria-label={tx('网页')}>
      <header>
        <span>{tabLabel(tab)}</span>
        <IconButton label={tx('在浏览器模式里打开')} onClick={enlarge}>
          <Maximize2 size={14} aria-hidden />
        </IconButton>
        <IconButton label={tx('关闭')} onClick={() => void leaveTabs(tab.id)}>
          <X size={14} aria-hidden />
        </IconButton>
      </header>
      <TabView key={tab.id} id={tab.id} />
    </section>
  );
}
