// Loading it settles the interface language, and later modules may compute texts while they load.
import './language/index.ts';
// Remote access will load here: it wraps the handlers that are registered after it.

import { registerAgent } from './agent/index.ts';
import { registerBackground, trayRowsChanged } from './background/index.ts';
import { reportUnanswered } from './capabilities/index.ts';
import { registerDesktopEntry } from './desktop-entry/index.ts';
import { registerExport } from './exporting/index.ts';
import { registerLanguage, rereadLanguage } from './language/index.ts';
import { changed, registerLibrary, resolveInVault } from './library/index.ts';
import { registerImportDialog, registerMedia } from './media/index.ts';
import { openQuickFromArgv, quickOpenReady, registerQuickOpen } from './quick-open/index.ts';
import { startUp } from './startup/index.ts';
import { registerUpdates } from './updates/index.ts';
import { createWindow, registerWindows } from './windows/index.ts';

/** Features in the order in which they register; those without a function have their place but are not built yet. */
await startUp({
  early: [
    { name: 'windows', register: registerWindows },
    { name: 'library', register: registerLibrary },
    { name: 'phone chats' },
    { name: 'import dialog', register: registerImportDialog },
    { name: 'quick open', register: registerQuickOpen },
    { name: 'language', register: () => registerLanguage(trayRowsChanged) },
    { name: 'keep-alive' },
  ],
  whenReady: [
    { name: 'language', register: rereadLanguage },
    { name: 'user guide' },
    { name: 'AI core' },
    { name: 'local models' },
    { name: 'agent sessions', register: registerAgent },
    { name: 'agent hub' },
    { name: 'shell icons' },
    { name: 'schedules' },
    { name: 'AI workspace' },
    { name: 'code editor' },
    { name: 'TeX' },
    { name: 'notebook kernels' },
    { name: 'terminal' },
    { name: 'export', register: registerExport },
    { name: 'MCP connectors' },
    { name: 'Notion import' },
    { name: 'updater', register: registerUpdates },
    { name: 'backup' },
    { name: 'sync' },
    { name: 'browser' },
    { name: 'guest keys' },
    { name: 'frame injection' },
    { name: 'bookmarks import' },
    { name: 'library media', register: () => registerMedia(resolveInVault, changed) },
    { name: 'project files' },
    { name: 'project git' },
    { name: 'remote access' },
    { name: 'hub chat ledger' },
    { name: 'outside agents' },
    { name: 'bots' },
    { name: 'computer use' },
    { name: 'semantic search' },
    { name: 'music' },
    { name: 'desktop entry', register: registerDesktopEntry },
    { name: 'background mode', register: () => registerBackground(() => void createWindow()) },
    { name: 'check of the capabilities', register: reportUnanswered },
  ],
  quickOpenReady,
  openQuickFromArgv,
});
