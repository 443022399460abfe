/*
 * Three tools for looking round the working folder: listing one folder, finding files by name and
 * searching their contents. Each holds its texts, its schema and a short approval card, and leaves
 * the work to the functions of workspace-files. All of them need a root, so guarded has checked
 * the working folder and refused stray place arguments before any run is reached.
 */
import { mt, tx } from '@lumivane/core/i18n';
import { permGuard } from '../../guard/index.ts';
import { globTool, grepTool, wsList } from '../../workspace-files/index.ts';
import { defineTool, flag, type MainTool, parameters, text } from './tool.ts';

/**
 * Shared by list_dir and glob, which call this argument dir, while grep calls its own path. The
 * names matter: refuseStrayPlace turns down list_dir with a path, or grep with a dir, instead of
 * quietly searching the whole working folder.
 */
const folder = () =>
  text(
    mt(
      '文件夹，相对于工作文件夹；默认就是工作文件夹',
      'A folder, relative to the working folder, which is the default',
    ),
  );

const listDir = () =>
  defineTool<{ dir?: string }>({
    name: 'list_dir',
    label: tx('列出文件夹'),
    hint: tx('看一个文件夹里有什么'),
    description: mt(
      '列出一个文件夹里的文件（带大小）和子文件夹（以 / 结尾），只列一层，最多 300 项。不显示 node_modules 和名字以 .git 开头的项。要在多层文件夹里找文件，用 glob。',
      'List the files (with sizes) and subfolders (ending in /) of one folder, one level deep, up to 300 entries. node_modules and names beginning with .git are left out. To find files across levels, use glob.',
    ),
    parameters: parameters({}, { dir: folder() }),
    approval: ({ dir }) => ({ title: tx('列出文件夹'), detail: dir || '.' }),
    needsRoot: true,
    run: ({ dir }, { root }) => wsList(dir ?? '.', root),
  });

const glob = () =>
  defineTool<{ pattern: string; dir?: string }>({
    name: 'glob',
    label: tx('查找文件'),
    hint: tx('按文件名查找'),
    description: mt(
      `按文件名模式查找文件，最近修改的在前，最多列 300 个。支持 *、**、? 和 {a,b}；* 不跨文件夹，要搜所有层级就以 **/ 开头。以点开头的名字要在模式里写出那个点。
跳过 node_modules、.git、dist、out、build、.next、.venv 和 __pycache__；要在它们里面找，把它作为 dir。`,
      `Find files by name pattern, most recently changed first, up to 300. Supports *, **, ? and {a,b}; * does not cross folders, so begin with **/ to search all levels. Names beginning with a dot match only when the pattern spells the dot.
Skips node_modules, .git, dist, out, build, .next, .venv and __pycache__; to look inside one of these, pass it as dir.`,
    ),
    parameters: parameters(
      { pattern: text(mt('例如 **/*.ts 或 src/**/*.{js,css}', 'For example **/*.ts or src/**/*.{js,css}')) },
      { dir: folder() },
    ),
    approval: ({ pattern, dir }) => ({ title: tx('查找文件'), detail: `${dir || '.'}\n${pattern}` }),
    needsRoot: true,
    // The signal goes along so that a search over many folders can end when the turn is stopped.
    run: ({ pattern, dir }, { root, signal }) => globTool(pattern, root, dir ?? '.', signal),
  });

const grep = () =>
  defineTool<{ pattern: string; path?: string; glob?: string; ignore_case?: boolean; files_only?: boolean }>({
    name: 'grep',
    label: tx('搜索内容'),
    hint: tx('在文件内容里搜索'),
    description: mt(
      `用 ripgrep 搜索文件内容，返回“路径:行号:内容”。每个文件最多 50 处，总共最多 400 行；跳过隐藏文件、二进制文件、.gitignore 忽略的文件和用户不让读的文件。
pattern 是 ripgrep 的正则表达式，逐行匹配，不支持前后查找；要按字面匹配 ( ) [ ] { } . 等符号，加反斜杠。范围很广时先用 files_only 看看在哪些文件里。`,
      `Search file contents with ripgrep; gives path:line:text. At most 50 matches per file and 400 lines in all; hidden files, binary files, what .gitignore names and what the user withholds are skipped.
pattern is a ripgrep regular expression, matched line by line, without look-around; put a backslash before ( ) [ ] { } . to match them literally. For a broad search, use files_only first to see where the matches are.`,
    ),
    parameters: parameters(
      { pattern: text(mt('正则表达式', 'A regular expression')) },
      {
        path: text(
          mt('要搜索的文件夹或单个文件；默认整个工作文件夹', 'A folder or one file; the working folder by default'),
        ),
        glob: text(mt('只搜这些文件，例如 *.py', 'Only files that match, for example *.py')),
        ignore_case: flag(mt('不区分大小写', 'Ignore case')),
        files_only: flag(mt('只列出文件名', 'List only the names of matching files')),
      },
    ),
    approval: ({ pattern, path, glob }) => ({
      title: tx('搜索内容'),
      detail: [path || '.', pattern, glob].filter(Boolean).join('\n'),
    }),
    needsRoot: true,
    // path and glob stay undefined if the model gave none, which leaves the default to grepTool.
    run({ pattern, path, glob, ignore_case: ignoreCase, files_only: filesOnly }, { sid, root, signal }) {
      // Approval covers the call as a whole, but a search of a folder may meet single files that
      // the user withholds. The guard therefore makes a test for this call, and grepTool gets it
      // along with the other options.
      const isWithheld = permGuard.withheld(sid, { tool: 'grep', input: { path } }, root);
      return grepTool(pattern, root, { path, glob, ignoreCase, filesOnly, isWithheld, signal });
    },
  });

export const searchTools = (): MainTool[] => [listDir(), glob(), grep()];
