export default {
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
