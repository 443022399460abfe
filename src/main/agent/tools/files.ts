/*
 * Gives the model its tools to read, write and edit files in the working folder. Both changing
 * tools run through changeFile, which takes a checkpoint, does the write, and settles the
 * checkpoint whatever happens. A record of what each reader has seen, kept per conversation and
 * subagent, links reading to writing: readFile fills it, and writeFile consults it before it
 * replaces anything. Approval cards show a diff that is worked out before the file is touched.
 */
import { mt, tx } from '@lumivane/core/i18n';
import { inWorkspace, wsWritable } from '../../workspace/index.ts';
import {
  type FileChange,
  MAX_KEPT_DIFF,
  ownFile,
  previewEdit,
  previewWrite,
  readFileTool,
  unifiedDiff,
  wsEdit,
  wsWrite,
} from '../../workspace-files/index.ts';
import { captureFile, checkpoints } from '../checkpoints/index.ts';
import { seenFiles } from '../seen-files/index.ts';
import { defineTool, flag, type MainTool, number, parameters, type ToolContext, text } from './tool.ts';

const filePath = () => text(mt('文件路径，相对于工作文件夹', 'Path of the file, relative to the working folder'));

/**
 * A subagent has a record of its own, under its id or else its label, so what it has read does not
 * count as read by the main conversation, or the other way round.
 */
const seenBy = ({ sid, asker }: ToolContext) => seenFiles(sid, asker && (asker.id ?? asker.label));

/** Nothing is written without its checkpoint. */
async function changeFile(
  name: string,
  isWhole: boolean,
  context: ToolContext,
  write: () => Promise<{ reply: string; change: FileChange }>,
) {
  const { sid, root, signal } = context;
  // Stands outside the try: when the path is not writable or the checkpoint fails, nothing has
  // been written and there is nothing to settle.
  const path = await captureFile(sid, wsWritable(name, root), root);
  try {
    // Taking the checkpoint may last a while; a call cancelled meanwhile stops here, before the
    // file changes.
    signal?.throwIfAborted();
    // Opened before the write and closed only after it succeeds. After a failed write the change
    // is never marked as finished.
    const endChange = await seenBy(context).beginChange(path, isWhole);
    const { reply, change } = await write();
    await endChange();
    const diff = unifiedDiff(name, change);
    // A diff longer than MAX_KEPT_DIFF is left out of the details, which then carry the path
    // alone; one of exactly that length is kept.
    return { text: reply, details: diff.length > MAX_KEPT_DIFF ? { path } : { path, diff } };
  } finally {
    // Also runs when the write fails. Its own error is swallowed, so the model gets the reply or
    // the real cause.
    await checkpoints.settle(sid, path).catch(() => {});
  }
}

const readFile = () =>
  defineTool<{ path: string; offset?: number; limit?: number }>({
    name: 'read_file',
    label: tx('读取文件'),
    hint: tx('读文本文件，或者看图片'),
    description: mt(
      `读取一个文件。文本按行返回，每行前面是行号和一个制表符（它们不是文件内容）；png、jpg、gif、webp 图片会直接给你看。
默认从头读 2000 行，没读完时结尾会告诉你下一个 offset。超过 2000 个字符的行会被截断。
一般的文件整个读；很大的文件先用 grep 找到位置，再用 offset 和 limit 读那一段。要读几个文件，就在同一条回复里一起调用。`,
      `Read a file. Text comes as lines, each preceded by its number and a tab (these are not part of the file); png, jpg, gif and webp pictures are shown to you.
It reads 2000 lines from the start by default; when more remain, the result ends with the next offset. Lines over 2000 characters are cut.
Read ordinary files whole. In a very large one, find the place with grep, then read it with offset and limit. To read several files, make the calls together in one reply.`,
    ),
    parameters: parameters(
      { path: filePath() },
      {
        offset: number(mt('从第几行开始，第一行是 1', 'First line to read, counting from 1')),
        limit: number(mt('读多少行，最多 5000', 'Number of lines, at most 5000')),
      },
    ),
    needsRoot: true,
    approval: ({ path }) => ({ title: tx('读取文件'), detail: path }),
    async run({ path, offset, limit }, context) {
      const { root, signal } = context;
      // The read is noted before the content is fetched. A change between the two then shows up as
      // newer than the record, not as something the model has seen.
      await seenBy(context).read(inWorkspace(path, root));
      return readFileTool(path, root, { offset, limit, signal });
    },
  });

