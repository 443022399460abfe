import { event, events, type Group, made, record, request, requests } from './describe.ts';

/** Conversations with agents, with the hub, the workspace, connectors and the mirror between windows. */
export const agent = {
  ...requests('agent', 'prompt', 'abort', 'proInfo', 'shellIcon', 'proExtension', 'proCommands', 'proRewind'),
  ...requests('agent', 'switchEngine', 'proFork', 'proInstall', 'proTree', 'proSwitchBranch', 'steer', 'turnFiles'),
  ...requests('agent', 'turnDiff', 'rewindFiles', 'unqueue', 'skills', 'sandbox', 'bgJobs', 'bgKill', 'bgOutput'),
  ...requests('agent', 'stopSub', 'reset', 'transcript', 'context', 'load', 'configure', 'workflowStop'),
  ...requests('agent', 'workflowStatus', 'bareConfig', 'phoneProjects', 'quickRoot', 'branches', 'dirsExist'),
  ...requests('agent', 'projectsRoot', 'setProjectsRoot', 'createProject', 'gitLookup', 'cloneStart', 'cloneCancel'),
  ...requests('agent', 'cloneDiscard', 'cloneStatus', 'ensureDir', 'gitInfo', 'gitInstall', 'quickProject'),
  ...requests('agent', 'openFolder', 'trashQuick', 'saveUpload', 'listDir', 'fileInfo', 'openFile', 'showFile'),
  ...requests('agent', 'previewUrl', 'captureRect', 'setBareConfig', 'bareProfile', 'permRules', 'addBarePlugin'),
  ...requests('agent', 'chooseFolder', 'running'),
  chatHeads: request('chat:heads'),
  toolResult: request('agent:tool-result'),
  toolsReady: request('agent:tools-ready'),
  approve: request('agent:approve-result'),
  pendingApprovals: request('agent:pending-approvals'),
  fileUrl: made('agent.fileUrl'),
  on: events({ event: 'agent:event', tool: 'agent:tool', approve: 'agent:approve' }),
  onProProgress: event('agent:proProgress'),
  onBgChanged: event('agent:bgChanged'),
  onClone: event('agent:clone'),
  onFiles: event('agent:files'),

  corvash: {
    ...requests('corvash', 'catalog', 'detect', 'models', 'login', 'commands', 'files', 'settings', 'setSettings'),
    ...requests('corvash', 'fork', 'rollback', 'compact', 'goal', 'canTransfer', 'transfer', 'transferUndo'),
    ...requests('corvash', 'transferLedger', 'cpList', 'cpTurn', 'cpPlan', 'cpRestore', 'cpUndo', 'cpPrune'),
    ...requests('corvash', 'worktree', 'worktreeFinish', 'sharedRoot', 'subscribe', 'unsubscribe', 'catchUp'),
    ...requests('corvash', 'media', 'mediaInfo', 'asks', 'status', 'pushGet', 'pushSet', 'mcpCalls', 'privacyGet'),
    ...requests('corvash', 'privacySet', 'privacyPending', 'updateInfo', 'updateLatest', 'updateRun', 'updateJob'),
    ...requests('corvash', 'updateNow', 'updateCancel', 'updateClear', 'diagnostics', 'diagGet', 'diagSet'),
    askAnswer: record('corvash:ask-answer', 'sid', 'id', 'answers'),
    denyReason: record('corvash:deny-reason', 'sid', 'text'),
    stopBg: { ...request('corvash:stopBg'), takes: 1 },
    privacyDecide: record('corvash:privacyDecide', 'sid', 'gate', 'choice'),
  },
  workspace: requests('workspace', 'get', 'choose', 'reset', 'files', 'readImage'),
  mcp: {
    ...requests('mcp', 'list', 'toggle', 'restart', 'get', 'save', 'remove', 'importJson', 'login', 'logout'),
    ...requests('mcp', 'cancelLogin', 'setToken'),
    notion: {
      ...requests('notion', 'list', 'cancel'),
      start: request('notion:import'),
      onProgress: event('notion:progress'),
    },
  },
  sync: {
    ...requests('chat', 'publish', 'request', 'op', 'since', 'windowCount'),
    on: made('agent.sync.on'),
  },
} satisfies Group;
