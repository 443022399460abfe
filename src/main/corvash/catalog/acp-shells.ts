// The shells that speak the Agent Client Protocol.
import type { ShellCaps } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { NOT_YET, type OneClickSpec, type ShellMeta } from './meta.ts';
import { builtinCompat } from './versions.ts';

/**
 * The terms of `ANTIGRAVITY` below are acknowledged under this key. The catalog's index exports it
 * again, so other code need not name this module.
 */
export const ACK_AGY = 'antigravity-terms';

/**
 * The order of the spreads counts: `NOT_YET` says `mcp: false` and `commands: false`, and the
 * lines after it turn these into `session` and `rpc`. The three shells here build on this object,
 * so a change reaches them all.
 */
const AGY_CAPS: ShellCaps = {
  ...NOT_YET,
  ...{ mcp: 'session', commands: 'rpc', resume: 'acp-session', interrupt: 'graceful', steer: 'native' },
  ...{ images: 'negotiated', plan: 'gate', approval: 'acp-permission', subagents: false, parallel: true },
};

/**
 * `needsSub` repeats the word in `args`, so that the update hangs on the help listing it. There is
 * no `latest`, hence no package whose newest version could be looked up.
 */
const updatesItself = (name: string): OneClickSpec => ({ tool: 'self', name, args: ['update'], needsSub: 'update' });

/** The vendor's own line, for the user to copy: an old `agy` would send the word "update" to its model. */
const AGY_INSTALL = 'curl -fsSL https://antigravity.google/cli/install.sh | bash';

/**
 * `builtinCompat` throws while this module loads if compat.json has no entry for the id, so a new
 * shell needs its entry there first.
 */
export const ANTIGRAVITY: ShellMeta = {
  id: 'antigravity',
  name: 'Antigravity',
  order: 2,
  bin: 'agy',
  overrideEnv: 'KQ_CORVASH_AGY',
  unsupportedPlatforms: ['win32'],
  compat: builtinCompat('antigravity'),
  update: { native: AGY_INSTALL, fallback: AGY_INSTALL },
  oneClick: { native: updatesItself('agy') },
  trust: { files: ['.agents', '.gemini', 'mcp.json'], plainChoice: false },
  terms: {
    ackKey: ACK_AGY,
    // A function, because `tx` answers in the language set at the moment of the call; a plain
    // string would be fixed at import. The strings in `stateText`, `badgeText` and `install` stay
    // untranslated here, and `metaTexts` lists them for the dictionary test.
    title: () => tx('使用 Antigravity 前请先了解'),
    detail: () =>
      tx(
        'Google 的使用条款写明：用第三方软件、工具或服务访问 Antigravity，可能导致账号被暂停或终止。Lumivane 只是启动你电脑上已装的官方 agy，不读取你的登录令牌，但条款没有说明这是否算“第三方软件”。想避开这个风险，请改用你自己的 GEMINI_API_KEY。另外，Google 的员工和承包商可能查看你与 Antigravity 的交互内容。',
      ),
  },
  envBadges: [{ badge: 'env-api-key', env: 'GEMINI_API_KEY' }],
  caps: { ...AGY_CAPS, alternateSendShortcut: true },
  supports: { toolResult: 'text' },
  mark: 'arch',
  opts: [],
  effort: { ultra: 'none' },
  stateError: {
    // These two are translated here, unlike `stateText` below.
    missing: () => tx('没有找到 Antigravity 的命令行 agy：它要单独安装，安装命令见设置里的 Corvash 一栏'),
    noacp: () => tx('已找到 agy，但它不支持 agy acp，请更新到最新版'),
  },
  stateText: { noacp: '不支持 agy acp，请更新' },
  badgeText: { 'env-api-key': '用环境变量 GEMINI_API_KEY' },
  install: {
    when: ['missing', 'noacp'],
    command: AGY_INSTALL,
    title: { missing: '没有找到 Antigravity 命令行（agy）', noacp: '已找到 agy，但它不支持 agy acp' },
    body: {
      missing: 'Antigravity 桌面应用不带 agy，需要单独安装。在终端运行（Google 官方安装脚本）',
      noacp: '请更新到最新版，在终端重新运行下面的安装命令',
    },
    after:
      '装好后点「重新检测」。第一次用请先在终端运行一次 agy 登录，或设置你自己的 GEMINI_API_KEY（推荐）。Lumivane 不会替你运行安装脚本，也不会读取你的登录信息',
    unsupported: { platforms: ['win32'], body: 'Windows 上暂未开放' },
  },
};

/**
 * Written without a leading slash, so that one constant gives both the system-wide folder and the
 * one under `~/`.
 */
const DEEPSEEK_BIN = 'Applications/DeepSeek Harness.app/Contents/Resources/runtime/cli/bin';

/**
 * `commands` and `plan` come after the shared spread and so switch off the `rpc` and `gate` it
 * brings. With neither `update` nor `oneClick`, the entry offers no way to update.
 */
export const DEEPSEEK: ShellMeta = {
  id: 'deepseek',
  name: 'DeepSeek Harness',
  order: 3,
  bin: 'dsh',
  macBinDirs: [`/${DEEPSEEK_BIN}`, `~/${DEEPSEEK_BIN}`],
  overrideEnv: 'KQ_CORVASH_DSH',
  compat: builtinCompat('deepseek'),
  trust: { files: ['.dsh'], plainChoice: false },
  caps: { ...AGY_CAPS, commands: false, plan: false },
  opts: [],
  effort: { ultra: 'none' },
};

/**
 * Serves twice below, as a folder for the real name and as one for the alias.
 */
const CURSOR_BIN =
  '~/Library/Application Support/Cursor/User/globalStorage/anysphere.cursor-agent-worker/agent-cli/.local/bin';

/**
 * An `agent` found in `~/.local/bin` counts only if its real path matches `aliasReal`: one that
 * leads to `/opt/tools/agent` is refused, one that leads into a `cursor-agent` folder is taken.
 */
export const CURSOR: ShellMeta = {
  id: 'cursor',
  name: 'Cursor',
  order: 4,
  bin: 'cursor-agent',
  // So common a name that another program may bear it.
  aliases: ['agent'],
  aliasDirs: [CURSOR_BIN, '~/.local/bin'],
  aliasReal: /cursor-agent|anysphere/i,
  macBinDirs: [CURSOR_BIN],
  overrideEnv: 'KQ_CORVASH_CURSOR',
  compat: builtinCompat('cursor'),
  update: { native: 'cursor-agent update', fallback: 'cursor-agent update' },
  oneClick: { native: updatesItself('cursor-agent') },
  trust: { files: ['.cursor', '.cursorrules', '.cursorignore'], plainChoice: false },
  caps: AGY_CAPS,
  loginCommand: 'cursor-agent login',
  opts: [],
  effort: { ultra: 'none' },
};
