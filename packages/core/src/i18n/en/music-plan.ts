/**
 * Gives the English wording for a song's plan: importing a reference, showing where a field's
 * value came from, and moving between stages. The tag in '方案⟨音乐⟩' is part of the key and tells
 * this use of the word from others; the English value leaves it out, so users see just "Plan".
 * Origin labels are kept short, as in "You", "AI" or "Default", while {stage} and {from} name the
 * stages in progress messages.
 */
export default {
  歌曲方案: 'Song plan',
  '方案⟨音乐⟩': 'Plan',
  '写下你要的，空着的由 AI 补上。它按阶段写这首歌时，每一步都先读这里。':
    'Write down what you want; the AI fills in the rest. When it writes the song in stages, it reads this before each step.',
  '还没存进工程：{e}': 'Not saved in the song yet: {e}',
  '从参考曲开始…': 'Begin with a reference…',
  '选一个参考曲的分析文件夹，里面有 analysis.json':
    'Choose the folder of a reference’s analysis, with an analysis.json',
  已导入参考曲种子: 'The reference is in the plan',
  参考曲种子: 'From the reference',
  '没映射的 {n} 项': '{n} without a place in the plan',
  '这个文件夹里没有 analysis.json': 'There is no analysis.json in this folder',
  文件太大: 'The file is too large',
  '文件不是有效的 JSON': 'The file is no valid JSON',
  引擎读不懂这份分析: 'The engine can’t read this analysis',

  // Where a field's value comes from
  你写的: 'You',
  'AI 补的': 'AI',
  参考曲描述: 'Reference, described',
  参考曲测量: 'Reference, measured',
  引擎默认: 'Default',
  作者标注: 'Annotated',
  测量音域: 'Measure range',
  量不出稳定的音域: 'No steady range',
  没量成: 'Not measured',
  是: 'Yes',
  否: 'No',
  '加一项：{name}': 'Add to {name}',

  // Stages
  各阶段都完成了: 'All stages are done',
  '现在在「{stage}」': 'Now: {stage}',
  '退回…': 'Send back…',
  '你把歌从「{from}」退了回来。': 'You sent the song back from “{from}”.',
  '改好了，交还给 AI': 'Done, back to the AI',
  出口检查提醒: 'Before this stage ends',
  只警告: 'Warnings only',
  '这一阶段的 AI 看到的方案': 'What the AI of a stage reads',
};
