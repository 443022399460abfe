/**
 * Gives the English for Codex sessions, their long-running goals and the image quota. The quota
 * has two entries, one for when no reset time is given: with t = 14:00 the other reads "The image
 * quota is used up until 14:00".
 */
export default {
  'Codex 想问你': 'Codex has a question',
  没有完成: 'Not finished',
  生图额度用完了: 'The image quota is used up',
  '生图额度用完了，{t} 恢复': 'The image quota is used up until {t}',
  'Codex 没有返回新的会话': 'Codex returned no new session',
  '这段会话早先的记录不见了，读不出完整的历史':
    'An earlier part of this session’s record is missing, so its whole history can’t be read',
  '给这段对话设一个长任务目标，Codex 会一直做到完成':
    'Set a long-running goal for this chat; Codex works until it is done',
  '目标 · pause · resume · clear': 'goal · pause · resume · clear',
};
