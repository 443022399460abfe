/** The bots of other computers, and word of this computer's bots on phones. */
export default {
  'Lumivane：有 Bot 需要你': 'Lumivane: a Bot needs you',
  '系统钥匙串现在打不开，暂时连不上配对过的电脑。解锁钥匙串后再试。':
    'The system keychain can’t be opened now, so paired computers can’t be reached. Unlock it and try again.',
};
