/**
 * Words the music engine's failures, file replacement and folder pickers. {code} carries the exit
 * code and {ext} the extension of a file that is no song; the text on a stuck engine warns that
 * unanswered changes are lost.
 */
export default {
  '音乐引擎卡住了，已经把它结束。它没答复的修改没有存下来':
    'The music engine was stuck and has been ended. Changes that it had not answered are not saved',
  '音乐引擎意外退出了（{code}）': 'The music engine has ended unexpectedly ({code})',
  'tessik：接引擎端口失败': 'tessik: the engine’s port could not be attached',
  'tessik mirror：订阅回调出错': 'tessik mirror: a listener has failed',
  '导出 MIDI': 'Export MIDI',
  '{name} 已存在，要替换吗？': '{name} already exists. Replace it?',
  '这不是音乐工程文件（{ext}）': 'This is not a song file ({ext})',
  选声码器文件夹: 'Choose vocoder folder',
  选放素材的文件夹: 'Choose the folder with the samples',
  选音色模型文件夹: 'Choose voice model folder',
  选参考曲分析文件夹: 'Choose a reference analysis folder',
};
