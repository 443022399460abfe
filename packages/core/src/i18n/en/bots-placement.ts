/** Bots on several computers. */
export default {
  '这个 Bot 已经在这台电脑上了': 'This bot is already on this computer',
  '这不是 Bot 的迁移包': 'This is no bot that was exported',
  '它还没同步到这台电脑，过一会儿再试': 'It has not reached this computer yet. Try again in a moment',
  代码不对: 'The code is not right',
  '{n} 条规则等你接受': '{n} rules wait for you to accept them',
  '它手上的事还没停下来，等一会儿再移': 'It is still finishing something. Move it in a moment',
};
