/**
 * Words an import from Notion, from choosing pages through progress to the final tally and the
 * reasons why items are missing. In a form such as {pages|page|pages}, the name before the first
 * bar supplies the number and the rest are singular and plural; the number itself needs its own
 * {pages}. With sets = 1, pages = 12, dbs = 1 and files = 3 the tally reads "1 collection: 12
 * pages, 1 database, 3 pictures and attachments". Progress takes its noun from {total}, not
 * {done}, giving "1 of 12 pages". Notes on single failures quote the {title} so that the user can
 * find the page or database.
 */
export default {
  无标题: 'Untitled',
  导入已停止: 'The import was stopped',
  什么都没能导入: 'Nothing could be imported',
  导入完成: 'The import is done',
  '{sets} 个集合：{pages} 个页面、{dbs} 个数据库、{files} 个图片和附件':
    '{sets} {sets|collection|collections}: {pages} {pages|page|pages}, {dbs} {dbs|database|databases}, {files} {files|picture or attachment|pictures and attachments}',
  '{n} 个以前导入过，跳过了': '{n} skipped, imported before',
  '{n} 个失败': '{n} failed',
  '打开「{name}」': 'Open “{name}”',
  打开集合: 'Open the collection',
  'Notion 连接器没有提供读取页面的工具': 'The Notion connector offers no tool that reads pages',
  '这次导入没有做完，有些页面不在这里。再导入一次会得到一个新的集合，这一个不会被改动。':
    'This import was not finished, and some of it is missing here. Importing again makes a new collection and leaves this one as it is.',
  导入没有做完: 'Unfinished import',
  '「{title}」有一部分内容没取到': 'A part of “{title}” could not be fetched',
  '「{title}」里有一个附件拿不到下载地址': 'An attachment in “{title}” has no download address',
  '「{title}」里有一个附件没下载下来': 'An attachment in “{title}” could not be downloaded',
  '数据库「{title}」没有找到数据源': 'No data source was found for the database “{title}”',
  '数据库「{title}」可能只导入了一部分行（Notion 这次只给了 {n} 行）':
    'The database “{title}” may lack rows (Notion gave only {n} this time)',
  '数据库「{title}」的行没取到：{error}': 'The rows of the database “{title}” could not be fetched: {error}',
  导入停止时还没轮到它: 'The import was stopped before it',
  'Notion 还没连接：到 设置 → 工作区与工具 → 连接器 里连接':
    'Notion is not connected yet: connect it in Settings → Workspace & tools → Connectors',
  'Notion 连接器连不上：到 设置 → 工作区与工具 → 连接器 里看看':
    'The Notion connector can’t be reached: see Settings → Workspace & tools → Connectors',
  '已经有一个 Notion 导入在进行': 'An import from Notion is running already',
  没有选要导入的页面: 'No page was chosen',
  '正在读取 Notion…': 'Reading Notion…',
  'Notion 里没有找到可以导入的页面。': 'No page to import was found in Notion.',
  '每一项连同它下面的页面成为一个新集合。Notion 和现有的集合都不会被改动。':
    'Each becomes a new collection, with the pages below it. Nothing changes in Notion or in the collections you have.',
  导入: 'Import',
  '正在导入「{title}」': 'Importing “{title}”',
  '从 Notion 导入': 'Import from Notion',
  '{done} / {total} 个页面，{files} 个图片和附件':
    '{done} of {total} {total|page|pages}, {files} {files|picture or attachment|pictures and attachments}',
  在后台继续: 'Continue in the background',
} satisfies Record<string, string>;
