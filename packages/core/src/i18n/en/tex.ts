/**
 * Holds the English for compiling and editing LaTeX documents, keyed by the Chinese text. “Line
 * {line}: {message}” has only four letters of its own, under the ten that `isTelling` in filled.ts
 * asks for, so it is recognised backwards only in text known to be the program's own. Its
 * `{message}` ends the line and can therefore be translated separately, while `{line}` is passed
 * on as it is.
 */
export default {
  '这台电脑没法限制 LaTeX 能读哪些文件，所以只能在电脑上编译':
    'This computer can’t limit which files LaTeX reads, so compiling works only on the computer itself',
  '没有找到 LaTeX 引擎。可以安装 Tectonic（brew install tectonic）或 MacTeX。':
    'No LaTeX engine found. Install Tectonic (brew install tectonic) or MacTeX.',
  '文件名里有引号、反引号、反斜杠或 $，不能编译。请先改名。':
    'A file whose name holds a quotation mark, a backtick, a backslash or $ can’t be compiled. Rename it first.',
  '这份文档要用 XeLaTeX 编译。请先安装它（Debian：texlive-xetex 和 texlive-lang-chinese）。':
    'This document needs XeLaTeX. Install it first (Debian: texlive-xetex and texlive-lang-chinese).',
  '编译失败（退出码 {code}）': 'Compilation failed (exit code {code})',
  '这不是文本文件，扩展名可能写错了。': 'This is not a text file. Its extension may be wrong.',
  这个文件正在被别处不断改动: 'The file keeps being changed elsewhere',
  编辑工具条: 'Editing toolbar',
  '改动还没能保存，所以没有编译。': 'Your changes could not be saved yet, so nothing was compiled.',
  '已编译：{name}（在左栏原文里）': 'Compiled: {name} (among the sources on the left)',
  '编译中…': 'Compiling…',
  编译失败: 'Compilation failed',
  '第 {line} 行：{message}': 'Line {line}: {message}',
  转到这一行: 'Go to line',
  编译日志: 'Log',
  '编译 PDF': 'Compile PDF',
  编辑源文件: 'Edit source',
} satisfies Record<string, string>;
