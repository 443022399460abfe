// Loading it settles the interface language, and later modules may compute texts while they load.
import './beginning/index.ts';
// It notes every handler that is registered after it, for phones.
import './remote/index.ts';

import { mayRestart, registerBackground, trayRowsChanged } from './background/index.ts';
import { reportUnanswered } from './capabilities/index.ts';
import { registerLanguage, rereadLanguage } from './language/index.ts';
import { keepAliveBoot } from './relaunch/index.ts';
import { startUp } from './startup/index.ts';
import { createWindow, registerWindows } from './windows/index.ts';

/** Features in the order in which they register. Their entries load while the browser starts. */
await startUp({
  early: [
    { name: 'windows', load: async () => registerWindows },
    { name: 'library', load: async () => (await import('./library/index.ts')).registerLibrary },
    { name: 'import dialog', load: async () => (await import('./media/index.ts')).registerImportDialog },
    { name: 'quick open', load: async () => (await import('./quick-open/index.ts')).registerQuickOpen },
    { name: 'language', load: async () => () => registerLanguage(trayRowsChanged, mayRestart) },
    { name: 'keep-alive', load: async () => keepAliveBoot },
  ],
  whenReady: [
    { name: 'language', load: async () => rereadLanguage },
    { name: 'user guide', load: async () => (await import('./user-guide/index.ts')).ensureGuide },
    { name: 'AI core', load: async () => (await import('./models/index.ts')).registerAi },
    { name: 'local models', load: async () => (await import('./local-models/index.ts')).registerLocalModels },
    { name: 'permission guard', load: async () => (await import('./guard/register.ts')).registerGuard },
    { name: 'agent sessions', load: async () => (await import('./agent/index.ts')).registerAgent },
    { name: 'open chats', load: async () => (await import('./open-chats/index.ts')).registerOpenChats },
    { name: 'chat list', load: async () => (await import('./chat-list/index.ts')).registerChatList },
    { name: 'agent hub', load: async () => (await import('./corvash/index.ts')).registerCorvash },
    { name: 'shell icons', load: async () => (await import('./shell-icons/index.ts')).registerShellIcons },
    { name: 'card fonts', load: async () => (await import('./card-fonts/index.ts')).registerCardFonts },
    { name: 'device', load: async () => (await import('./device/index.ts')).registerDevice },
    { name: 'schedules', load: async () => (await import('./schedules/index.ts')).registerSchedules },
    { name: 'AI workspace', load: async () => (await import('./workspace/index.ts')).registerWorkspace },
    { name: 'code editor', load: async () => (await import('./coding/index.ts')).registerCoding },
    { name: 'TeX', load: async () => (await import('./tex/index.ts')).registerTex },
    { name: 'notebook kernels', load: async () => (await import('./kernel/index.ts')).registerKernel },
    { name: 'terminal', load: async () => (await import('./terminal/index.ts')).registerTerminal },
    { name: 'export', load: async () => (await import('./exporting/index.ts')).registerExport },
    { name: 'MCP connectors', load: async () => (await import('./connectors/index.ts')).registerMcp },
    { name: 'Notion import', load: async () => (await import('./notion-import/index.ts')).registerNotionImport },
    { name: 'updater', load: async () => (await import('./updates/index.ts')).registerUpdates },
    { name: 'backup', load: async () => (await import('./backup/index.ts')).registerBackup },
    { name: 'sync', load: async () => (await import('./sync/index.ts')).registerSync },
    { name: 'browser', load: async () => (await import('./browser/index.ts')).registerBrowser },
    { name: 'guest keys', load: async () => (await import('./coding/index.ts')).registerGuestKeys },
    { name: 'frame injection', load: async () => (await import('./page-script/index.ts')).registerFrameInject },
    { name: 'bookmarks import', load: async () => (await import('./bookmarks/index.ts')).registerBookmarks },
    { name: 'library media', load: async () => (await import('./media/index.ts')).registerMedia },
    { name: 'project files', load: async () => (await import('./project-files/index.ts')).registerProjectFiles },
    { name: 'project git', load: async () => (await import('./project-git/index.ts')).registerProjectGit },
    { name: 'remote access', load: async () => (await import('./remote/index.ts')).registerRemote },
    {
      name: 'phone control',
      // `load` fetches the module and hands back its register function uncalled, so importing and
      // registering stay two separate steps for `startUp`. The import sits inside the arrow
      // function: the module and what it pulls in are evaluated when `load` runs, whereas a static
      // import at the top would evaluate them before `startUp` is called. Entries may name the
      // same module, as 'code editor' and 'guest keys' do. The module cache evaluates it once, so
      // both functions share its state, and 'remote access' likewise gets the instance that was
      // loaded at the top.
      load: async () => (await import('./phone-control/register.ts')).registerPhoneControl,
    },
    { name: 'phone chats', load: async () => (await import('./phone-chats/index.ts')).registerPhoneChats },
    { name: 'outside agents', load: async () => (await import('./outside-agents/index.ts')).registerExtAgents },
    { name: 'bots', load: async () => (await import('./bots/index.ts')).registerBots },
    { name: 'computer use', load: async () => (await import('./desktop/index.ts')).registerDesktop },
    { name: 'semantic search', load: async () => (await import('./semantic/index.ts')).registerSemantic },
    { name: 'music', load: async () => (await import('./music/index.ts')).registerMusic },
    { name: 'desktop entry', load: async () => (await import('./desktop-entry/index.ts')).registerDesktopEntry },
    { name: 'background mode', load: async () => () => registerBackground(() => void createWindow()) },
    { name: 'check of the capabilities', load: async () => reportUnanswered },
  ],
});
