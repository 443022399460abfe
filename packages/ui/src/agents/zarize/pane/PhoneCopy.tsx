/*
 * Bridges the wait for a conversation with the copy stored under its session key, or with a plain
 * waiting pane where there is none. It offers no composer, and its note says that newer content is
 * being fetched.
 */
import { tx } from '@lumivane/core/i18n';
import { PaneWaiting } from '../../../kit/controls/index.ts';
import { usePhoneCopies } from '../../chat/index.ts';
import { ChatMarkdown } from '../../thread/index.ts';

/** In place of a conversation that is on its way: the phone's copy of it, to read only. */
export function PhoneCopy({ sessionKey }: { sessionKey: string }) {
  // Selects this chat's copy alone, so that changes to other copies do not concern this component.
  const copy = usePhoneCopies((copies) => copies[sessionKey]);
  if (!copy)
    return (
      <div className="vibe-pane">
        <PaneWaiting />
      </div>
    );
  // User text is shown as typed; the rest goes through Markdown. The position can serve as key
  // because the rows hold no state that would have to move with a message.
  return (
    <div className="vibe-pane phone-copy" aria-busy="true">
      <div className="chat-thread">
        <div className="chat-scroll">
          <div className="chat-column">
            <h2>{copy.title}</h2>
            {copy.messages.map(({ role, text }, at) =>
              role === 'user' ? (
                <article key={at} className="user-message">
                  <div className="user-bubble">{text}</div>
                </article>
              ) : (
                <article key={at} className="answer">
                  <ChatMarkdown text={text} />
                </article>
              ),
            )}
          </div>
        </div>
      </div>
      <p className="phone-copy-note" role="status">
        {tx('这是手机上存的副本，正在从电脑读取最新的')}
      </p>
    </div>
  );
}
