/**
 * Words the refusals and failures around collections, cards, mind maps, sources, encodings and
 * folders. Placeholder names are part of a key, so {parentNode}, {newParent} and {nodeId} need
 * separate entries even though their English is alike; the same goes for {name} and {fileName} in
 * the unsupported-format message. English may move a placeholder: {names} opens the Chinese notice
 * about a change made elsewhere but follows a colon here. The descriptions that fit there, such as
 * "card “{t}”", therefore start in lower case: "changed elsewhere: card “Cells”." Capitals in them
 * would break that sentence.
 */
export default {
  文件不能放在这里: 'Files can’t be dropped here',
  '文件夹不能放进来，里面的文件可以': 'A folder can’t be dropped here, but the files in it can',
  '「{name}」里装的是子集合，不能直接放文件，请放进它的某个子集合：{kids}':
    '“{name}” holds other collections, so it can’t take files directly. Put them into one of these: {kids}',
  '集合不存在：{set}': 'There is no collection “{set}”',
  未命名集合: 'Untitled collection',
  总览: 'Overview',
  回收站里找不到这个集合: 'This collection is no longer in the trash',
  '已经有叫「{set}」的集合了，没有放回去':
    'There is already a collection named “{set}”, so this one stays in the trash',

  '卡片不存在：{card}': 'There is no card {card}',
  '脑图不存在：{key}': 'There is no mind map {key}',
  '节点不存在：{parentNode}': 'There is no node {parentNode}',
  '节点不存在：{newParent}': 'There is no node {newParent}',
  '节点不存在：{nodeId}': 'There is no node {nodeId}',
  '节点已存在：{nodeId}': 'There is already a node {nodeId}',
  根节点不能移动: 'The root can’t be moved',
  根节点不能删除: 'The root can’t be deleted',
  根节点不能合并: 'The root can’t be merged',
  不能移到自己的子节点下: 'A node can’t be moved under its own children',
  不能和自己合并: 'A card can’t be merged with itself',
  '独立卡片没有上级：拖到某张卡片上就能连上': 'A free card has no parent. Drag it onto a card to connect it',
  这一段不存在: 'This excerpt no longer exists',

  '卡片「{t}」': 'card “{t}”',
  一张卡片: 'a card',
  '{names}刚在别处改过，所以这一步没有做。先看看现在的内容':
    'Nothing was done, because this was just changed elsewhere: {names}. Look at what is there now first',
  '脑图「{v0}」': 'mind map “{v0}”',
  '原文「{v0}」': 'source “{v0}”',
  '文件夹还在：里面有文件和上一层的重名，请先改名':
    'The folder stays: some of its files have the same names as those one level up. Rename them first',
  '不能确定这个文件是什么编码，写入可能损坏它，所以没有动。可以先用别的程序把它另存为 UTF-8。':
    'It isn’t certain how this file is encoded, and writing into it could damage it, so it was left alone. Another program can save it as UTF-8 first.',
  '这个文件的编码是 {name}，存不了「{signs}」。可以先把文件另存为 UTF-8。':
    'This file is encoded in {name}, which has no “{signs}”. Save the file as UTF-8 first to use it.',
  '这个文件的编码是 {name}，在这里不能修改': 'This file is encoded in {name} and can’t be changed here',
  '没能保存：现在读不到 {path}，请稍后再试': 'Not saved: {path} can’t be read right now. Please try again later',

  找不到这份原文: 'This source can’t be found',
  '现在读不到这份原文：{name}': 'This source can’t be read right now: {name}',
  '暂不支持的格式：{name}': 'This format isn’t supported yet: {name}',
  '图片不能当文档导入。打开它，复制，再粘贴到脑图上，就成了一张卡片。':
    'A picture can’t be imported as a document. Open it, copy it and paste it on the mind map: it becomes a card.',
  '压缩包要先解压，再导入里面的文件。': 'Unpack it first, then import the files in it.',
  '在打开它的程序里存成 PDF、Word 或纯文本，就能导入。':
    'Save it as PDF, Word or plain text in the program that opens it, and import that.',
  '暂不支持的格式：{fileName}': 'This format isn’t supported yet: {fileName}',
  '名字不能为空，也不能以点开头': 'A name can’t be empty or begin with a dot',
  '已经有叫「{name}」的原文了': 'There is already a source named “{name}”',
  '已经有叫「{name}」的原文了，没有放回去': 'There is already a source named “{name}”, so this one stays in the trash',
  找不到这个文件夹: 'This folder can’t be found',
  文件夹的名字不能为空: 'A folder needs a name',
  不能放进它自己里面: 'A folder can’t be put into itself',
  '这里已经有叫「{n}」的文件夹了': 'There is already a folder named “{n}” here',
  '那里已经有叫「{base}」的文件夹了': 'There is already a folder named “{base}” there',
} satisfies Record<string, string>;
