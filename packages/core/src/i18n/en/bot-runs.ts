/** What a bot's chat says of a run that ended before its time. */
export default {
  这一轮被打断了: 'This run was interrupted',
  '在重复同一个操作，已停止': 'Stopped: it kept repeating the same step',
  '卡住了，已停止': 'Stopped: it was stuck',
};
