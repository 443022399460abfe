/*
 * Tells the app frame about this mode when the module is imported: its views, settings pages and
 * their sections. Components are imported lazily, so registering doesn't load their code. The
 * `when` conditions are functions of the app state, which lets the frame judge them anew as the
 * platform, mode or vault changes.
 */
import { tx } from '@lumivane/core/i18n';
import { FolderCog, MessagesSquare } from 'lucide-react';
import {
  type AppState,
  loadView,
  registerMode,
  registerSettingsPage,
  registerSettingsSection,
  registerStartStep,
  registerView,
} from '../../frame/app/index.ts';
import { isPhoneBrowser, lazy, PaneWaiting } from '../../kit/controls/index.ts';
import { isPhoneApp } from '../../kit/platform/index.ts';

const hasAgent = ({ platform }: AppState) => platform?.agent !== undefined;
/**
 * Stricter than the condition of the mode itself: a phone app without an agent may offer the mode,
 * yet these views stay out.
 */
const inZarize = (app: AppState) => app.mode === 'zarize' && app.vault !== null && hasAgent(app);

/** On a phone the composer shows before what messages need. */
async function loadScreen() {
  const { loadMessages, ZarizeScreen } = await import('./index.ts');
  if (!isPhoneBrowser()) await loadMessages();
  return { default: ZarizeScreen };
}

registerMode({
  id: 'zarize',
  label: () => 'Zarize',
  icon: MessagesSquare,
  // The phone app shows the conversations of its computer there.
  when: (app) => hasAgent(app) || isPhoneApp(app.platform),
  writes: () => 'message',
});
registerView('main', {
  id: 'zarize',
  label: () => 'Zarize',
  component: lazy(loadScreen, PaneWaiting),
  when: inZarize,
  prepare: async () => (await import('./index.ts')).prepareChats(),
});
registerView('sidebar', {
  id: 'zarize',
  label: () => tx('对话列表'),
  component: lazy(async () => ({ default: (await import('./index.ts')).ChatSidebar })),
  when: inZarize,
});

// The first switch to the mode then takes no longer than the next ones. A phone may pay for each file.
registerStartStep('later', ({ agent, viaRemote }) => {
  // Runs only with an agent that isn't reached remotely. Nothing waits for the preload, and its
  // failure is swallowed so that it doesn't become an unhandled rejection.
  if (agent && !viaRemote) loadView('main', 'zarize').catch(() => {});
  return undefined;
});

registerView('layer', {
  id: 'computer-folders',
  label: () => tx('选择电脑上的项目文件夹'),
  component: lazy(async () => ({ default: (await import('./ComputerFolders.tsx')).ComputerFolders })),
  when: ({ platform }) => platform?.viaRemote !== undefined,
});

registerSettingsPage({ id: 'zarize', label: () => 'Zarize', icon: MessagesSquare, order: 14 });
registerSettingsPage({ id: 'workspace', label: () => tx('工作区与工具'), icon: FolderCog, order: 16 });

/**
 * `name` serves as both the export to load and the id of the section, so renaming an export
 * changes the id too. The keyof type turns a misspelt name into a compile error.
 */
function section(page: string, name: keyof typeof import('./settings/sections.ts'), order: number): void {
  const component = lazy(async () => ({ default: (await import('./settings/sections.ts'))[name] }));
  registerSettingsSection({ page, id: name, component, order, when: hasAgent });
}

section('zarize', 'ZarizePermsSection', 0);
section('zarize', 'SandboxSection', 10);
section('zarize', 'ChatDisplaySection', 20);
section('zarize', 'BareProfileSection', 30);
section('workspace', 'AiWorkspaceSection', 0);
