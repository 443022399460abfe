// The tool with which a shell's model reads its own conversation, also the turns that ran elsewhere.
import { mt } from '@lumivane/core/i18n';
import { THREAD_TOOL, type ThreadQuery } from '../history/index.ts';
import type { Args, McpToolDef } from './ports.ts';

const count = (description: string) => ({ type: 'integer', minimum: 0, description });

/**
 * A function rather than a constant, so that the texts are looked up anew each time the definition
 * is asked for.
 */
export const threadToolDef = (): McpToolDef => ({
  name: THREAD_TOOL,
  label: mt('读本对话历史', 'Read this conversation'),
  description: mt(
    '读这段对话的完整历史，包括转接之前在别的外壳里进行的那些轮。不带参数给出目录，每轮一行；turn 读一整轮；item（写成 "<turn>.<k>"）配合 textOffset 接着读一条长内容。只在需要更早的细节时使用。',
    'Read the full history of this conversation, including turns that happened in another coding harness before a handoff. Without arguments: a directory with one line per turn, paged with afterTurn. turn: one whole turn. item ("<turn>.<k>") with textOffset: continue a long item. Use it only when you need earlier details.',
  ),
  inputSchema: {
    type: 'object',
    properties: {
      turn: count('Turn number to read'),
      item: { type: 'string', pattern: '^\\d+\\.\\d+$', description: 'Item id, written "<turn>.<k>"' },
      textOffset: count('Character offset to continue a long item'),
      maxChars: count('Maximum characters to return (capped at 24000)'),
      afterTurn: count('Directory paging: list turns after this one'),
    },
    additionalProperties: false,
  },
});

/** Drops what is malformed. No argument can name another chat. */
export function threadQuery(args: Args): ThreadQuery {
  // Starts empty and copies known names only, so any other argument is ignored. Empty arguments
  // give an empty query, which asks for the directory.
  const query: ThreadQuery = {};
  for (const name of ['turn', 'textOffset', 'maxChars', 'afterTurn'] as const) {
    const value = args[name];
    // Fractions are rounded down, so 3.7 becomes 3. A negative number, `NaN` or a numeral sent as
    // a string such as "3" leaves the field unset instead of failing the call.
    if (typeof value === 'number' && Number.isFinite(value) && value >= 0) query[name] = Math.floor(value);
  }
  // Tighter than the schema's pattern, with at most six digits on either side: "12.3" passes,
  // "1234567.1" is dropped.
  if (typeof args.item === 'string' && /^\d{1,6}\.\d{1,6}$/.test(args.item)) query.item = args.item;
  return query;
}
