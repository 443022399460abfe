export default {
  导入已停止: 'The import was stopped',
  导入完成: 'The import is done',
  '{sets} 个集合：{pages} 个页面、{dbs} 个数据库、{files} 个图片和附件':
    '{sets} collection(s): {pages} page(s), {dbs} database(s), {files} picture(s) and attachment(s)',
  '{n} 个以前导入过，跳过了': '{n} skipped, imported before',
  '{n} 个失败': '{n} failed',
  '打开「{name}」': 'Open “{name}”',
  打开集合: 'Open the collection',
} satisfies Record<string, string>;
