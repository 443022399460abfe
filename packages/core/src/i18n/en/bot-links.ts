/** The bots of other computers, and word of this computer's bots on phones. */
export default {
  这就是这台电脑: 'That is this very computer',
  锁屏时通知: 'Notify when locked',
  '没人在电脑前时，经 ntfy 告诉这台手机有几件事在等你，不说是什么':
    'While nobody is at the computer, ntfy tells this phone how many things wait for you, and nothing of what they are',
  '要先装好 ntfy 应用': 'Needs the ntfy app',
  '在 ntfy 里订阅': 'Subscribe in ntfy',
  那台电脑已经取消了配对: 'That computer has removed this one',
  '连接断了，不确定那边做成了没有。先看一眼再决定要不要重来。':
    'The connection broke, and it is not certain whether it was done over there. Look before you try again.',
  连不上那台电脑: 'That computer can’t be reached',
  '在「{name}」上': 'On “{name}”',
  '正连着 · {n} 个 Bot': 'Connected · {n} {n|bot|bots}',
  断开: 'Disconnect',
  别的电脑: 'Other computers',
  '它们的 Bot 和你自己的列在一起：在这里就能和它们说话、回答它们的询问、看它们的屏幕。':
    'Their bots stand in the same list as your own: talk with them, answer what they ask and watch their screens from here.',
  连接电脑: 'Connect a computer',
  连接另一台电脑: 'Connect another computer',
  '连接…': 'Connect…',
  '在那台电脑的「设置 → 手机远程」里打开远程，点「生成配对码」，把它显示的地址和 6 位数字填在这里。':
    'On that computer, switch on “Settings → Phone remote” and make a pairing code. Enter the address and the 6 digits that it shows.',
  地址: 'Address',
  配对码: 'Pairing code',
  '6 位配对码': '6-digit code',
  '连上了「{name}」': 'Connected to “{name}”',
  '那个地址上没有 Lumivane 回应。两台电脑要能互相连到。':
    'No Lumivane answers at that address. The two computers must be able to reach each other.',
  '断开「{name}」？': 'Disconnect “{name}”?',
  '它的 Bot 留在那台电脑上，照常干活，只是不再显示在这里。要再连得重新配对。':
    'Its bots stay on that computer and go on working; they only no longer show here. To connect again you have to pair again.',
  'Lumivane：有 Bot 需要你': 'Lumivane: a Bot needs you',
  '系统钥匙串现在打不开，暂时连不上配对过的电脑。解锁钥匙串后再试。':
    'The system keychain can’t be opened now, so paired computers can’t be reached. Unlock it and try again.',
};
