// What stands in the frame and in the chat before anything of the browser is loaded.
import { tx } from '@lumivane/core/i18n';
import { Sparkles } from 'lucide-react';
import { BROWSER_CHAT_TAB, type ChatViewProps } from '../../agents/chat-places/index.ts';
import { useAppStore } from '../../frame/app/index.ts';
import { IconButton, lazy } from '../../kit/controls/index.ts';
import { useAssistantPages } from './shown-pages.ts';

/**
 * Imported on first render, so that the page's code and styles load only once a conversation shows
 * its page.
 */
const AssistantPage = lazy(() => import('./AssistantPage.tsx'));

/**
 * A session whose flag was never set reads as undefined and renders nothing.
 */
export function AssistantPagePlace({ sessionKey }: ChatViewProps) {
  const shows = useAssistantPages((pages) => pages[sessionKey]);
  return shows ? <AssistantPage sessionKey={sessionKey} /> : null;
}

/**
 * Counts as open only if the inspector is open on this very tab. With the inspector open on
 * another tab, a click therefore switches tabs instead of closing it.
 */
export function ChatButton() {
  const open = useAppStore((app) => app.inspectorOpen && app.inspectorTab === BROWSER_CHAT_TAB);
  return (
    <IconButton
      label={tx('问 Zarize')}
      className={open ? 'on' : undefined}
      aria-pressed={open}
      onClick={() => useAppStore.getState().patch({ inspectorOpen: !open, inspectorTab: BROWSER_CHAT_TAB })}
    >
      <Sparkles size={16} aria-hidden />
    </IconButton>
  );
}
