/*
 * Hooks the assistant into the app as the module loads: an inspector view, a bar button, the
 * handler for questions from the reader, and the card tools. The pane, the chat code and the tool
 * runner are imported on demand.
 */
import { tx } from '@lumivane/core/i18n';
import { Sparkles } from 'lucide-react';
import { type AppState, registerView, useAppStore } from '../../frame/app/index.ts';
import { lazy, PaneWaiting } from '../../kit/controls/index.ts';
import { registerAssistant } from '../../library/reading/index.ts';
import { registerPageTools } from '../page-tools/index.ts';
import { AssistantButton } from './AssistantButton.tsx';

const when = ({ mode, screen, platform }: AppState) =>
  mode === 'reading' && screen === 'set' && platform?.agent !== undefined;
const label = () => tx('AI 助手');

registerView('inspector', {
  id: 'ai',
  label,
  icon: Sparkles,
  component: lazy(() => import('./pane/AssistantPane.tsx'), PaneWaiting),
  when,
  order: 10,
});
registerView('bar', { id: 'assistant', label, component: AssistantButton, when, order: 10 });
registerAssistant(async (subject) => (await import('./pane/chats.ts')).askAbout(subject));
registerPageTools(
  /^(read_page|search_source|search_cards|read_cards|view_map|create_card|update_card|move_node|delete_node)$/,
  async (call) => {
    // The tool waits for this to finish. Without a vault the call goes on to runCardTool all the
    // same.
    await useAppStore.getState().vault?.read();
    return (await import('./tools/run.ts')).runCardTool(call);
  },
);
