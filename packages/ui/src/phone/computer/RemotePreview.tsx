/*
 * Draws the kept end of a conversation as a list, with the user's turns as plain text and
 * everything else as Markdown.
 */
import { tx } from '@lumivane/core/i18n';
import type { PreviewTurn } from '../../kit/platform/index.ts';
import { MarkdownView } from '../../text/markdown/index.ts';
import type { ChatPreview } from './records.ts';

/**
 * The role is optional because entries made from bare lines have none; they get no label and are
 * drawn as Markdown.
 */
type Entry = Omit<PreviewTurn, 'role'> & { role?: PreviewTurn['role'] };

/** The end of a conversation on the computer, as this phone last saw it. */
export function RemotePreview({ preview: { lines, turns } }: { preview: ChatPreview }) {
  // Lines are used only if `turns` is null or undefined. An empty `turns` counts as present and
  // leads to the message below.
  const entries: Entry[] = turns ?? lines.map((text) => ({ text }));
  const labels = { user: tx('用户'), assistant: tx('助手') };
  if (entries.length === 0) return <p className="computer-none">{tx('连接电脑后显示这段对话。')}</p>;
  return (
    <ul className="remote-preview" aria-label={tx('最近的对话内容')}>
      {entries.map(({ role, text, clipped }, at) => (
        <li key={at} className={role} aria-label={role && labels[role]}>
          {clipped && <small>{tx('仅显示消息末尾')}</small>}
          {role === 'user' ? <p>{text}</p> : <MarkdownView text={text} chat />}
        </li>
      ))}
    </ul>
  );
}
