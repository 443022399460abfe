/*
 * Connects the side pane to the conversations, the keyboard and the project's files.
 * installSidePane first gives the pane its host callbacks, then registers tab kinds, overview
 * sections and openers, and last subscribes to chat events. From then on each change of the chat
 * store copies the active conversation and its project into the pane store, and the shortcuts read
 * the conversation from there to know whose pane to toggle.
 */
import { takeKey, useAppStore } from '../../frame/app/index.ts';
import { hasOpenLayer } from '../../kit/controls/index.ts';
import { matchShortcut } from '../../kit/shortcuts/index.ts';
import { onAgentFiles, onChatDeleted, onTurnEnd, sessionOf, useChatStore, VIBE } from '../chat/index.ts';
import { endPaneTurn, forgetPane, registerOverviewSection, setPaneHost, usePaneStore } from '../pane-tabs/index.ts';
import { previewAgentFile } from './files/agent-files.ts';
import { watchProjectChanges } from './files/changes.ts';
import { registerOwnKinds } from './kinds.tsx';
import { registerOpeners } from './open.ts';
import { ChangesSection } from './overview/ChangesSection.tsx';
import { ContextRow, OutputsSection, SourcesSection, TasksSection, TodosSection } from './overview/sections.tsx';
import { togglePane } from './PaneButtons.tsx';

let installed = false;

function followActiveChat(): void {
  const chat = useChatStore.getState().active[VIBE];
  const { project } = sessionOf(chat ?? '');
  const known = usePaneStore.getState();
  // The chat store also reports changes that leave the conversation and project as they were;
  // writing only on a difference spares the pane's subscribers those.
  if (known.chat !== chat || known.project !== project) usePaneStore.setState({ chat, project });
}

function toggleByKey(shows: 'overview' | 'tabs'): boolean {
  const { chat } = usePaneStore.getState();
  // False tells the caller that nothing was toggled, so onKey leaves the event's default action
  // alone.
  if (!chat || useAppStore.getState().mode !== 'zarize') return false;
  togglePane(chat, shows);
  return true;
}

function onKey(event: KeyboardEvent): void {
  const shows = matchShortcut(event, 'inspector') ? 'tabs' : matchShortcut(event, 'panel.overview') && 'overview';
  if (shows && !event.isComposing && !hasOpenLayer() && toggleByKey(shows)) event.preventDefault();
}

/** The width of Zarize's screen, in pixels, up to which the style sheet lays the pane over the conversation. */
const COVERS = 720;

/** Joins the pane to the conversations, once per window. */
export function installSidePane(): void {
  if (installed) return;
  installed = true;
  setPaneHost({
    // A side chat shares its parent's pane; a conversation that is no side chat, or has no parent,
    // owns its own.
    ownerOf: (key) => (sessionOf(key).side && sessionOf(key).parent) || key,
    isRunning: (key) => sessionOf(key).running,
    coversChat: () => (document.querySelector('.zarize')?.clientWidth || innerWidth) <= COVERS,
  });
  registerOwnKinds();
  const sections = { ContextRow, TodosSection, TasksSection, ChangesSection, OutputsSection, SourcesSection };
  for (const [index, [id, component]] of Object.entries(sections).entries()) {
    registerOverviewSection({ id, order: index * 10, component });
  }
  registerOpeners();
  watchProjectChanges();
  onAgentFiles(previewAgentFile);
  onTurnEnd(endPaneTurn);
  onChatDeleted(forgetPane);
  takeKey('inspector', () => toggleByKey('tabs'));
  // Before the composer, which keeps its keys to itself.
  window.addEventListener('keydown', onKey, true);
  useChatStore.subscribe(followActiveChat);
  // A subscription reports only later changes, so the conversation that is already active is taken
  // over by hand.
  followActiveChat();
}
