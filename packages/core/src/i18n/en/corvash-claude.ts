export default {
  'Claude 想问你': 'Claude has a question',
  'Claude Code 意外退出了': 'Claude Code exited unexpectedly',
  '续接这段会话失败，会话已保留': 'Could not resume this session; it has been kept',
  '找不到这段会话，已开始新的': 'That session could not be found; started a new one',
  '后台任务太多，已停止': 'Too many background tasks; they were stopped',
  '后台任务超过时长上限，已停止': 'Background tasks hit the time limit and were stopped',
};
