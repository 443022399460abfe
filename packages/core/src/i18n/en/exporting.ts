/**
 * Words PDF export in English, from menu items to progress and failure. The first entry is a file
 * name: title "Trees" gives "Trees (map).pdf", so its ending must stay.
 */
export default {
  '{title}（节点）.pdf': '{title} (map).pdf',
  '只有桌面应用能生成 PDF': 'Only the desktop application can make PDFs',
  '导出 PDF…': 'Export as PDF…',
  '导出带备注的 PDF…': 'Export as PDF with notes…',
  '正在编译…': 'Compiling…',
  '编译失败，改用阅读排版导出': 'Compilation failed; exporting with the reader layout instead',
  '导出失败：{v0}': 'Export failed: {v0}',
} satisfies Record<string, string>;
