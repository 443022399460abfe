/**
 * Names the options a shell can offer, such as speed, web search and verbosity, and explains how
 * to install and sign in to Antigravity's agy. Some keys are nearly alike: the two about 3.5×
 * usage differ by one full-width colon, and each needs its own entry because lookup goes by the
 * exact text. The agy problems come in a short form for a status and longer ones that add what to
 * do. Statements that Lumivane does not read the sign-in or run the install script describe
 * behaviour, so they have to be revised if that behaviour changes. “Detect again” quotes a button,
 * whose label must stay the same.
 */
export default {
  快速模式: 'Fast mode',
  '最高 2.5 倍速度 · 按用量额度另付': 'Up to 2.5× faster · billed to usage credits',
  'token 用量成倍': 'Multiplies token usage',
  推理摘要: 'Reasoning summary',
  输出风格: 'Output style',
  备用模型: 'Fallback model',
  不设备用: 'No fallback',
  批准方案后自动执行: 'Run the plan automatically once approved',
  '最高档 3.5× 或更多用量': 'The top level uses 3.5× or more',
  '最高档：3.5× 或更多用量': 'Top level: 3.5× usage or more',
  速度: 'Speed',
  联网搜索: 'Web search',
  缓存: 'Cached',
  实时: 'Live',
  输出详细度: 'Output verbosity',
  简洁: 'Concise',
  适中: 'Medium',
  详尽: 'Thorough',
  未知外壳: 'Unknown shell',
  '使用 Antigravity 前请先了解': 'Before you use Antigravity',
  'Google 的使用条款写明：用第三方软件、工具或服务访问 Antigravity，可能导致账号被暂停或终止。Lumivane 只是启动你电脑上已装的官方 agy，不读取你的登录令牌，但条款没有说明这是否算“第三方软件”。想避开这个风险，请改用你自己的 GEMINI_API_KEY。另外，Google 的员工和承包商可能查看你与 Antigravity 的交互内容。':
    'Google’s terms say that reaching Antigravity through third-party software, tools or services may get your account suspended or closed. Lumivane only starts the official agy on your computer and never reads your sign-in token, but the terms leave open whether that counts as “third-party software”. To avoid the risk, use your own GEMINI_API_KEY. Also, Google’s staff and contractors may look at your exchanges with Antigravity.',
  '没有找到 Antigravity 的命令行 agy：它要单独安装，安装命令见设置里的 Corvash 一栏':
    'Antigravity’s command line agy was not found. It is installed separately; see Corvash in the settings',
  '已找到 agy，但它不支持 agy acp，请更新到最新版':
    'agy was found, but it lacks agy acp. Update it to the newest version',
  '不支持 agy acp，请更新': 'Lacks agy acp; please update',
  '用环境变量 GEMINI_API_KEY': 'Uses the variable GEMINI_API_KEY',
  '没有找到 Antigravity 命令行（agy）': 'Antigravity’s command line (agy) was not found',
  '已找到 agy，但它不支持 agy acp': 'agy was found, but it lacks agy acp',
  'Antigravity 桌面应用不带 agy，需要单独安装。在终端运行（Google 官方安装脚本）':
    'The Antigravity desktop app comes without agy. Install it by running Google’s official script in a terminal',
  '请更新到最新版，在终端重新运行下面的安装命令':
    'Update to the newest version by running the install command again in a terminal',
  '装好后点「重新检测」。第一次用请先在终端运行一次 agy 登录，或设置你自己的 GEMINI_API_KEY（推荐）。Lumivane 不会替你运行安装脚本，也不会读取你的登录信息':
    'Then press “Detect again”. Before the first use, run agy once in a terminal to sign in, or set your own GEMINI_API_KEY (recommended). Lumivane never runs the install script for you, and never reads your sign-in',
  'Windows 上暂未开放': 'Not offered on Windows yet',
};
