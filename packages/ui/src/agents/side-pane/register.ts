/*
 * Hooks the side pane and its header buttons into the chat, with their code behind dynamic imports
 * so that it isn't loaded at startup.
 */
import { lazy } from '../../kit/controls/index.ts';
import { registerChatView, setChatSidePane } from '../chat-places/index.ts';

async function installed() {
  const pane = await import('./index.ts');
  pane.installSidePane();
  return pane;
}

setChatSidePane({
  component: lazy(async () => ({ default: (await installed()).SidePane })),
  // Loads only the notes code; the pane isn't installed for it.
  notesAsContext: async (notes) => (await import('./notes/context.ts')).notesAsContext(notes),
});
registerChatView('header', {
  id: 'side-pane',
  component: lazy(async () => ({ default: (await installed()).PaneButtons })),
});
