export default {
  '脑图不存在：{mKey}': 'There is no mind map {mKey}',
  '（图片）': '(picture)',
  要粘贴到的卡片不在了: 'The card to paste under is no longer there',
  剪下来的那张脑图不在了: 'The mind map that this was cut from is no longer there',
  要复制的卡片不在了: 'The card to copy is no longer there',
} satisfies Record<string, string>;
