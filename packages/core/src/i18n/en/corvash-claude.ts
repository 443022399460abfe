/**
 * Translates what Claude Code's sessions report: questions, failed resumes, background tasks that
 * were stopped, and trust in skills and instruction files. Two resume texts must stay apart,
 * because in one the session is kept and in the other a new one was started. The working copy
 * notice warns that a rewind leaves changes there in place, which a user has to know before
 * relying on it.
 */
export default {
  'Claude 想问你': 'Claude has a question',
  'Claude Code 意外退出了': 'Claude Code exited unexpectedly',
  '续接这段会话失败，会话已保留': 'Could not resume this session; it has been kept',
  '找不到这段会话，已开始新的': 'That session could not be found; started a new one',
  'Claude Code 换到了自己的工作副本里。那里的改动没有检查点，回退时不会还原':
    'Claude Code has moved into a working copy of its own. Changes there have no checkpoint, and a rewind does not take them back',
  '后台任务太多，已停止': 'Too many background tasks; they were stopped',
  '后台任务超过时长上限，已停止': 'Background tasks hit the time limit and were stopped',
  'Claude Code 用工具前不会先问 Lumivane，这一轮已停下。请检查是不是有管理策略或启动脚本关掉了它的 hooks':
    'Claude Code would use tools without asking Lumivane first, so this turn was stopped. Check whether a managed policy or a launch script switches its hooks off',
  使用未经信任的技能: 'Use a skill that you have not trusted',
  '它可能来自项目的子文件夹。技能可以不经询问运行命令。':
    'It may come from a subfolder of the project. A skill can run commands without asking.',
  这个文件夹的说明文件会带上另一个文件: 'This folder’s instructions would bring another file along',
};
