/** What each layer may import besides itself and the outside packages. A layer that is missing here fails the check. */
export const mayUse: Record<string, string[]> = {
  'packages/core': [],
  'packages/runtime': [],
  'packages/downloads': [],
  'packages/ai': ['packages/core'],
  'packages/tessik-client': ['packages/core'],
  'packages/tessik-engine': ['packages/core', 'packages/downloads', 'packages/tessik-client'],
  'packages/ui': ['packages/core', 'packages/ai', 'packages/tessik-client'],
  'src/agent-socket': [],
  'src/cli': ['src/agent-socket'],
  'src/main': [
    'packages/core',
    'packages/ai',
    'packages/downloads',
    'packages/runtime',
    'packages/tessik-client',
    'packages/tessik-engine',
    'src/agent-socket',
  ],
  'native/pi': ['packages/ai'],
  'src/bridge': ['packages/core', 'packages/runtime'],
  'src/renderer': ['packages/core', 'packages/runtime', 'packages/tessik-client', 'packages/ui', 'src/bridge'],
};

/** The areas of the interface. Each imports only those before it. */
export const areas = ['kit', 'frame', 'text', 'settings', 'library', 'agents', 'browser', 'bots', 'music', 'phone'];

/** Folders in which files still need each other to run. Elsewhere each stands on what lies below it. */
export const withCircles = ['packages/ui/src/agents/thread/message', 'packages/ui/src/frame/app'];

/** What `useAppStore` holds, and no more: a new feature keeps its state in a store of its own. */
export const appState = `
  platform vault vaultName rev loadError mode screen set source page pageCount map view navTarget
  node card editing reveal multi tagFilter colorFilter ocrPending practice feedAll sidebarOpen
  inspectorOpen inspectorTab searchOpen settingsOpen settingsPage botSettings immersive undoConflict toast
  codingOn musicOn musicOk init patch openSet openSource goLibrary selectCard selectNode focusCard jumpTo
  jumpToPlace showToast edit chooseVault resolveUndoConflict
`
  .trim()
  .split(/\s+/);
