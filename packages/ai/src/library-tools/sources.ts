/*
 * Declares the tools for a collection's sources: listing and reading them, and importing, filing,
 * moving, renaming and deleting them. The ones that change something also pass `write`, which
 * turns the call's arguments into a text saying what will be done; listing and reading have none,
 * and so stay available to bots with read access. Arguments come from the model and may be
 * missing, so the titles pass them through `said`, `named` or `dotted` before showing them. For
 * folders and moves one title function serves both `write` and `detail`, which keeps the two
 * wordings alike.
 */
import { mt, tx } from '@lumivane/core/i18n';
import { sourceExtensions } from '@lumivane/core/library';
import { importText } from '../guard/index.ts';
import { choice, flag, number, parameters, text, texts } from '../tool-schema/index.ts';
import { type Args, appTool, dotted, inPlace, items, named, said, setArgument } from './decl.ts';

/** In lower case, without the dot. */
export const IMPORT_EXT: ReadonlySet<string> = new Set(sourceExtensions);

/**
 * Ties the name to the output of `app_list_sources`, so both must show names in the same form.
 * `readSource` and `renameSource` share it.
 */
const source = () =>
  text(mt('原文的文件名，和 app_list_sources 里的一样', 'File name of the source, as app_list_sources shows it'));
/**
 * The form for several sources at once, used for moving and deleting.
 */
const sources = () => texts(mt('原文的文件名', 'File names of the sources'));

export const listSources = appTool({
  name: 'app_list_sources',
  label: () => tx('查看原文列表'),
  description: () =>
    mt(
      '列出一个集合的原文（PDF、文档、音视频、网页链接等）和原文文件夹，以及每份原文摘出了多少张卡片。',
      "List a collection's sources (PDFs, documents, recordings, web links and so on) and source folders, with the number of cards taken from each.",
    ),
  parameters: () => parameters({}, { set: setArgument() }),
  detail: ({ set }) => said(set),
});

export const readSource = appTool({
  name: 'app_read_source',
  label: () => tx('阅读原文'),
  description: () =>
    mt(
      '读一份原文的文字：PDF 按页，其他文档按节。一次约 20000 字，结尾会说明怎么接着读。在很长的原文里，先用 find 找到页码。做卡片用的原句（quote）要从这里的结果逐字复制。',
      'Read the text of a source: a PDF by page, other documents by section. One call gives about 20,000 characters and ends by saying how to go on. In a long source, locate the pages with find first. Copy the quotes for cards word for word from this text.',
    ),
  // Without `find`, `page` and `to` bound what is read, both included, and `offset` counts only
  // within the first page. With page 3, to 5 and offset 200, reading starts 200 characters into
  // page 3 and goes on to page 5. `find` lists places instead of reading, and `image` keeps to the
  // one page.
  parameters: () =>
    parameters(
      { source: source() },
      {
        set: setArgument(),
        page: number(
          mt(
            '从第几页（节）开始，从 1 数起，不是印在页面上的页码',
            'First page (or section), counted from 1; not the number printed on the page',
          ),
        ),
        to: number(mt('读到第几页（节）为止', 'Last page (or section)')),
        offset: number(
          mt('跳过第一页（节）开头的多少字', 'Characters to skip at the start of the first page (or section)'),
        ),
        find: text(
          mt('不读全文，只列出这段文字出现的地方', 'Instead of reading, list the places where this text occurs'),
        ),
        image: flag(
          mt(
            '只读 page 这一页 PDF，并附上它的图片，用来看图表和公式',
            'Read only the PDF page given by page and attach its picture, for figures and formulas',
          ),
        ),
      },
    ),
  // Page 3 with `to` 5 shows as `p.3–5`, and page 3 alone as `p.3`. `to` without `page` adds
  // nothing, because the range hangs on `page`.
  detail: ({ source, page, to, find }) => dotted(source, find, page && `p.${page}${to ? `–${to}` : ''}`),
});

export const importSource = appTool({
  name: 'app_import_source',
  label: () => tx('导入原文'),
  description: () =>
    mt(
      '把电脑上的文件复制进一个集合，作为原文（PDF、Markdown、文本、网页和办公文档等；图片不行）。一次最多 50 份，每份最大 300MB。重名时会自动换一个名字，以结果里的为准。要把你写的长文放进书库，先写成 .md 文件再导入。',
      'Copy files of this computer into a collection as sources (PDF, Markdown, text, web and office documents and more; not pictures). At most 50 at once, 300MB each. A name that is taken gets a number: use the names in the result. To put a long text of yours into the library, write it to a .md file and import that.',
    ),
  // Nothing is required, because the files may come in `paths` or, for a single one, in `path`. A
  // call with neither therefore fits these parameters, and the code that imports has to deal with
  // it.
  parameters: () =>
    parameters(
      {},
      {
        set: setArgument(),
        paths: texts(
          mt(
            '文件的路径：绝对路径、~/… 或相对于工作文件夹',
            'Paths of the files: absolute, ~/… or relative to the working folder',
          ),
        ),
        path: text(mt('只有一份时可以代替 paths', 'For a single file, in place of paths')),
        folder: text(mt('放进这个原文文件夹，没有就新建', 'Source folder to put them in; it is made if missing')),
      },
    ),
  // Without a named collection the text speaks of the open one. `set` must follow the spread, or
  // the model's own value would replace this fallback; the original `args` stay as they were.
  write: (args) => importText({ ...args, set: said(args.set) || tx('打开的集合') }),
  // Joins `paths` and `path` and shows only the last piece of each, split at either kind of slash:
  // `~/Papers/a.pdf` becomes `a.pdf`, and `C:\docs\b.md` becomes `b.md`. The `write` text above is
  // given the full paths.
  detail: ({ path, paths, set }) =>
    dotted(named([...items(paths), ...(path ? [path] : [])].map((file) => said(file).split(/[\\/]/).at(-1))), set),
});

