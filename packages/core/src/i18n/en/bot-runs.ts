/** What a bot's chat says of a run that ended before its time. */
export default {
  这一轮被打断了: 'This run was interrupted',
  '在重复同一个操作，已停止': 'Stopped: it kept repeating the same step',
  '卡住了，已停止': 'Stopped: it was stuck',
  '模型什么都没返回。再试一次，或换个模型': 'The model returned nothing. Try again, or choose another model',
  '连不上连接器 {names}，它的工具这次用不了。原因在连接器的设置里':
    'Connectors that can’t be reached, so their tools are missing now: {names}. The connectors’ settings say why.',
  '磁盘满了，这一轮停下了。腾出一些空间，再让它做一次。':
    'The disk is full, so this run has stopped. Make some room, then ask again.',
};
