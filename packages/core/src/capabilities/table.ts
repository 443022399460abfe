/*
 * Describes as plain nested data what a page can ask for or listen to, and sends nothing itself.
 * The helpers of `describe.ts` turn channel names into records tagged with a `kind`, and nested
 * objects become groups. `satisfies Group` checks the shape but keeps the literal channel names,
 * from which `Api` derives the argument and reply types, so a plain `: Group` annotation would
 * lose them. `requestChannels` walks the same object at run time. It takes the channels of
 * requests and made members, and of an event just its announcing request: `schedules.onDue` yields
 * `schedules:ready`, not `schedules:due`.
 */
import { agent } from './agent-table.ts';
import { event, events, type Group, made, only, type Place, request, requests, toggle } from './describe.ts';

/**
 * Used for `fs.readTexts`, while its neighbour `fs.readPacked` takes the `desktop` list. `Built`
 * makes a member under `only` optional, so page code has to test for it before the call. `collect`
 * looks through the wrapper without reading the places, so `requestChannels` names both
 * `fs:readTexts` and `fs:readPacked` wherever it runs.
 */
const phone: Place[] = ['phone'];
/**
 * Wraps the whole `keepAlive` pair, so `get` and `set` come and go together. Both use
 * `bot:keepAlive`, told apart by how many arguments pass: 0 for reading, 1 for setting. `collect`
 * therefore finds that channel twice, and the `Set` in `requestChannels` reduces it to one name.
 */
const mac: Place[] = ['darwin'];
/**
 * Marks `installDriver`, which sits inside a group that is itself under `only(computerUse, …)`.
 * Both limits hold: on `darwin` the group exists without this member, on `win32` with it. A place
 * added here has no effect unless `computerUse` has it too. In the types both levels are optional,
 * so a caller checks the group first and then the member.
 */
const windows: Place[] = ['win32'];
/**
 * Limits the whole `desktop` group of the table, which is not governed by the constant `desktop`
 * below: that one also has `linux`, this one does not. Members inside the group need no wrapper of
 * their own unless they are narrower still, as `installDriver` is.
 */
const computerUse: Place[] = ['darwin', 'win32'];
/**
 * Holds each `Place` except `phone`. The `Place[]` annotation rejects a misspelt name but does not
 * notice an absent one, so a system added to `Place` has to be added here by hand, or
 * `reportUnsaved`, `fs.readPacked`, `botLinks` and the limited members of `bots` would not list
 * it. `only` stores this very array without copying it, so changing it in place would alter all
 * those members at once.
 */
const desktop: Place[] = ['darwin', 'win32', 'linux'];

