import { tx } from '@lumivane/core/i18n';
import type { ChatEnd } from '../../chat/index.ts';
import { ThreadEnd } from '../../thread/index.ts';

/** The end of a very large chat, to be read until the chat itself is there. */
export function ChatEndPane({ title, ...end }: ChatEnd) {
  return (
    <div className="vibe-pane chat-end" aria-busy="true" inert>
      <header className="vp-head">
        <span className="vp-title">
          <span>{title || tx('新聊天')}</span>
        </span>
      </header>
      <ThreadEnd {...end} />
    </div>
  );
}
