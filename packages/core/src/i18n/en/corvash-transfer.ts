/**
 * Covers moving a chat to another shell with its history: the menu, the details shown afterwards,
 * and undoing it. History arrives either as a session of the target's own or as portable context,
 * plain text sent with the next message; several entries say why the second was used. Each count
 * picks its own plural: n = 1 and m = 3 give "Carried over: 1 message, 3 commands". The two undo
 * texts differ in what is lost: in one, this chat goes back to {name} and the file for {to} is
 * deleted; in the other, the transferred chat itself goes and the original stays.
 */
export default {
  转接: 'Transfer',
  '转接…': 'Transfer…',
  转接这段对话: 'Transfer this chat',
  '带着历史换一个地方继续。这段对话的内容会被另一家的服务看到。':
    'Go on elsewhere, with the history. The other provider’s service will see what this chat holds.',
  历史写进它自己的会话: 'The history is written into a session of its own',
  '便携上下文：历史作为文字，随下一条消息发过去': 'Portable context: the history goes as text with your next message',
  '在一段新对话里继续，原对话不动': 'Goes on in a new chat; this one stays as it is',
  '外壳（换一个就带着历史转接过去）': 'Shell (choose another to transfer the chat)',
  '转接到 {name}': 'Transfer to {name}',
  '转接到 {name}（便携上下文）': 'Transfer to {name} (portable context)',
  '正在转接到 {name}…': 'Transferring to {name}…',
  '已转接到 {name}': 'Transferred to {name}',
  '{v0}（转接）': '{v0} (transferred)',
  '这段对话已经开始，要换引擎请转接它': 'This chat has begun; transfer it to change its engine',
  等这一轮做完再转接: 'Wait for this turn to finish before you transfer',
  '已归档的对话不能转接，请先取消归档': 'An archived chat can’t be transferred; unarchive it first',
  '在 WSL 里不能转接': 'Chats can’t be transferred inside WSL',
  '找不到这段对话的项目文件夹，不能转接': 'This chat’s project folder can’t be found, so it can’t be transferred',
  'Reruvovid 的对话不能转接': 'Reruvovid chats can’t be transferred',

  转接说明: 'Transfer details',
  '转过去 {n} 条消息、{m} 次命令': 'Carried over: {n} {n|message|messages}, {m} {m|command|commands}',
  '作为新对话的首条上下文：约 {n} 个 token，省略了 {m} 条':
    'The new chat’s first context: about {n} tokens, {m} {m|turn|turns} left out',
  '写到：{file}': 'Written to {file}',
  '写成了一段新的 Revazez 对话，原对话没有改动': 'Written as a new Revazez chat; the original is unchanged',
  '转接前改过的文件，要恢复就回到原来的对话':
    'To restore files changed before the transfer, go back to the original chat',
  '回到了 {name} 原来的会话，只补上它没见过的部分':
    'Back in the earlier {name} session, which gets only what it has not seen',
  '{name} {v}：转接测过这个版本': '{name} {v}: transfers were tested with this version',
  '{name} {v}：转接没测过这个版本': '{name} {v}: transfers were not tested with this version',
  '来源快照时间：{t}': 'The source as of {t}',
  '写进的是目标外壳的非公开会话格式，它升级后可能不认':
    'Written in the target shell’s non-public session format, which an update may stop reading',
  这段对话的内容会被另一家的服务看到: 'The other provider’s service will see what this chat holds',
  '来源会话不久前还在被写入，转接的是此刻的快照':
    'The source session was written to a moment ago; a snapshot of it was transferred',
  '来源外壳的版本没测过，读出的历史可能不完整':
    'The source shell’s version is untested, so its history may be incomplete',
  '文件读写等工具调用在目标里只是文字，没有结构化记录':
    'Calls of file tools and the like are only text in the target, not structured records',
  '来源有分支，转接的是最后一条分支': 'The source has branches; the last one was transferred',
  '来源压缩过上下文，更早的内容只剩摘要': 'The source was compacted; only a summary is left of its earlier part',
  转接前的轮次没有文件检查点: 'The turns before the transfer have no file checkpoints',
  '来源：Lumivane 记录（外壳内部的思考和没显示的工具细节不在其中）':
    'Source: Lumivane’s record (without the shell’s thinking and tool details that were not shown)',
  '这段对话用过的外壳会话有的已经读不到，那部分历史没有带过去':
    'Some of this chat’s shell sessions can no longer be read; that part of the history was not carried over',
  '目标外壳的版本没测过，改用便携上下文（摘要）':
    'The target shell’s version is untested, so portable context (a summary) was used',
  '检测不到目标外壳的版本，改用便携上下文（摘要）':
    'The target shell’s version can’t be detected, so portable context (a summary) was used',
  '目标外壳不能写入会话，改用便携上下文（摘要）':
    'The target shell’s sessions can’t be written, so portable context (a summary) was used',
  '目标外壳的模型提供方读不出来，改用便携上下文（摘要）':
    'The target shell’s model provider can’t be read, so portable context (a summary) was used',
  '交接上下文：部分，约 {n} 个 token': 'Hand-over context: partial, about {n} tokens',
  '最早的 {m} 轮放不下，没有带过去，也不能回翻。它们还在原来的 {name} 对话里':
    'The earliest {m} {m|turn|turns} did not fit. They were not carried over and can’t be looked up, but are still in the original {name} chat',
  '最近一轮太长，放不下，所以一轮也没有带过去。它们都还在原来的 {name} 对话里':
    'The latest turn is too long to fit, so no turn was carried over. They are all still in the original {name} chat',
  '转过去的内容里查到了：{kinds}': 'What was transferred holds {kinds}',

  撤销转接: 'Undo transfer',
  '撤销转接？': 'Undo the transfer?',
  仍然撤销: 'Undo anyway',
  已撤销转接: 'Transfer undone',
  '这段对话回到 {name}，写给 {to} 的会话文件会被删除。':
    'This chat goes back to {name}, and the session file written for {to} is deleted.',
  '转接出来的这段对话和它的会话文件会被删除，原来的 {name} 对话不受影响。':
    'This transferred chat and its session file are deleted. The original {name} chat is not affected.',
  '转接前的文件已经还原过，不能再撤销转接': 'Files were restored to before the transfer, so it can no longer be undone',

  这一轮改用本机模型: 'Use a local model for this turn',
  还没有选本机模型: 'No local model is chosen yet; choose one in Settings › Corvash',
  '本机模型不见了：{key}': 'The local model is gone: {key}',
  这个本机模型现在不能用: 'This local model can’t be used right now',
};