/** Who can't read files may replace them unseen. */
async function requireSeen({ path }: { path: string }, context: ToolContext): Promise<void> {
  // Does nothing for a context that has no reading tool, which could never meet the demand.
  if (context.readsFiles) await seenBy(context).mayReplace(wsWritable(path, context.root), path);
}

const writeFile = () =>
  defineTool<{ path: string; content: string }>({
    name: 'write_file',
    label: tx('写入文件'),
    hint: tx('新建文件，或者整个重写'),
    description: mt(
      `新建一个文件，或者用 content 替换它的全部内容（UTF-8）。缺少的文件夹会自动创建。
修改已有的文件请用 edit_file：它只动你指定的地方，并保留文件的编码和换行符。覆盖已有的文件之前必须先读它；读过之后又被别人改了，就要重新读。content 必须完整，不能用“其余不变”之类的话代替。`,
      `Create a file, or replace all of its content with content (UTF-8). Missing folders are created.
To change an existing file use edit_file, which touches only what you name and keeps the file's encoding and line ends. Read an existing file before you overwrite it, and again if others have changed it since. content must be complete: no placeholders such as "rest unchanged".`,
    ),
    parameters: parameters({ path: filePath(), content: text(mt('文件的完整内容', 'The whole content of the file')) }),
    needsRoot: true,
    overwrites: true,
    // Computes the change without making it, so the user judges the actual difference and not the
    // whole new content.
    approval: async ({ path, content }, root) => ({
      title: tx('写入文件'),
      detail: unifiedDiff(path, await previewWrite(path, content, root)),
    }),
    // Of a file outside nothing is told before the user has allowed it.
    check: async (args, context) => void (ownFile(args.path, context.root) && (await requireSeen(args, context))),
    // requireSeen goes along to wsWrite and is asked again there. The earlier check covers the
    // chat's own files only, and the file may have changed while the card was open.
    run: (args, context) =>
      changeFile(args.path, true, context, () =>
        wsWrite(args.path, args.content, context.root, () => requireSeen(args, context)),
      ),
  });

interface EditArgs {
  path: string;
  old_text: string;
  new_text: string;
  replace_all?: boolean;
}

/**
 * Turns the model's argument names into those of the workspace functions. Preview and write both
 * use it, so the card shows the same edit that is then made.
 */
const editOf = (args: EditArgs) => ({ oldText: args.old_text, newText: args.new_text, replaceAll: args.replace_all });

const editFile = () =>
  defineTool<EditArgs>({
    name: 'edit_file',
    label: tx('修改文件'),
    hint: tx('替换文件里的一段文字'),
    description: mt(
      `把文件里的一段原文替换成新的文字。先读文件，再修改。
old_text 必须与文件内容逐字一致，包括缩进和空行，但不要带 read_file 加的行号和制表符。它在文件里必须只出现一次：带上刚好够用的前后几行。要替换每一处（比如改名），设 replace_all。new_text 为空就是删除。
改几个地方就调用几次，可以放在同一条回复里，它们按顺序执行。没有找到原文时，重新读那一段，不要凭记忆再猜。成功之后不必再读一遍。`,
      `Replace an exact piece of text in a file. Read the file first.
old_text must match the file character for character, including indentation and blank lines, but without the line numbers and tabs that read_file adds. It must occur exactly once, so include just enough surrounding lines; to replace every occurrence (a rename, say), set replace_all. An empty new_text deletes the text.
For several places make several calls; those in one reply run in order. If the text is not found, read that part again instead of guessing. After a success there is no need to read the file again.`,
    ),
    parameters: parameters(
      {
        path: filePath(),
        old_text: text(mt('要替换的原文，不能为空', 'The exact text to replace; not empty')),
        new_text: text(mt('替换成的文字', 'The text to put in its place')),
      },
      { replace_all: flag(mt('替换所有出现的地方', 'Replace every occurrence')) },
    ),
    needsRoot: true,
    // The preview looks for old_text in the file as it is now, so the card is built from its real
    // content.
    approval: async (args, root) => ({
      title: tx('修改文件'),
      detail: unifiedDiff(args.path, await previewEdit(args.path, editOf(args), root)),
    }),
    // Passes false for a whole replacement and makes no requireSeen call: an edit names the text
    // it expects to find, while write_file replaces everything blindly.
    run: (args, context) => changeFile(args.path, false, context, () => wsEdit(args.path, editOf(args), context.root)),
  });

export const fileTools = (): MainTool[] => [readFile(), writeFile(), editFile()];
