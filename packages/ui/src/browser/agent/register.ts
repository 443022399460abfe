/*
 * Registers the browser's parts with the chat, the side pane and the frame as soon as this module
 * is imported. The larger code stays behind load, which page tools, pane tabs and page requests
 * share, and which links the panes before it hands the module over. Callbacks that must answer at
 * once, such as label and exists, use what is loaded so far and fall back to a default.
 */
import { tx } from '@lumivane/core/i18n';
import { Globe, MessagesSquare } from 'lucide-react';
import {
  BROWSER_CHAT_TAB,
  registerChatView,
  registerDraftContext,
  setSiteIcon,
} from '../../agents/chat-places/index.ts';
import { registerPageTools } from '../../agents/page-tools/index.ts';
import { openPaneTab, registerPaneTabKind } from '../../agents/pane-tabs/index.ts';
import {
  type AppState,
  cleanErrorText,
  handlePageRequests,
  loadView,
  registerView,
  useAppStore,
} from '../../frame/app/index.ts';
import { lazy, PaneWaiting } from '../../kit/controls/index.ts';
import { AssistantPagePlace, ChatButton } from './places.tsx';

const app = useAppStore.getState;
const hasBrowser = () => app().platform?.guests !== undefined;
const showError = (error: unknown) => app().showToast(cleanErrorText(error));

let loaded: typeof import('./index.ts') | undefined;

/**
 * Later calls reuse the module; linkPanes then only assigns its hooks again.
 */
async function load() {
  loaded ??= await import('./index.ts');
  loaded.linkPanes();
  return loaded;
}

registerPageTools(/^__browser_/, async (call) => (await load()).browserToolOp(call));

registerPaneTabKind({
  kind: 'browser',
  icon: Globe,
  label: (tab) => loaded?.browserTabLabel(tab) || tx('浏览器'),
  // Until the module is loaded, a tab counts as existing, so that it isn't reported as gone merely
  // because nobody could look it up.
  exists: (tab) => loaded?.browserTabExists(tab) ?? true,
  subscribe(changed) {
    // The stop function must be returned at once, but following starts only after the load.
    // Stopping waits for the same promise, so it also works when it is called early.
    const following = load().then(({ followTabs }) => followTabs(changed), showError);
    return () => void following.then((stop) => stop?.());
  },
  onClose: async (tab, chatKey) => (await load()).closeOwnedTab(tab, chatKey),
  view: lazy(async () => ({ default: (await load()).PaneBrowser }), PaneWaiting),
  start: {
    label: () => tx('浏览器'),
    note: () => tx('和 AI 看同一个网页'),
    order: 20,
    when: hasBrowser,
    run: (chatKey) => openPaneTab({ kind: 'browser', chatKey }),
  },
});

// The target is an address; without one, the conversation's own page shows.
handlePageRequests(({ kind, target, conversation }) => {
  // False tells that the request was not taken here. True is returned before the page shows, so a
  // later failure can only appear as a toast.
  if (kind !== 'browser' || !conversation || !hasBrowser()) return false;
  load()
    .then(({ showBeside }) => showBeside(conversation, typeof target === 'string' ? target : undefined))
    .catch(showError);
  return true;
});

setSiteIcon(lazy(async () => ({ default: (await import('../addresses/index.ts')).SiteIcon })));
registerChatView('bar', { id: 'assistant-page', component: AssistantPagePlace });

const canChat = ({ mode, vault, platform }: AppState) =>
  mode === 'browser' && vault !== null && Boolean(platform?.agent);

registerView('bar', { id: BROWSER_CHAT_TAB, label: () => 'Zarize', component: ChatButton, when: canChat, order: 10 });
registerView('inspector', {
  id: BROWSER_CHAT_TAB,
  label: () => 'Zarize',
  icon: MessagesSquare,
  component: lazy(async () => {
    await loadView('main', 'zarize');
    return import('./BrowserChat.tsx');
  }, PaneWaiting),
  when: (state) => canChat(state) && state.inspectorTab === BROWSER_CHAT_TAB,
});
// Outside browser mode the tabs module isn't even imported.
registerDraftContext((key) =>
  app().mode === 'browser' ? import('../tabs/index.ts').then(({ browserContext }) => browserContext(key)) : undefined,
);
