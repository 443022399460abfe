export default {
  'Claude 想问你': 'Claude has a question',
  'Claude Code 意外退出了': 'Claude Code exited unexpectedly',
  '续接这段会话失败，会话已保留': 'Could not resume this session; it has been kept',
  '找不到这段会话，已开始新的': 'That session could not be found; started a new one',
  '后台任务太多，已停止': 'Too many background tasks; they were stopped',
  '后台任务超过时长上限，已停止': 'Background tasks hit the time limit and were stopped',
  'Claude Code 没有先问 Lumivane 就用了工具，这一轮已停下。请检查是不是有管理策略或启动脚本关掉了它的 hooks':
    'Claude Code used a tool without asking Lumivane first, so this turn was stopped. Check whether a managed policy or a launch script switches its hooks off',
};
