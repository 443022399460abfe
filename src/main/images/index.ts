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

/** With more pictures than this in one request, some services take only smaller ones. */
const MANY = 20;
const MAX_SIDE_OF_MANY = 2000;
const smaller = new WeakMap<ImageBlock, Promise<ImageBlock>>();

async function shrink(image: ImageBlock): Promise<ImageBlock> {
  if (!image.mimeType.startsWith('image/')) return image;
  const { fitForModels } = await import('./convert.ts');
  const bytes = Buffer.from(image.data, 'base64');
  const fit = await fitForModels(bytes, MAX_SIDE_OF_MANY);
  return fit.bytes === bytes ? image : { ...image, data: fit.bytes.toString('base64'), mimeType: fit.type };
}

function shrinkOnce(image: ImageBlock): Promise<ImageBlock> {
  const known = smaller.get(image) ?? shrink(image).catch(() => image);
  smaller.set(image, known);
  return known;
}

/** What one request carries, with its pictures as small as they must be beside so many others. */
export async function fitTogether<Context extends { messages: readonly object[] }>(context: Context): Promise<Context> {
  const blocksOf = (message: { content?: unknown }) => (Array.isArray(message.content) ? message.content : []);
  if (context.messages.flatMap(blocksOf).filter(isImage).length <= MANY) return context;
  const messages = context.messages.map(async (message) => {
    const blocks = blocksOf(message);
    if (!blocks.some(isImage)) return message;
    return {
      ...message,
      content: await Promise.all(blocks.map((block) => (isImage(block) ? shrinkOnce(block) : block))),
    };
  });
  return { ...context, messages: await Promise.all(messages) };
}
