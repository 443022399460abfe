/**
 * Explains the limits of music in the browser, where there is no AI or engine. One text calls a
 * recorded example silent and another says it can be played, so the two are not interchangeable.
 */
export default {
  '浏览器里没有 AI。在应用里可以和它一起写歌。':
    'There is no AI in the browser. In the application you can write songs with it.',
  只读示例: 'Read-only example',
  '录好的示例没有声音，也不能修改': 'A recorded example is silent and can’t be changed',
  '这是录好的示例，能播放和查看，不能修改':
    'This is a recorded example: you can play and look at it, but not change it',
  录这个示例时没有做过这一步: 'This step wasn’t taken when the example was recorded',
  '这里没有音乐引擎。打开录好的示例，可以播放和查看。':
    'There is no music engine here. Open the recorded example to play it and look around.',
};
