/*
 * Small parts that stand around a message: what it used, what went wrong, the text size, and the
 * way back to a widget. They do not depend on one another. Usage is taken from the message's
 * digest, the size from the shared `chatText` state, and the jump finds its target in the page
 * itself and not through React state.
 */
import { retold, tx } from '@lumivane/core/i18n';
import { AArrowDown, AArrowUp, CircleAlert, LayoutGrid } from 'lucide-react';
import { type MouseEvent, type ReactNode, useState } from 'react';
import { cleanErrorText, isPhoneShell, openSettings } from '../../../frame/app/index.ts';
import { IconButton } from '../../../kit/controls/index.ts';
import { type ChatMessage, useSession } from '../../chat/index.ts';
import { CHAT_SIZES, chatText, clampChatSize } from '../chat-text.ts';
import { messageDigest } from '../tools/digest.ts';
import './message.css';
import { usageDetailLines, usageLine } from './usage.ts';

export function MessageUsage({ message }: { message: ChatMessage }) {
  const [open, setOpen] = useState(false);
  // The digest also gives the subagents' calls. If one of them has usage of its own, the details
  // start with a label saying that subagents are included.
  const { usage, subs } = messageDigest(message);
  if (!usage) return null;
  const label = subs.some(({ chip }) => chip.sub?.usage) ? tx('含子 agent') : undefined;
  const details = usageDetailLines(usage, label, message.metrics);
  // A `title` shows up when a pointer rests on it, which a touch screen does not offer, so the
  // phone shell gets a button that unfolds the same lines.
  if (!isPhoneShell()) {
    return (
      <span className="message-usage" title={details.join('\n')}>
        {usageLine(usage)}
      </span>
    );
  }
  return (
    <>
      <button type="button" className="message-usage" aria-expanded={open} onClick={() => setOpen(!open)}>
        {usageLine(usage)}
      </button>
      {open && <div className="message-usage-details">{details.join('\n')}</div>}
    </>
  );
}

export interface MessageErrorProps {
  message: ChatMessage;
  sessionKey: string;
  /** Further buttons. */
  children?: ReactNode;
}

export function MessageError({ message: { error, errInfo, errorRaw }, sessionKey, children }: MessageErrorProps) {
  // Conversations on the `harness` engine do not get the settings button, even if the error
  // suggests that action. The hook stands before the early return, so it runs with or without an
  // error.
  const onHub = useSession(sessionKey, ({ engine }) => engine === 'harness');
  if (!error) return null;
  return (
    <div className="message-error" role="alert">
      <CircleAlert size={16} aria-hidden />
      <div>
        <p>{cleanErrorText(retold(error, errInfo?.source))}</p>
        {errorRaw && (
          <details>
            <summary>{tx('原始报错')}</summary>
            <pre>{errorRaw}</pre>
          </details>
        )}
        <div className="message-error-actions">
          {children}
          {!onHub && errInfo?.action?.type === 'settings' && (
            <button type="button" className="btn s" onClick={() => openSettings('ai')}>
              {tx('打开设置')}
            </button>
          )}
        </div>
      </div>
    </div>
  );
}

export function ChatFontSizeButtons() {
  const { size, width } = chatText.use();
  // Sends `width` along unchanged, so that a new size is stored together with the current width.
  // The buttons are disabled at the limits, and the clamp holds the range as well.
  const step = (by: number) => chatText.set({ size: clampChatSize(size + by), width });
  return (
    <span className="chat-font-size">
      <IconButton label={tx('缩小字号')} disabled={size <= CHAT_SIZES.min} onClick={() => step(-1)}>
        <AArrowDown size={16} />
      </IconButton>
      <output>{size}</output>
      <IconButton label={tx('放大字号')} disabled={size >= CHAT_SIZES.max} onClick={() => step(1)}>
        <AArrowUp size={16} />
      </IconButton>
    </span>
  );
}

/** For a message that a widget sent: leads back to that widget. */
export function WidgetJumpButton({ widgetId }: { widgetId: string }) {
  const jump = ({ currentTarget }: MouseEvent) => {
    // Looks in the button's own thread first, so that the same widget shown in another thread is
    // not picked. Outside a thread the whole page is searched.
    const thread = currentTarget.closest('.chat-thread') ?? document;
    // The id is escaped because a quote or backslash in it could otherwise break the selector, and
    // `querySelector` throws on an invalid one.
    const widget = thread.querySelector<HTMLElement>(`.gw[data-wid="${CSS.escape(widgetId)}"]`);
    // The widget need not be on the page at the moment; the click then does nothing.
    if (!widget) return;
    widget.scrollIntoView({ behavior: 'smooth', block: 'center' });
    // The class stays on after a jump, so a second jump has to take it off first: adding a class
    // that is already there changes nothing.
    widget.classList.remove('gw-flash');
    // Reading the layout in between makes the highlight start anew.
    widget.getBoundingClientRect();
    widget.classList.add('gw-flash');
  };
  return (
    <IconButton label={tx('组件')} onClick={jump}>
      <LayoutGrid size={14} />
    </IconButton>
  );
}