/** Everything that a page may ask of the main process, by the members of its capability object. */
export const capabilities = {
  windowButtons: request('win:buttons'),
  windowButtonsY: request('win:lights'),
  winCtl: request('win:ctl'),
  newWindow: request('win:new'),
  closeWindow: request('win:close'),
  reportUnsaved: only(desktop, request('win:unsaved')),
  setThemeSource: request('win:theme'),
  onMaxed: event('win:maxed'),
  onFull: event('win:full'),
  onMenu: event('menu:command'),

  setLang: request('i18n:set'),
  savePack: request('i18n:savePack'),
  deletePack: request('i18n:deletePack'),

  openFiles: request('dialog:openFiles'),
  copyIn: request('fs:copyIn'),
  onVaultChanged: event('vault:changed'),

  quickMd: {
    ...requests('qmd', 'info', 'read', 'write'),
    writeBinary: request('qmd:writeBin'),
    onChanged: event('qmd:changed'),
  },
  updater: {
    ...requests('update', 'version', 'check', 'install', 'page'),
    onProgress: event('update:progress'),
  },
  backup: {
    ...requests('backup', 'status', 'choose', 'set', 'now', 'reveal'),
    onChanged: event('backup:changed'),
  },
  sync: {
    ...requests('sync', 'status', 'configure', 'test', 'now', 'disconnect'),
    ...requests('sync', 'revealConflicts', 'cloudConnect', 'cloudCancel'),
    onChanged: event('sync:changed'),
  },
  extensions: {
    ...requests('ext', 'list', 'install', 'loadUnpacked', 'remove', 'toggle', 'openPage'),
    history: request('web:history'),
    go: request('web:go'),
    chromeLogin: request('browser:chromeLogin'),
    googleSignedIn: request('browser:googleSignedIn'),
    siteSignedIn: request('browser:siteSignedIn'),
    onChanged: event('ext:changed'),
    onChromeLoginStatus: event('browser:chromeLoginStatus'),
    onPopup: event('browser:popup'),
    adblock: requests('adblock', 'get', 'set'),
  },
  exporter: requests('export', 'save', 'pdf'),
  local: {
    ...requests('local', 'status', 'search', 'detail', 'download', 'pause', 'resume', 'cancel', 'delete'),
    ...requests('local', 'load', 'unload', 'setCtx', 'setTools', 'chooseDir', 'resetDir', 'installEngine'),
    ...requests('local', 'cancelInstall', 'reveal', 'loading', 'cancelLoad', 'setIdle', 'warm', 'use'),
    onChanged: event('local:changed'),
    onNotice: event('local:notice'),
  },
  semantic: {
    ...requests('semantic', 'status', 'enable', 'download', 'cancel', 'remove', 'images', 'reindex', 'warm'),
    ...requests('semantic', 'search', 'related'),
    pdfDone: request('sempdf:done'),
    onPdfJob: event('sempdf:job'),
    onStatus: event('semantic:status'),
  },
  downloads: {
    ...requests('downloads', 'list', 'open', 'reveal', 'copyInto', 'cancel', 'remove', 'trash', 'clear', 'setRecord'),
    onChanged: event('downloads:changed'),
  },
  grab: {
    ...requests('grab', 'list', 'install', 'formats', 'download'),
    onChanged: event('grab:changed'),
    onInstall: event('grab:install'),
  },
  remote: {
    ...requests('remote', 'status', 'set', 'newCode', 'audit', 'auditClear', 'revoke', 'setPerm', 'setKvrApprove'),
    ...requests('remote', 'setHosts', 'tailscale', 'tailscaleSet', 'tailscaleOpen', 'listDir'),
    onChanged: event('remote:changed'),
  },
  extAgents: {
    ...requests('ext', 'ready', 'pending', 'answer', 'status', 'set', 'revoke', 'revokeProject'),
    ...requests('ext', 'installCli', 'uninstallCli', 'reveal'),
    onCliTurn: made('extAgents.onCliTurn'),
    onAsk: event('ext:ask'),
    onSettled: event('ext:settled'),
    onChanged: event('ext:changed'),
  },
  guestKeys: {
    set: request('shortcuts:guest'),
    on: event('shortcut:forward'),
  },
  tex: requests('tex', 'engine', 'compile'),
  kernel: {
    ...requests('kernel', 'start', 'execute', 'interrupt', 'restart', 'shutdown'),
    on: event('kernel:msg'),
  },
  coding: {
    ...requests('coding', 'status', 'start', 'chooseFolder', 'forget', 'openDesktop', 'restart', 'openLicense'),
    on: events({ log: 'coding:log', exit: 'coding:exit' }),
  },
  terminal: {
    ...requests('terminal', 'open', 'restart', 'write', 'resize', 'close'),
    on: events({ data: 'terminal:data', exit: 'terminal:exit' }),
  },
  music: {
    ...requests('music', 'status', 'retry', 'list', 'reserve', 'pick', 'resolve', 'touch', 'forget', 'trash', 'reveal'),
    libOpenUrl: request('music:lib-open-url'),
    libPickFolder: request('music:lib-pick-folder'),
    libDownloads: request('music:lib-downloads'),
    libReveal: request('music:lib-reveal'),
    libPreview: request('music:lib-preview'),
    libPathFor: made('music.libPathFor'),
    micStatus: request('music:mic-status'),
    micAsk: request('music:mic-ask'),
    micSettings: request('music:mic-settings'),
    pickDir: request('music:pick-dir'),
    loopPreview: request('music:loop-preview'),
    pickFiles: request('music:pick-files'),
    pickSave: request('music:pick-save'),
    exportReveal: request('music:export-reveal'),
    pickReference: request('music:pick-reference'),
    onStatus: event('music:state'),
  },
  vault: requests('vault', 'current', 'choose', 'reveal'),
  fs: {
    ...requests('fs', 'readText', 'writeText', 'readBinary', 'writeBinary', 'list', 'remove', 'mkdir', 'rename'),
    readTexts: only(phone, request('fs:readTexts')),
    readPacked: only(desktop, request('fs:readPacked')),
  },
  bookmarks: requests('bookmarks', 'sources', 'read', 'privacy'),
  schedules: {
    ...requests('schedules', 'list', 'save', 'remove', 'runNow', 'begin', 'done', 'timers', 'setTimer', 'reveal'),
    onDue: event('schedules:due', 'schedules:ready'),
    onChanged: event('schedules:changed'),
    onTimers: event('schedules:timers'),
    onTimer: event('schedules:timer'),
    loginItem: toggle('schedules:loginItem'),
  },
  agent,
  bots: {
    rpc: made('bots.rpc', 'bot:rpc'),
    vibeOwner: request('bot:vibe-owner'),
    on: event('bot:event'),
    onOpen: made('bots.onOpen'),
    onFrame: only(desktop, made('bots.onFrame', 'bot:frame-ack')),
    input: only(desktop, made('bots.input', 'bot:input')),
    secret: only(desktop, made('bots.secret', 'bot:rpc')),
  },
  botLinks: only(
    desktop,
    made(
      'botLinks',
      'botc:list',
      'botc:rpc',
      'botc:input',
      'botc:secret',
      'botc:frame-ack',
      'botc:addrs',
      'botc:pair',
      'botc:forget',
      'botc:wake',
    ),
  ),
  keepAlive: only(mac, toggle('bot:keepAlive')),
  desktop: only(computerUse, {
    ...requests('desktop', 'status', 'set', 'permission', 'health', 'screen'),
    installDriver: only(windows, request('desktop:install-driver')),
    live: request('desktop:live'),
    liveSource: request('desktop:live-source'),
    quickStatus: request('desktop:quick-status'),
    moveBack: made('desktop.moveBack', 'desktop:move-back'),
    onChange: event('desktop:changed'),
    onFrame: made('desktop.onFrame'),
    onLiveState: event('desktop:live-state'),
    onActivity: event('desktop:activity'),
  }),
  uihost: {
    done: request('bot:app-tool:done'),
    ready: request('bot:app-tool:ready'),
    on: event('bot:app-tool'),
  },
  ai: {
    ...requests('ai', 'catalog', 'status', 'setKey', 'logout', 'login', 'setSettings', 'ocr', 'complete', 'test'),
    cancelLogin: request('ai:login-cancel'),
    answerPrompt: request('ai:prompt-answer'),
    onModelsChanged: event('ai:models-changed'),
    onLogin: events({ prompt: 'ai:prompt', cancel: 'ai:prompt-cancel', event: 'ai:login-event' }),
  },
} satisfies Group;
