/**
 * Translates card relations and the library's warnings. Most relations come as two ends of a pair,
 * such as parent and child or essence and appearance, so both ends must be reworded together;
 * lover and friend stand alone. The warnings say what merging or deleting would lose, with {names}
 * listing the collections affected.
 */
export default {
  父母: 'parent',
  子女: 'child',
  本质: 'essence',
  表象: 'appearance',
  主人: 'master',
  仆人: 'servant',
  剩余的来处: 'source of the surplus',
  剩余: 'surplus',
  镜像的原型: 'original of the mirror image',
  镜像: 'mirror image',
  恋人: 'lover',
  朋友: 'friend',
  '这张卡片的图片或原文在另一个集合里，合并后就找不到了；可以把它挂在下面':
    'This card’s picture or source lies in another collection and would be lost by merging. You can hang it below instead',
  有文件读不出来: 'Some files can’t be read',
  '文件都还在，只是内容的格式不对或者打不开。用文本编辑器改好，再重新打开窗口就会回来。':
    'They are still there, but are damaged or can’t be opened. Mend them in a text editor and open the window anew, and they are back.',
  '这些集合的脑图里有它的卡片，也会跟着消失：{names}':
    'Maps of these collections show its cards, which will be missing there: {names}',
  '……（后面还有，编辑时能看到全文）': '… (there is more; edit it to see the whole text)',
  '卡片的文件读不出来：{path}': 'The card’s file can’t be read: {path}',
} satisfies Record<string, string>;
