import { type Block, blocksOf, type Message } from './message.ts';

export const IMAGE_TOKENS = 1200;
const WIDE = /[\u2e80-\uffff]/;

/** A token for each East Asian character and a quarter for any other. */
export function roughTokens(text: string): number {
  let wide = 0;
  // Most long texts have none, which a pattern sees far sooner than the loop.
  for (let i = text.search(WIDE); i >= 0 && i < text.length; i++) {
    const unit = text.charCodeAt(i);
    const isSecondHalf = unit >= 0xdc00 && unit <= 0xdfff;
    if (unit >= 0x2e80 && !isSecondHalf) wide++;
  }
  return Math.round(wide + (text.length - wide) / 4);
}

function blockTokens(block: Block): number {
  switch (block.type) {
    case 'text':
      return roughTokens(block.text);
    case 'thinking':
      return roughTokens(block.thinking);
    case 'toolCall':
      return roughTokens(JSON.stringify(block.arguments ?? {})) + 12;
    case 'image':
      return IMAGE_TOKENS;
    default:
      return 0;
  }
}

/** A system message counts with the tools that it declares. */
export function messageTokens(message: Message): number {
  const tools = message.role === 'system' && message.toolsAdded ? roughTokens(JSON.stringify(message.toolsAdded)) : 0;
  return blocksOf(message).reduce((sum, block) => sum + blockTokens(block), 4 + tools);
}

/** How long a reply may get at its second try, after it was cut: a whole file in one call, or a long thought. */
export const AFTER_CUT = 128_000;
