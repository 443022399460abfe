/**
 * Words Codex's exits, refusals and permission requests. The subagent entry starts with a space so
 * that it can be added straight after other text: v0 = tests gives " (subagent: tests)". The goal
 * message names plan mode as the obstacle and tells the user to change the permission level first.
 */
export default {
  'Codex 意外退出了': 'Codex exited unexpectedly',
  '在计划模式下 Codex 不会去做目标，请先换一个权限级别':
    'Codex doesn’t work on a goal in plan mode. Choose another permission level first',
  '看不懂 Codex 对 {method} 的回答': 'Codex’s answer to {method} makes no sense',
  '这段会话用的模型服务已不在 Codex 配置里，请恢复配置后再续':
    'This session’s model provider is no longer in Codex’s configuration. Restore it, then continue',
  '续接这段会话连续失败，已开始新的': 'This session could not be resumed twice in a row; started a new one',
  '（子 agent：{v0}）': ' (subagent: {v0})',
  允许写入这个文件夹下的文件: 'Allow writing files in this folder',
  'Codex 要额外的权限': 'Codex asks for extra permissions',
};
