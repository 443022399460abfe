import { isUtf8 } from 'node:buffer';
import { mt } from '@lumivane/core/i18n';
import { encodingOf } from '@lumivane/core/text';
import { type FileChange, previewWrite, readRegularFile } from '../../workspace-files/index.ts';

const MAX_CHECKED_BYTES = 200_000_000;

/** Fails for a text that Pi would damage: it takes every file for UTF-8, and writes it so. */
async function requireUtf8(path: string, mayBeBinary = false): Promise<void> {
  const bytes = await readRegularFile(path, MAX_CHECKED_BYTES).catch(() => null);
  if (!bytes || isUtf8(bytes)) return;
  if (mayBeBinary && bytes.includes(0) && encodingOf(bytes).mark === 0) return;
  throw new Error(
    mt(
      `${path} 不是 UTF-8 文本，写入会损坏它，所以没有动`,
      `${path} is not UTF-8 text; writing would damage it, so it was left alone`,
    ),
  );
}

/** What a call of Pi's `write` will change. */
export async function previewWhole(path: string, input: Record<string, unknown>, root: string): Promise<FileChange> {
  await requireUtf8(path, true);
  return previewWrite(path, String(input.content), root);
}

/** What a call of Pi's `edit` will change. */
export async function previewEdits(path: string, input: Record<string, unknown>, root: string): Promise<FileChange> {
  await requireUtf8(path);
  const edits = input.edits as { oldText: string; newText: string }[];
  const { before } = await previewWrite(path, '', root);
  const places = edits
    .map((edit) => ({ ...edit, at: before?.indexOf(edit.oldText) ?? -1 }))
    .sort((a, b) => b.at - a.at);
  // Pi also finds a text that differs in its blanks or quotation marks.
  if (before === null || places.some(({ at }) => at < 0)) {
    const joined = (side: 'oldText' | 'newText') => edits.map((edit) => `${edit[side]}\n`).join('…\n');
    return { before: joined('oldText'), after: joined('newText') };
  }
  const after = places.reduce(
    (text, { at, oldText, newText }) => text.slice(0, at) + newText + text.slice(at + oldText.length),
    before,
  );
  return { before, after };
}
