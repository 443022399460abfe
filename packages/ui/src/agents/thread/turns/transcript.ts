/*
 * Turns chat messages into text: a one-line preview, or a whole conversation as Markdown. The
 * document is gathered as a list of blocks, in which anything absent leaves an empty or undefined
 * entry, and these are dropped when the blocks are joined.
 */
import { tx } from '@lumivane/core/i18n';
import { selfContained } from '../../../text/markdown/index.ts';
import type { AutoSource, ChatMessage, ToolCall } from '../../chat/index.ts';
import { shortPath } from '../paths.ts';
import { plainText } from '../segments.ts';
import { toolLabel } from '../tools/kinds.ts';
import { cutText } from '../tools/labels.ts';

/** Who speaks in a message that the application sent by itself. */
export function autoLabel(source: AutoSource): string {
  if (source === 'wake') return tx('定时唤醒');
  if (source === 'loop') return tx('循环任务');
  if (source === 'bot') return tx('Bot 交来的任务');
  return source === 'schedule' ? tx('定时任务') : tx('自动消息');
}

/** A user's message in one line. */
export const previewOf = ({ text, files, images }: ChatMessage): string =>
  text.slice(0, 2000).replace(/\s+/g, ' ').trim() || files?.map(shortPath).join(', ') || (images ? tx('图片') : '');

function callLine({ name, detail, status, widget }: ToolCall): string {
  // A widget that did not succeed falls through to the ordinary line, which can carry the ✗.
  if (widget?.fallback && status === 'ok')
    return `- ${toolLabel(name)} ${`**${widget.title}** ${widget.fallback}`.replace(/\s+/g, ' ')}`;
  const text = cutText((detail ?? '').replace(/\s+/g, ' '), 200);
  // The fence must be longer than any run of backticks in the text as cut. For "a `b`" the longest
  // run is 1, so the fence is two backticks, with a space inside each end.
  const longestRun = Math.max(0, ...(text.match(/`+/g) ?? []).map((run) => run.length));
  const [fence, pad] = ['`'.repeat(longestRun + 1), longestRun ? ' ' : ''];
  return `- ${toolLabel(name)}${text && ` ${fence}${pad}${text}${pad}${fence}`}${status === 'err' ? ' ✗' : ''}`;
}

/** A whole conversation as one document. */
export function transcriptMarkdown(title: string, messages: readonly ChatMessage[], quote?: string): string {
  const blocks = [`# ${title}`, quote && `> ${quote}`];
  for (const message of messages) {
    const { role, auto, files = [], tools, error, transfer } = message;
    // A transfer gives at most a quoted line, never a heading or a body.
    if (transfer) {
      blocks.push(transfer.card && `> ${tx('已转接到 {name}', { name: transfer.card.to.name })}`);
      continue;
    }
    blocks.push(
      `## ${role === 'assistant' ? 'AI' : auto ? autoLabel(auto) : tx('我')}`,
      selfContained(plainText(message)),
      files.map((file) => `- ${shortPath(file)}`).join('\n'),
      tools.map(callLine).join('\n'),
      error && `> ${error.split('\n', 1)[0]}`,
    );
  }
  return `${blocks
    .filter(Boolean)
    .join('\n\n')
    .replace(/\n{3,}/g, '\n\n')
    .trimEnd()}\n`;
}
