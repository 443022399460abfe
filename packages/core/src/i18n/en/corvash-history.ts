/**
 * Explains why a chat's history can't be read or transferred, from a session file that is too
 * large to a target that already exists and is left untouched.
 */
export default {
  '这段对话还没有外壳会话，没有可转接的历史': 'This chat has no shell session yet, so there is no history to transfer',
  '会话文件太大，读不了': 'The session file is too large to read',
  '转接的目标已存在，不会覆盖': 'The transfer target already exists and will not be overwritten',
  这段对话里没有可转接的内容: 'There is nothing in this chat to transfer',
  转接内容里还有没降级的工具调用: 'The transfer still contains a tool call that was not converted',
  这个外壳不能往已有会话里追加历史: "This shell can't append history to an existing session",
};
