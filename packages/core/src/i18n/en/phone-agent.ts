/**
 * Builds English descriptions of what an agent does on a phone, and words its permission request
 * and the advice for blocked taps. Steps are put together from fragments: '"{text}" appears' goes
 * into {conditions}, so text = OK gives: Wait until "OK" appears. Fragments therefore start in
 * lower case, and " (by text)" brings its own leading space. Tags such as ⟨滚动⟩ belong to the key
 * and tell one sense of a word from another; they do not appear in English. Advice on blocked taps
 * differs by phone system, with a general text for the rest.
 */
export default {
  // Steps, on cards
  '（按字找）': ' (by text)',
  '点 {object}': 'Tap {object}',
  '长按 {object}': 'Long-press {object}',
  '在 {object} 里填「{text}」': 'Type "{text}" into {object}',
  '滚动 {object}（看{side}的）': 'Scroll {object} (to see what is {side})',
  '滚动整屏（看{side}的）': 'Scroll the screen (to see what is {side})',
  '上面⟨滚动⟩': 'up',
  '下面⟨滚动⟩': 'down',
  '左边⟨滚动⟩': 'left',
  '右边⟨滚动⟩': 'right',
  '从 {from} 滑到 {to}': 'Swipe from {from} to {to}',
  按回车: 'Press Enter',
  '等 {ms} 毫秒': 'Wait {ms} ms',
  '等到{conditions}': 'Wait until {conditions}',
  '「{text}」出现': '"{text}" appears',
  '「{text}」消失': '"{text}" is gone',
  '换到「{app}」': '"{app}" is in front',
  界面稳住: 'the UI settles',
  '分享⟨手机⟩': 'Share',
  日历: 'Calendar',
  时钟: 'Clock',
  日程: 'Event',
  闹钟: 'Alarm',
  计时器: 'Timer',

  '这一步：{what}\n\n在手机的后台屏上操作，不影响你正在用的屏幕。选「这个 App 都允许」后，这段对话里读取、操作「{app}」不再询问（发送、付款、删除这类仍然每次问）。':
    'This step: {what}\n\nIt happens on the phone’s background screen and leaves the screen that you are using alone. After “Allow this app”, this chat may read and control “{app}” without asking (sending, paying, deleting and the like still ask each time).',
  '这个 App 都允许': 'Allow this app',
  '系统不让模拟点按：打开「USB调试（安全设置）」（要登录小米账号、插着 SIM 卡），然后重启一次手机':
    'The system blocks simulated taps: switch on “USB debugging (Security settings)” (needs a Xiaomi account and a SIM card), then restart the phone',
  '系统不让模拟点按：打开「禁止权限监控」，没生效就重启一次手机':
    'The system blocks simulated taps: switch on “Disable permission monitoring”, and restart the phone if that changes nothing',
  '系统不让模拟点按：关掉「Flyme 支付保护」，没生效就重启一次手机':
    'The system blocks simulated taps: switch off “Flyme payment protection”, and restart the phone if that changes nothing',
  '系统不让模拟点按：在开发者选项里打开让 USB 调试能模拟点按的安全开关，没生效就重启一次手机':
    'The system blocks simulated taps: in the developer options, switch on the safety setting that lets USB debugging simulate taps, and restart the phone if that changes nothing',
};