/**
 * Words one folder action for the user, for `write` as well as `detail`.
 */
function folderTitle({ action, folder: path, name, parent }: Args): string {
  const folder = said(path);
  if (action === 'create') return tx('新建原文文件夹「{folder}」', { folder });
  if (action === 'rename') return tx('把「{from}」改名为「{to}」', { from: folder, to: said(name) });
  // A missing `parent` means the top level, shown as `/`: moving `Papers/2024` without one reads
  // as a move to `/`.
  if (action === 'move') return tx('把 {what} 移到「{to}」', { what: folder, to: said(parent) || '/' });
  // Reached by `delete`, and by any action not matched above. A new action needs its own branch
  // before this line, or it would be announced as dissolving the folder.
  return tx('解散原文文件夹「{folder}」', { folder });
}

export const sourceFolder = appTool({
  name: 'app_source_folder',
  label: () => tx('整理原文文件夹'),
  description: () =>
    mt(
      '新建、改名、移动或解散集合里的原文文件夹。解散（delete）只去掉文件夹，里面的东西移到上一层，不会删除原文。',
      'Create, rename, move or dissolve a source folder of a collection. Dissolving (delete) removes only the folder: what it holds moves up one level, and no source is deleted.',
    ),
  // `name` matters only to `rename` and `parent` only to `move`, so both are optional and their
  // texts begin with the action they belong to.
  parameters: () =>
    parameters(
      {
        action: choice(['create', 'rename', 'move', 'delete'], mt('做什么', 'What to do')),
        folder: text(mt('文件夹的路径，如 论文/2024', 'Path of the folder, such as Papers/2024')),
      },
      {
        set: setArgument(),
        name: text(mt('rename：新名字', 'rename: the new name')),
        parent: text(
          mt('move：移进这个文件夹；不传就是最上层', 'move: the folder to move it into; by default the top level'),
        ),
      },
    ),
  write: (args) => inPlace(folderTitle(args), args),
  detail: folderTitle,
});

/**
 * The target is the new collection, the folder, or both. With neither, the sources go to the top
 * level of their own collection, shown as `/`.
 */
const moveTitle = ({ sources, to_set, folder }: Args) =>
  tx('把 {what} 移到「{to}」', { what: named(sources), to: dotted(to_set, folder) || '/' });

export const moveSources = appTool({
  name: 'app_move_sources',
  label: () => tx('移动原文'),
  description: () =>
    mt(
      '把原文移到一个文件夹，或移到另一个集合。从中摘出的卡片一起过去，照样能跳回原文；原来的脑图继续显示它们。',
      'Move sources into a folder, or into another collection. The cards taken from them go along and still jump to them; the maps that showed these cards go on doing so.',
    ),
  // `set` says where the sources are now and `to_set` where they go. `folder` must already exist
  // here, unlike in `importSource`, which makes a missing one.
  parameters: () =>
    parameters(
      { sources: sources() },
      {
        set: setArgument(),
        folder: text(
          mt('已有的目标文件夹；不传就是最上层', 'Existing folder to move them into; by default the top level'),
        ),
        to_set: text(mt('目标集合，只在要换集合时传', 'Target collection, only to change collection')),
      },
    ),
  write: (args) => inPlace(moveTitle(args), args),
  detail: moveTitle,
});

export const renameSource = appTool({
  name: 'app_rename_source',
  label: () => tx('给原文改名'),
  description: () =>
    mt(
      '给一份原文改名。扩展名不变，卡片照样能跳回它。',
      'Rename a source. Its extension stays, and its cards still jump to it.',
    ),
  parameters: () => parameters({ source: source(), name: text(mt('新名字', 'The new name')) }, { set: setArgument() }),
  write: (args) => inPlace(tx('把「{from}」改名为「{to}」', { from: said(args.source), to: said(args.name) }), args),
  // The short form of the same two names, such as `a.pdf → b`.
  detail: ({ source, name }) => `${said(source)} → ${said(name)}`,
});

/**
 * The only tool in this group that sets `confirm`. The cards outlive their sources but lose the
 * way back to them, so the description asks for whole file names and an explicit wish of the user.
 */
export const deleteSources = appTool({
  name: 'app_delete_sources',
  label: () => tx('删除原文'),
  description: () =>
    mt(
      '把原文移到书库的回收站。从它们摘出的卡片会保留，但跳不回原文。只在用户要求删除时用，并写完整的文件名。',
      "Move sources to the library's trash. Cards taken from them stay but can no longer jump to them. Use it only when the user asks for a deletion, and give whole file names.",
    ),
  parameters: () => parameters({ sources: sources() }, { set: setArgument() }),
  write: (args) => inPlace(tx('删除原文「{name}」', { name: named(args.sources) }), args),
  confirm: true,
  detail: ({ sources }) => named(sources),
});
