/**
 * Words the mode in which a song is made from start to finish without questions, covering its
 * switches, consent, progress and reasons for stopping. The consent texts describe two outcomes
 * for a check that keeps failing: with consent the work moves to the next stage, without it the
 * work stops there, so these texts must stay in step with each other. Messages about permissions
 * name the {rule} and the {tool} that block the run, since the user has to change the rule before
 * going on. {n|request|requests} chooses the noun by number: 1 gives "1 request", 3 gives "3
 * requests".
 */
export default {
  全自动: 'Full auto',
  '全自动：一句话做完整首歌，中途不再问你':
    'Full auto: one sentence becomes a whole song, and you are not asked on the way',
  让模型试听: 'Let the model listen',
  '让模型试听：每次听诊以后，把两段短音频发给模型的提供方':
    'Let the model listen: after each check of the mix, two short clips go to the model’s provider',
  接着自动: 'Resume Full auto',
  '同意放行，接着自动': 'Let it move on, and resume',
  '接着做要你同意：有检查一直过不去时，直接进下一阶段，不停下来等你':
    'To go on it needs your consent: where a check keeps failing, it moves to the next stage and doesn’t wait for you',
  卡住时替我放行: 'When stuck, move on for me',
  '有检查一直过不去时，不停下来等你，直接进下一阶段。没有这个许可，全自动会在第一个过不去的地方停下':
    'Where a check keeps failing, it moves to the next stage instead of waiting for you. Without this consent, full auto stops at the first such place',
  接手: 'Take over',
  '全自动停下，之后由你说一句、它做一步': 'Full auto stops, and from then on it does what you say, step by step',
  '正在开始…': 'Starting…',
  '在音乐模式里打开这首歌，就看得到它做到了哪里': 'Open this song in Music mode to see how far it is',
  等你同意放行: 'Waits for your consent',
  '{n} 次请求': '{n} {n|request|requests}',
  '停在「{stage}」': 'Stopped at “{stage}”',
  '说一句要什么歌，它从蓝图一直做到母带，中途不再问你。随时可以停下或接手':
    'Say which song you want: it goes from the blueprint to the master without asking. You can stop it or take over at any time',
  '这首歌已经走完所有阶段。要改哪里，关掉「全自动」直接说':
    'This song has gone through every stage. To change something, turn Full auto off and just say it',
  这台电脑上的音乐引擎还不支持全自动: 'This computer’s music engine does not support full auto yet',
  '音乐引擎没有收下这个许可，再试一次': 'The music engine did not take this consent. Try again',
  '全自动进行时不收消息，已经放回输入框。关掉「全自动」就能接手':
    'Full auto takes no messages while it works, so yours is back in the text box. Turn Full auto off to take over',
  全自动进行中: 'Full auto is at work',
  全自动进行时不收消息: 'Full auto takes no messages while it works',
  '这段对话不再属于这首歌，全自动停下了': 'This chat no longer belongs to the song, so full auto has stopped',
  '权限是「计划」时只看不改，不能全自动。换一个权限再接着来':
    'At the permission level “Plan” nothing is changed, so full auto can’t run. Choose another level and go on',
  '你的权限规则 {rule} 不许直接用「{tool}」，全自动又不能问你。改了规则再接着来':
    'Your permission rule {rule} doesn’t let “{tool}” run unasked, and full auto can’t ask you. Change the rule and go on',
  '另一段对话正在全自动做这首歌。先在那里停下它': 'Another chat is making this song on full auto. Stop it there first',
  模型太久没有回答: 'The model took too long to answer',
};
