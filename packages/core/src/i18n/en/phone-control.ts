/**
 * Supplies the English for operating a connected phone: learned roads, permission cards, tool
 * names with their descriptions, and handing a step back to the user. Keys are whole Chinese
 * texts, and names in braces must stay the same in key and value. A form such as {n|step|steps}
 * lists singular before plural, so 1 reads "1 step" and 4 reads "4 steps". The bracketed mark in
 * the key for "Skip" belongs to the key alone and is not shown in English. Both hand-over messages
 * quote the button "Done", so renaming that label means changing them too.
 */
export default {
  学会的路: 'Learned roads',
  '做成过的事，下次照着走，不用再想。它们存在手机上':
    'What has worked is done the same way next time, without thinking anew. The phone keeps them',
  查看: 'Show',
  还没有学会的路: 'No roads learned yet',
  '{app}，{n} 步': '{app}, {n} {n|step|steps}',
  '忘掉「{ask}」': 'Forget “{ask}”',
  '让 AI 操作连着的手机': 'Let AI operate a connected phone',
  'Zarize 可以在「{name}」的后台屏上打开、读取、操作 App；第一次碰某个 App、每次发送和付款前都会问你。「跳过权限确认」的对话只在付款前问':
    'Zarize can open, read and operate apps on a background screen of “{name}”. It asks before it first touches an app, and each time before it sends or pays; chats at “Bypass permissions” ask only before they pay',
  '跳过⟨动作⟩': 'Skip',
  操作哪台手机: 'Phone to operate',
  '对话里一直允许的 App': 'Apps allowed for whole chats',
  都重新问: 'Ask again',
  'AI 在手机上能做什么': 'What AI can do on the phone',
  可以操作连着的手机: 'May operate the connected phone',
  评测: 'Evaluation',
  '第 {i} / {n} 个：{id}': 'Case {i} of {n}: {id}',
  '{passed} / {n} 通过，结果在 {folder}': '{passed} of {n} passed; the results are in {folder}',
  照上次的路走: 'Going the learned road',
  '可能要付款：在「{app}」里操作': 'May pay: acting in “{app}”',
  '可能是发送 / 提交 / 删除：在「{app}」里操作': 'May send, submit or delete: acting in “{app}”',
  '按位置点到的是什么看不出来，所以每次都要你确认。':
    'Nothing tells what lies at the point to be tapped, so you are asked each time.',
  '屏幕最上面：{text}': 'At the top of the screen: {text}',
  '屏幕上的金额：{text}': 'Amounts on the screen: {text}',
  '写着：「{text}」': 'It says: “{text}”',
  '这一步可能不能撤销，每次都要你确认。': 'This step may not be undone, so you are asked each time.',
  在后台屏操作: 'Act on the background screen',
  '在后台屏的 App 里点、填字、滚动、返回（付款先问你）。':
    'Tap, type, scroll and go back in the app on the background screen (asks before it pays).',
  '打开「{app}」': 'Open “{app}”',
  '把一段字分享到「{app}」': 'Share a text to “{app}”',
  '手机上的 App': 'Apps on the phone',
  '列出这台手机上能打开的 App。': 'List the apps that can be opened on this phone.',
  '在后台屏打开 App': 'Open an app in the background',
  '在手机的后台屏上打开一个 App，不影响你正在用的屏幕。':
    'Open an app on the phone’s background screen, which leaves the screen that you are using alone.',
  '分享文字到 App': 'Share a text to an app',
  '用手机的「分享」把一段字交给某个 App（比如发到微信的某个聊天），不用点输入框。':
    'Hand a text to an app through the phone’s Share, such as to a chat, without tapping a text field.',
  '闹钟、计时器、日程': 'Alarms, timers, events',
  '在手机上设闹钟、计时器，或往日历里加日程（走系统的标准入口，不用点时钟、日历的界面）。':
    'Set an alarm or a timer on the phone, or add an event to its calendar, through the system’s standard entry.',
  '设闹钟 {time}': 'Set an alarm for {time}',
  '设计时器 {time}': 'Set a timer of {time}',
  '往日历里加日程「{title}」': 'Add the event “{title}” to the calendar',
  '这个 App 已经挪到手机正在用的屏幕上。在手机上处理好以后，在这里点「处理好了」，AI 接着做。':
    'The app is now on the screen of your phone. See to it there, then choose “Done” here, and the AI carries on.',
  '这个 App 已经挪到你正在用的屏幕上。处理好以后回到 lumivane 点「处理好了」，AI 接着做。':
    'The app is now on the screen that you are using. See to it, then come back to lumivane and choose “Done”, and the AI carries on.',
  处理好了: 'Done',
  '请你在手机上：{what}': 'On your phone, please: {what}',
  不做了: 'Leave it',
  处理这一步: 'see to this step',
  我来处理: 'I’ll do it',
  我自己做完了: 'I have done it already',
  '需要你：{what}': 'You are needed: {what}',
  交给你处理: 'Hand over to you',
  '把后台屏上的 App 挪到你正在用的屏幕上，让你亲手处理登录、验证码、付款这类，处理好了 AI 接着做。':
    'Move the app to the screen that you are using, so that you sign in, enter a code or pay by hand; then the AI carries on.',
  读取后台屏: 'Read the background screen',
  '读取后台屏上 App 的按钮、输入框和文字。': 'Read the buttons, fields and texts of the app on the background screen.',
  后台屏截图: 'Picture of the background screen',
  '截一张后台屏的图给 AI 看。': 'Take a picture of the background screen for the AI.',
  看图找东西: 'Find by looking',
  '让能看图的模型看一眼后台屏：找没有文字的按钮、图标、输入框的位置，或者说说这一屏是什么。':
    'Have a model that sees images look at the background screen: where a button, icon or field without text is, or what the screen shows.',
  '读「{app}」里好几屏的内容': 'Read several screens of “{app}”',
  '在「{app}」里滚动找「{text}」': 'Scroll through “{app}” for “{text}”',
  '在「{app}」里滚到头': 'Scroll to the end in “{app}”',
  翻屏读内容: 'Read several screens',
  '在后台屏的 App 里一边滚动一边读，把好几屏的字一次读回来（聊天记录、长列表）。':
    'Scroll and read in the app on the background screen, and bring back the text of several screens at once (chat histories, long lists).',
  滚动查找: 'Scroll to find',
  '在后台屏的 App 里一直滚动，直到找到某段字，或者滚到底 / 顶。':
    'Scroll in the app on the background screen until a text shows, or to the very end.',
};
