/**
 * Gives the reasons why a transfer or its undoing is refused, along the way from checking source
 * and target to checking what was written. A failed check after writing also tells the user that
 * the file was deleted, so nothing is left to clean up by hand. Undoing has limits of its own: the
 * file has to lie in the shell's session folder, and if the target shell has gone on with the
 * session, the text warns that the new chat goes too.
 */
export default {
  这段对话不能转接: "This chat can't be transferred",
  不能转接到同一个外壳: "Can't transfer to the same shell",
  转接的目标外壳无效: 'The target shell for the transfer is not valid',
  转接的目标会话无效: 'The target session for the transfer is not valid',
  转接来源无效: 'The transfer source is not valid',
  这个外壳不支持转接: 'This shell does not support transfer',
  '含敏感内容，「命中即拦截」开着，没有转接':
    'Contains sensitive content and "Block on match" is on, so it was not handed over',
  '写入后核对没通过，已删除这份转接文件': 'The check after writing failed, so the transferred file was deleted',
  找不到这次转接的记录: "Can't find the record of this transfer",
  这次转接属于另一段对话: 'This handoff belongs to another chat',
  这次转接没有可撤销的文件: 'This transfer has no file to undo',
  '这个文件不在外壳的会话目录里，不能撤销': "This file is not in the shell's session folder, so it can't be undone",
  '转接出来的会话已经被目标外壳续写过，撤销会连同新对话一起删掉':
    'The transferred session has been continued in the target shell. Undoing will delete the new chat too',
  '这段对话还没有可读的历史记录。': 'This chat has no readable history yet.',
};
