/**
 * Supplies the English wording for coding tasks that a bot hands over and for chats that change
 * hands between bot and user, each entry keyed by its Chinese text. Names in braces are filled in
 * at run time, so key and value must carry the same ones. The three texts on rights begin in lower
 * case because they can follow "Rights: " in the two-line summary, where the \n keeps project and
 * rights apart: "Project: /a", then "Rights: read only: sees files…".
 */
export default {
  'Zarize 本轮已结束': 'Zarize turn finished',
  'Zarize 任务失败': 'Zarize task failed',
  'Zarize 任务已取消': 'Zarize task cancelled',
  'Zarize 任务未完成': 'Zarize task did not finish',
  'Zarize 需要你处理请求': 'Zarize needs your input',
  'Zarize 已继续运行': 'Zarize continued',
  'Bot 交来的任务': 'Task from a bot',
  只读: 'Read only',
  只改文件: 'Edits files only',
  由我接手: 'Take over',
  '交还给 Bot': 'Hand back to Bot',
  '这段对话是 Bot 开的，只能做你答应过它的事。接手以后照你自己的权限来':
    'A bot started this chat, which does only what you allowed the bot. Once you take over, your own permissions apply',
  '你接手了这段对话，Bot 现在不能用它。交还以后它能接着做':
    'You have taken this chat over, and the bot cannot use it now. Hand it back to let the bot go on',
  '把任务交给 Zarize': 'Hand work to Zarize',
  '跟进 Zarize 的任务': "Follow up on Zarize's work",
  '把编程任务交给 Zarize': 'hand coding work to Zarize',
  '查看 Git 改动': 'See Git changes',
  列出项目文件: 'List project files',
  '只读：看文件和 git 的改动，不能改，也不能运行命令':
    'read only: sees files and Git changes; changes nothing and runs no commands',
  '改文件：不能运行命令，也不能提交': 'edit files: runs no commands and commits nothing',
  '改文件和运行命令：照你在 Zarize 的权限设置来问你':
    'edit files and run commands: asks you as your Zarize permissions say',
  '项目：{path}': 'Project: {path}',
  '项目：{path}\n权限：{rights}': 'Project: {path}\nRights: {rights}',
  '想把编程任务交给 Zarize': 'Wants to hand coding work to Zarize',
};
