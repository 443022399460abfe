/**
 * Serves the list of sources: sorting, folders, web links, deleting and moving. The delete warning
 * is put together from parts, with {v0} as the place for a sentence about excerpted cards. Those
 * sentences end in a space, since the warning goes straight on with "You can undo this"; without
 * it the two would run together. One card has its own key, which allows singular wording
 * throughout, while 3 cards give "The 3 cards excerpted from it stay".
 */
export default {
  更多操作: 'More actions',
  排序: 'Sort',
  自己排的顺序: 'My own order',
  按名字: 'By name',
  最近添加的在前: 'Latest added first',
  '把文件拖进来，或点上面的按钮导入。': 'Drag files in, or import them with the button above.',
  名字: 'Name',

  文件夹的名字: 'Name of the folder',
  在里面新建文件夹: 'New folder in here',
  '导入到这里…': 'Import into it…',
  '拆掉文件夹，留下原文': 'Remove the folder, keep its sources',
  放进文件夹: 'Put into a folder',
  不放进文件夹: 'No folder',
  '移到别的集合…': 'Move to another collection…',

  '添加网页链接…': 'Add a web link…',
  添加网页链接: 'Add a web link',
  添加: 'Add',
  '这不是网页地址：{typed}': 'This is no web address: {typed}',

  '删除「{deleting}」？': 'Delete “{deleting}”?',
  '文件会移到书库的回收站（.trash 文件夹）。{v0}删完马上可以撤销（⌘Z 或工具栏的撤销）。':
    'The file moves to the library’s trash (the .trash folder). {v0}You can undo this right away (⌘Z or the undo button).',
  '从它摘出来的 1 张卡片都会保留（文字、图片都在），只是暂时跳不回原文。':
    'The card excerpted from it stays, with its text and picture, but can’t lead back to the source for now. ',
  '从它摘出来的 {n} 张卡片都会保留（文字、图片都在），只是暂时跳不回原文。':
    'The {n} {n|card|cards} excerpted from it stay, with their texts and pictures, but can’t lead back to the source for now. ',
  '删除原文「{name}」': 'Delete source “{name}”',
  '「{name}」已经不在这里：它被删掉了，或者移走了。': '“{name}” is no longer here: it was deleted or moved away.',
  '「{name}」移到了「{set}」。': '“{name}” has moved to “{set}”.',
  去那里接着读: 'Go on reading there',
  '移动原文「{name}」': 'Move source “{name}”',
} satisfies Record<string, string>;
