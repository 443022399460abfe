/*
 * Turns a parser's English message into a hint by the first pattern that fits, and returns the
 * message unchanged when none does.
 */
import { tx } from '@lumivane/core/i18n';

/** What is wrong with a formula, in the reader's words. */
export function mathErrorHint(message: string): string {
  const named = (pattern: RegExp) => pattern.exec(message)?.[1];
  const unknown = named(/^Undefined control sequence: (\\?\w+|\\.)/);
  if (unknown) return tx('不认识的命令 {v0}（拼错了？）', { v0: unknown });
  // Must come before the next test, which would claim a message that begins with `Unexpected end
  // of input` and ends with `expected ']'`.
  if (/expected '\]'/i.test(message)) return tx('少了 ]（括号没配对）');
  if (/^Unexpected end of input|expected '\}'/i.test(message)) return tx('少了 }（括号没配对）');
  const extra = named(/^Expected 'EOF', got '(.+?)'/);
  if (extra) return tx('多了一个 {v0}（括号没配对？）', { v0: extra });
  const lacking = named(/^Expected group after '(.+?)'/);
  if (lacking) return tx('{v0} 后面缺内容', { v0: lacking });
  if (/^Double superscript/.test(message)) return tx('连着两个上标（用 {} 括起来）');
  if (/^Double subscript/.test(message)) return tx('连着两个下标（用 {} 括起来）');
  if (/^Missing \$ inserted|^Can't use function '\$'/.test(message)) return tx('这里不能用在公式里');
  return message;
}
