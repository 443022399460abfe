/** Bots on several computers. */
export default {
  '这个 Bot 已经在这台电脑上了': 'This bot is already on this computer',
  '这不是 Bot 的迁移包': 'This is no bot that was exported',
  '它还没同步到这台电脑，过一会儿再试': 'It has not reached this computer yet. Try again in a moment',
  代码不对: 'The code is not right',
  '{n} 条规则等你接受': '{n} {n|rule waits|rules wait} for you to accept',
  '它手上的事还没停下来，等一会儿再移': 'It is still finishing something. Move it in a moment',

  // Moving
  移到这台电脑: 'Move to this computer',
  '移到「{name}」': 'Move to “{name}”',
  '正在移动「{name}」…': 'Moving “{name}”…',
  '「{name}」移过去了': '“{name}” has moved',
  '「{name}」移过来了': '“{name}” is here now',
  '连不上 {hostName}': '{hostName} can’t be reached',
  这台电脑没连着: 'That computer is not connected',
  '交给另一台电脑…': 'Hand over to another computer…',
  '把「{name}」交给另一台电脑': 'Hand “{name}” over to another computer',
  '它先停下手上的事，带着对话、记忆、例行任务和规则，锁好放进书库，随书库同步过去。工作文件夹里的文件留在这台电脑上。':
    'It stops what it is doing. Its chats, memory, routines and rules are locked, put into the library and synced with it. The files in its work folder stay on this computer.',
  交出去: 'Hand over',
  '正在收拾…': 'Packing…',
  显示代码: 'Show the code',
  '等同步完，在那台电脑上打开「{name}」，点「接到这台电脑」，输入这个代码：':
    'Once the library has synced, open “{name}” on the other computer, choose “Take over here” and enter this code:',
  接到这台电脑: 'Take over here',
  '接到这台电脑…': 'Take over here…',
  '把「{name}」接到这台电脑': 'Take “{name}” over here',
  '输入「{host}」上显示的代码。': 'Enter the code that “{host}” shows.',
  接过来: 'Take over',
  '正在接过来…': 'Taking over…',
  '改在这台电脑上运行…': 'Run on this computer…',
  '让「{name}」改在这台电脑上运行？': 'Run “{name}” on this computer?',
  '现在连不上「{host}」。它在那里的对话和例行任务不会一起过来，而且在同步过去之前，那边还会照常运行它。那台电脑还能用的话，到那里把它交出来更好。':
    '“{host}” can’t be reached now. The chats and routines there don’t come along, and until the library has synced, that computer goes on running the bot too. If it still works, better hand the bot over there.',
  在这里运行: 'Run here',
  收回: 'Take back',
  '收回…': 'Take back…',
  '收回「{name}」？': 'Take “{name}” back?',
  '先看一眼另一台电脑：它要是已经接手、只是还没同步过来，收回以后两边会同时运行它，直到同步完。':
    'Look at the other computer first: if it has taken over and that has only not synced yet, both will run the bot until it has.',
  '「{name}」交出去了，还没有电脑接手。': '“{name}” was handed over, and no computer has taken it yet.',
  '「{name}」正要移到「{host}」，那边还没有接手。': '“{name}” is on its way to “{host}”, which has not taken it yet.',
  '「{host}」把「{name}」交了出来，等一台电脑接手。': '“{host}” has handed “{name}” over. It waits for a computer.',
  '「{name}」在「{host}」上运行。要移过来，到那台电脑上把它交出来。':
    '“{name}” runs on “{host}”. To move it here, hand it over on that computer.',
  '还没有电脑运行「{name}」。': 'No computer runs “{name}” yet.',
  '导出…': 'Export…',
  等一台电脑接手: 'Waits for a computer',
  别的电脑这样称呼它: 'What other computers call it',
  '当 Bot 主机': 'Act as bot host',
  '不睡眠，关掉窗口以后也一直在后台运行': 'It doesn’t sleep, and goes on in the background when its windows are closed',

  // Importing
  '从文件导入的，看过再打开': 'From a file: look at it, then switch it on',
  '导入 Bot': 'Import a bot',
  '正在导入…': 'Importing…',
  '文件里的 Bot 不带权限过来：它的规则等你接受，职责说明等你确认，例行任务等你打开，它的对话和记忆算外部内容。':
    'A bot from a file brings no permissions: its rules wait for you to accept them, its duties for you to confirm them, its routines for you to switch them on, and its chats and memory count as outside content.',
  '导入了「{name}」：{what}': 'Imported “{name}”: {what}',
  '{n} 段对话': '{n} {n|chat|chats}',
  '{n} 个例行任务（暂停着）': '{n} {n|routine|routines} (paused)',
  导入记忆: 'Import memories',
  别的助手记得的关于你的事: 'What another assistant remembers about you',
  开始导入: 'Start',
  '1. 把这段话发给你用过的助手：': '1. Send this to the assistant that you have used:',
  '把你记得的关于我的事都列出来：我是谁、在做什么、喜欢和不喜欢什么、希望你怎么做事。每行一条，每条一句话，不要标题，也不要别的说明。':
    'List everything you remember about me: who I am, what I am working on, what I like and dislike, and how I want you to do things. One sentence per line, without headings or anything else.',
  '2. 把它的回答粘贴在这里。删掉不想让 Bot 记得的。':
    '2. Paste its answer here. Delete what your bots need not remember.',
  它的回答: 'Its answer',
  每行一条: 'One entry per line',
  谁来记: 'Who remembers it',
  记下: 'Remember',
  '记下 {n} 条': 'Remember {n}',
  '记下了 {n} 条': 'Remembered {n}',
  '有一行太长了：每条最多 {n} 个字': 'A line is too long: at most {n} characters each',
};
