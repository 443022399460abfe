/*
 * Registers the coding features with the app as a side effect of being imported: pane tabs for a
 * terminal and an editor, a layer for adding projects, two chat views and two settings sections.
 * Components are loaded through `lazy`, and the modules that closing a tab needs are imported only
 * then. The `when` conditions decide from the app state what can be offered.
 */
import { tx } from '@lumivane/core/i18n';
import { Code, SquareTerminal } from 'lucide-react';
import { type AppState, registerSettingsSection, registerView, useAppStore } from '../../frame/app/index.ts';
import { lazy, PaneWaiting } from '../../kit/controls/index.ts';
import { registerChatView } from '../chat-places/index.ts';
import { openPaneTab, registerPaneTabKind, usePaneStore } from '../pane-tabs/index.ts';
import { newTerminalKey, terminalLabel } from './terminal/keys.ts';

const app = useAppStore.getState;
const hasAgent = ({ platform }: AppState) => platform?.agent !== undefined;

registerPaneTabKind({
  kind: 'terminal',
  icon: SquareTerminal,
  label: terminalLabel,
  view: lazy(() => import('./terminal/TerminalPane.tsx'), PaneWaiting),
  writes: 'terminal',
  recent: lazy(() => import('./terminal/LeftTerminals.tsx')),
  // The same fallback as in the terminal pane: a tab without `arg` has its shell under the chat's
  // key.
  onClose: async ({ arg }, chatKey) => (await import('./terminal/emulators.ts')).closeTerminal(arg ?? chatKey),
  start: {
    label: () => tx('终端'),
    note: () => tx('在项目文件夹里运行命令'),
    order: 10,
    when: () => app().platform?.terminal !== undefined,
    // The key is new at each start, so this opens another shell instead of attaching to a running
    // one.
    run: (chatKey) => openPaneTab({ kind: 'terminal', arg: newTerminalKey(chatKey), chatKey }),
  },
});

registerPaneTabKind({
  kind: 'editor',
  icon: Code,
  label: () => 'VS Code',
  view: lazy(() => import('./editor/CodingView.tsx'), PaneWaiting),
  keep: 3,
  onClose: async ({ id }) => (await import('./editor/frames.ts')).dropFrame(id),
  start: {
    label: () => 'VS Code',
    note: () => tx('在编辑器里打开项目'),
    order: 15,
    when: () => app().codingOn && app().platform?.coding !== undefined,
    async run(chatKey) {
      // The status is asked for only when the pane store has no project. If that gives no folder
      // either, the tab gets an empty `arg`.
      const folder = usePaneStore.getState().project ?? (await app().platform?.coding?.status())?.folder;
      openPaneTab({ kind: 'editor', arg: folder ?? '', chatKey });
    },
  },
});

registerView('layer', {
  id: 'projects',
  label: () => tx('添加项目'),
  component: lazy(() => import('./projects/ProjectLayer.tsx')),
  when: (now) => now.mode === 'zarize' && now.vault !== null && hasAgent(now),
});
registerChatView('bar', { id: 'clone', component: lazy(() => import('./projects/CloneBanner.tsx')) });
registerChatView('control', { id: 'branch', component: lazy(() => import('./projects/BranchLabel.tsx')) });

registerSettingsSection({
  page: 'workspace',
  id: 'ProjectsRootRow',
  order: 4,
  approversOnly: true,
  component: lazy(async () => ({ default: (await import('./projects/settings.tsx')).ProjectsRootRow })),
  when: hasAgent,
});
registerSettingsSection({
  page: 'workspace',
  id: 'GitSection',
  order: 6,
  component: lazy(async () => ({ default: (await import('./projects/settings.tsx')).GitSection })),
  // Through a remote connection the whole section is left out, while the row for the projects
  // folder stays and loses only its button.
  when: (now) => hasAgent(now) && !now.platform?.viaRemote,
});
