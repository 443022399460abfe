/**
 * Words the notices and errors for agents such as Antigravity and Cursor Agent that Lumivane
 * starts as shells. Several say that a turn was not run because plan mode or an asking mode could
 * not be set; that outcome is the point of the message and has to survive rewording. Commands and
 * variables such as agy and GEMINI_API_KEY stay as they are, since the user has to type them.
 * Entries wholly in brackets are asides about a turn that goes on or a session begun anew. With
 * cat = mode and want = plan, the unconfirmed setting ends in "mode = plan".
 */
export default {
  'Antigravity 还没有登录。请在你自己的终端里运行 agy 登录一次，或设置你自己的 GEMINI_API_KEY 环境变量后重启 Lumivane':
    'Antigravity is not signed in. Run agy once in your own terminal to sign in, or set your own GEMINI_API_KEY and restart Lumivane',
  'Antigravity 意外退出了': 'Antigravity exited unexpectedly',
  '没能把 Antigravity 切到计划模式，为了安全这一轮没有执行':
    'Antigravity could not be switched to plan mode, so to be safe this turn was not run',
  '没能把 Antigravity 切到需要确认的模式，为了安全这一轮没有执行':
    'Antigravity could not be switched to a mode that asks first, so to be safe this turn was not run',
  '请在 DeepSeek Harness 的模型设置中配置当前路由的 API Key':
    'Set the API key of the current route in the model settings of DeepSeek Harness',
  '请先在终端登录 Cursor Agent，再重试': 'Sign in to Cursor Agent in a terminal, then try again',
  '{name} 发来的内容无法解析，这一轮已停下，可以再发一次试试':
    '{name} sent something unreadable, so this turn was stopped. Try sending it again',
  '{name} 意外退出': '{name} exited unexpectedly',
  '{name} 无法进入计划模式': '{name} can’t enter plan mode',
  '{name} 无法确认审批模式': '{name} did not confirm a mode that asks for approval',
  '{name} 拒绝了这个请求': '{name} refused this request',
  '{name} 没有审批模式，没法保证每次操作先问你；请把权限切到完全访问（「跳过权限确认」）再用':
    '{name} has no approval mode, so it may act without asking you. To use it, switch the permission level to “Bypass permissions”',
  '外壳未确认所选设置：{cat} = {want}': 'The shell did not confirm the chosen setting: {cat} = {want}',
  '（本机工具没能接上，这一轮不带它照常进行）':
    '(Lumivane’s tools could not be connected; this turn goes on without them)',
  '（找不到之前的会话，已开始新的）': '(The earlier session could not be found; started a new one)',
  '后台子 agent 运行太久，已停止': 'Background subagents ran for too long and were stopped',
  '{name} 看不了图片，只发了文字': '{name} can’t see pictures, so only the text was sent',
};
