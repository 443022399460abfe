import { mt } from '@lumivane/core/i18n';
import { decodeText, requireCertain } from '@lumivane/core/text';
import { textFile, wholeText, withText } from '../text-file/index.ts';
import { inWorkspace, reallyInside, wsWritable } from '../workspace/index.ts';
import { readRegularFile, writeThrough } from './regular-file.ts';

const MAX_EDITED_BYTES = 20_000_000;
const MAX_COMPARED_BYTES = 2_000_000;

export interface Edit {
  oldText: string;
  newText: string;
  replaceAll?: boolean;
}

/** A file's text, with line feeds for line ends. `before` is null when there is no former text to show. */
export interface FileChange {
  before: string | null;
  after: string;
}

const withLineFeeds = (text: string) => text.replace(/\r\n?/g, '\n');

/** Replaces an exact text; `done` gives the reply for the model. */
function editText(text: string, { oldText, newText, replaceAll }: Edit) {
  const pieces = oldText ? text.split(oldText) : [text];
  const count = pieces.length - 1;
  if (count === 0) {
    throw new Error(
      mt(
        '没有找到要替换的原文（old_text 必须与文件内容完全一致）',
        'The text to replace was not found (old_text must match the file content exactly)',
      ),
    );
  }
  if (count > 1 && !replaceAll) {
    throw new Error(
      mt(
        `old_text 在文件里出现了 ${count} 次，请包含更多上下文让它唯一，或设 replace_all`,
        `old_text appears ${count} times in the file; include more context to make it unique, or set replace_all`,
      ),
    );
  }
  const several = count > 1 ? mt(`（替换了 ${count} 处）`, ` (${count} replacements)`) : '';
  return { text: pieces.join(newText), done: (path: string) => mt(`已修改 ${path}`, `Edited ${path}`) + several };
}

/**
 * What a file's bytes become by an edit; `done` gives the reply for the model, which sees no line ends, so they take no
 * part in matching. Every byte outside the replaced text stays, and the new text gets the file's encoding and line ends.
 */
export function editBytes(found: Uint8Array, edit: Edit) {
  const file = textFile(found);
  requireCertain(file.encoding);
  const before = withLineFeeds(file.text);
  const { text, done } = editText(before, {
    ...edit,
    oldText: withLineFeeds(edit.oldText),
    newText: withLineFeeds(edit.newText),
  });
  return { bytes: withText(file, text), change: { before, after: text }, done };
}

const planEdit = async (absolute: string, edit: Edit) =>
  editBytes(await readRegularFile(absolute, MAX_EDITED_BYTES), edit);

/** What an edit would do; throws when it cannot be made. A file behind a link that leads out is not looked at. */
export async function previewEdit(path: string, edit: Edit, root: string): Promise<FileChange> {
  const absolute = ownFile(path, root);
  return absolute ? (await planEdit(absolute, edit)).change : { before: edit.oldText, after: edit.newText };
}

export async function previewWrite(path: string, content: string, root: string): Promise<FileChange> {
  const absolute = ownFile(path, root);
  const bytes = absolute ? await readRegularFile(absolute, MAX_COMPARED_BYTES).catch(() => null) : null;
  const before = bytes && withLineFeeds(decodeText(bytes));
  return { before: before?.includes('\0') ? null : before, after: withLineFeeds(content) };
}

/** The absolute path of a file that lies in the workspace, also when links are followed. */
export function ownFile(path: string, root: string): string | null {
  try {
    const absolute = inWorkspace(path, root);
    return reallyInside(absolute, root) ? absolute : null;
  } catch {
    return null;
  }
}

/** Creates a file in UTF-8, or replaces one in its own encoding. `check` may still refuse when it is this write's turn. */
export async function wsWrite(path: string, content: string, root: string, check?: () => Promise<void>) {
  const absolute = wsWritable(path, root);
  const change = await previewWrite(path, content, root);
  await writeThrough(absolute, async () => {
    await check?.();
    return wholeText(await readRegularFile(absolute, MAX_EDITED_BYTES).catch(() => null), content);
  });
  const reply = mt(`已写入 ${path}（${content.length} 个字符）`, `Wrote ${path} (${content.length} characters)`);
  return { reply, change };
}

export async function wsEdit(path: string, edit: Edit, root: string): Promise<{ reply: string; change: FileChange }> {
  const absolute = wsWritable(path, root);
  let plan!: ReturnType<typeof editBytes>;
  await writeThrough(absolute, async () => {
    plan = await planEdit(absolute, edit);
    return plan.bytes;
  });
  return { reply: plan.done(path), change: plan.change };
}
