/**
 * Translates what a chat says about its own state: answers that stopped or came back empty,
 * damaged or missing session files, and messages caught between devices. Similar texts differ in
 * what the user still has to do: if a message with attachments did not reach the computer, the
 * text is back in the box but pictures and files must be attached again, while the shorter entry
 * speaks of the message alone. Device limits come in two kinds, one for approving and one for
 * operating, and must not be swapped. With title = Trip, the label for another device's chat reads
 * "Trip (other device)".
 */
export default {
  '找不到图片：{path}': 'The picture is missing: {path}',
  已发送: 'Already sent',
  已停止: 'Stopped',
  '回答到了长度上限，还没有写完。说「继续」就会接着写。':
    'The answer reached the length limit and is not complete. Say “continue” and it goes on.',
  继续: 'Continue',
  '设置没有生效：{why}': 'The setting didn’t take effect: {why}',
  找不到这段会话: 'Can’t find this session',
  '{title}（另一台设备）': '{title} (other device)',
  '这段对话在别处又接着聊了，所以原样保留': 'This chat has gone on elsewhere, so it was left whole',
  '另一台设备也接着聊了「{title}」，那边说的存成了单独的一段对话':
    'Another device went on with “{title}” too. What was said there is now a chat of its own',
  '这段对话的文件被别的程序改坏了，已另存为 {kept}':
    'Another program damaged this chat’s file. The damaged one is kept as {kept}',
  '这段对话的文件读不出来，已原样保留：{path}': 'This chat’s file can’t be read. It was left as it is: {path}',
  '恢复文件时中断了，可能只恢复了一部分。请再回退一次。':
    'Restoring the files was interrupted, so perhaps only some are back. Please rewind again.',
  '这一轮被中断了，没有做完。': 'This turn was interrupted before it finished.',
  '这一轮没有收到模型的回复（模型什么都没返回）。可以点重试；总是这样的话，换个模型试试，或者检查 Reruvovid 的系统提示词和工具。':
    'The model returned nothing for this turn. You can try again; if it keeps happening, try another model, or check Reruvovid’s system prompt and tools.',
  '这一轮没有收到模型的回复（模型什么都没返回）。可以点重试，或换个模型试试。':
    'The model returned nothing for this turn. Try again, or try another model.',
  按方案去做: 'Go ahead with the plan',
  继续规划: 'Keep planning',
  '这条消息刚在别处撤回了，没有发送': 'This message was just taken back elsewhere, and was not sent',
  '这段对话刚在别处删掉了，还没答完的消息已经放进输入框':
    'This chat was just deleted elsewhere. Your unanswered message is in the message box',
  '这条消息没有赶上刚才那一轮，已经放回输入框':
    'This message came too late for the last turn, so it is back in the message box',
  '有一条没送出的消息，已经放在另一台设备的输入框里': 'One unsent message is in the message box of another device',
  '有一条消息没能送到电脑，已经放回输入框': 'One message didn’t reach the computer, so it is back in the message box',
  '有一条消息没能送到电脑，文字已经放回输入框，附的图片和文件要再附一次':
    'One message didn’t reach the computer. Its text is back in the message box; attach its pictures and files again.',
  '这台设备不能回答：请在电脑上回答，或者用「能审批」的设备。':
    'This device can’t answer. Answer on the computer, or with a device that may approve.',
  '这台设备只能看：请在电脑上回答，或者用「能操作」的设备。':
    'This device may only look. Answer on the computer, or with a device that may operate.',
  '这台设备只能看。要在这里发消息，请在电脑上的「设置 → 手机远程」里把它改成「能操作」。':
    'This device may only look. To write here, let it operate: on the computer, under Settings → Phone remote.',
  '这是手机上存的副本，正在从电脑读取最新的': 'This is the phone’s copy. The latest is on its way from the computer',
  看看电脑上的对话: 'See the computer’s chats',
  '从左上角的列表里选一段。': 'Choose one from the list at the top left.',
};
