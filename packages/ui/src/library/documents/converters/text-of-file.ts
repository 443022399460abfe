import { tx } from '@lumivane/core/i18n';
import { decodeText } from '@lumivane/core/text';

/** Throws for a file that only has a text's name. */
export function requireText(text: string): string {
  if (text.startsWith('%PDF-') || text.includes('\0')) throw new Error(tx('这不是文本文件，扩展名可能写错了。'));
  return text;
}

export const textOfFile = (bytes: Uint8Array): string => requireText(decodeText(bytes));
