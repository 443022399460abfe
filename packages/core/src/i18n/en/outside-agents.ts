/**
 * Words the access that the command line and other agents get to the library, from the first
 * request to its withdrawal. Two levels of consent have separate texts: one covers viewing and
 * changing the library, the other adds AI tasks in projects that are approved one by one. Tasks
 * are described as running with Auto permission at most, so wording about Full access has to agree
 * across the consent text and the notice that a chat was switched to Auto. The {path} variants
 * append the command's state, for instance "(not on PATH)". {title}, {id}, {engine} and {text}
 * tell the user which question, session, engine or message is meant.
 */
export default {
  '外部 agent': 'External agents',
  '「{name}」想连接 Lumivane': '"{name}" wants to connect to Lumivane',
  允许后它能查看和修改你的书库: 'Once allowed, it can view and change your library',
  '允许后它能查看和修改你的书库，并在你另行同意的项目里运行 AI 任务':
    'Once allowed, it can view and change your library, and run AI tasks in projects you separately approve',
  '允许命令行在此项目运行 AI 任务': 'Allow the CLI to run AI tasks in this project',
  '任务最高以「自动」权限运行，不会用完全权限。授权对这个项目的后续任务有效，可在设置 › 外部 agent 里按项目撤销。':
    'Tasks run with Auto permission at most, never Full access. This applies to future tasks in this project; revoke it per project in Settings › External agents.',
  '{client} 想要：{what}': '{client} wants to: {what}',
  '装好后可以在终端里用 lumivane 查看和修改书库': 'Install it to read and change your library from a terminal',
  '{path}（已失效，需要重新安装）': '{path} (no longer works; reinstall it)',
  '{path}（不在 PATH 里）': '{path} (not on PATH)',
  正连着: 'Connected',
  '上次连接：{time}': 'Last connected: {time}',
  '命令行和外部 agent 现在连不上': 'The command line and external agents cannot connect',
  命令行: 'Command line',
  '{name} 还没有准备好，稍后再试': '{name} is not ready yet; try again shortly',
  '命令行任务不用完全权限：这个对话改成了「自动」，可以在窗口里改回去':
    'Command-line tasks never have Full access: this chat is now on Auto; you can change it back in the window',
  '请先把 Lumivane 拖进「应用程序」文件夹，再从那里打开并安装命令行':
    'Drag Lumivane into the Applications folder first, then open it from there and install the command line',
  '这个命令是随 Lumivane 的安装包来的，卸载 Lumivane 时才会一起删除':
    'This command came with Lumivane’s package, and goes when you remove that',
  找不到能写入的命令目录: 'No writable folder for the command was found',
  卸载: 'Uninstall',
  重新安装: 'Reinstall',
  'MCP 服务器': 'MCP server',
  '把「lumivane mcp」加进别的 agent 的 MCP 设置，它就能用书库工具':
    'Add “lumivane mcp” to another agent’s MCP settings to give it the library tools',
  复制配置: 'Copy configuration',
  '已允许的 agent': 'Allowed agents',
  每个改动都问我: 'Ask me for every change',
  '关着的时候，只有删除原文、从敏感位置导入和权限规则要求的操作才会问':
    'When off, you are asked only about deleting sources, imports from sensitive places and what your permission rules name',
  '还没有允许任何 agent': 'No agent is allowed yet',
  第一次连接时会在这里问你: 'You are asked when one connects for the first time',
  取消授权: 'Revoke',
  '可运行 AI 任务': 'Can run AI tasks',
  撤销此项目: 'Revoke project',
  '请到 Lumivane 里回答：{title}': 'Waiting for your answer in Lumivane: {title}',
  '这个项目里没有会话 {id}': 'There is no session {id} in this project',
  '这个版本的 Lumivane 没有引擎 {engine}': 'This version of Lumivane does not have the engine {engine}',
  '这句话没有送进去，请再发一次：{text}': 'This did not reach the turn; send it again: {text}',
};
