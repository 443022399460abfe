import type { ImageBlock, TextBlock } from '@lumivane/ai/messages';
import { tx } from '@lumivane/core/i18n';

/** Blocks that need no second look. */
const checked = new WeakSet<object>();

const note = (text: string): TextBlock => ({ type: 'text', text });

/** The picture as every model takes it, or a note in its place. One bad picture fails all later requests of a chat. */
export async function safeImage(image: { data: string; mimeType?: string }): Promise<ImageBlock | TextBlock> {
  const { data, mimeType } = image;
  if (typeof data !== 'string' || /[^\w+/=\s-]/.test(data)) return note(tx('[一张图片的数据损坏，已省略]'));
  const bytes = Buffer.from(data, 'base64');
  if (bytes.length < 16) return note(tx('[一张空图片，已省略]'));
  try {
    const { fitForModels } = await import('./convert.ts');
    const fit = await fitForModels(bytes);
    const block: ImageBlock = { type: 'image', data: fit.bytes.toString('base64'), mimeType: fit.type };
    checked.add(block);
    return block;
  } catch {
    const text = tx('[一张{v0}格式的图片模型不支持，也无法转换，已省略]', { v0: mimeType ? ` ${mimeType} ` : '' });
    return note(text.replace(/ {2,}/g, ' '));
  }
}

const isImage = (block: unknown): block is ImageBlock => (block as ImageBlock | null)?.type === 'image';

export const safeContent = <Block>(blocks: Block[]): Promise<(Block | ImageBlock | TextBlock)[]> =>
  Promise.all(blocks.map((block) => (isImage(block) ? safeImage(block) : block)));

/** Replaces, in place, the pictures of a history that a model would refuse, and tells how many. */
export async function repairHistory(messages: readonly object[]): Promise<number> {
  let repaired = 0;
  for (const { content } of messages as { content?: unknown }[]) {
    if (!Array.isArray(content)) continue;
    for (const [index, block] of content.entries()) {
      if (!isImage(block) || checked.has(block)) continue;
      const safe = await safeImage(block);
      if (isImage(safe) && safe.data === block.data && safe.mimeType === block.mimeType) {
        checked.add(block);
      } else {
        content[index] = safe;
        repaired += 1;
      }
    }
  }
  return repaired;
}
