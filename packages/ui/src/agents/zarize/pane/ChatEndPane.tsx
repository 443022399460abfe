import { tx } from '@lumivane/core/i18n';
import { useLayoutEffect, useRef } from 'react';
import { mayTakeFocus } from '../../../kit/controls/index.ts';
import type { ChatEnd } from '../../chat/index.ts';
import { WritingField } from '../../composer/index.ts';
import { ThreadEnd, useFocusRequest } from '../../thread/index.ts';

const nothing = () => {};

/** The end of a very large chat, to be read until the chat itself is there. One may begin to write meanwhile. */
export function ChatEndPane({ title, ...end }: ChatEnd) {
  const { sessionKey } = end;
  const field = useRef<HTMLTextAreaElement>(null);
  useLayoutEffect(() => {
    const box = field.current!;
    if (mayTakeFocus()) box.focus({ preventScroll: true });
    box.setSelectionRange(box.value.length, box.value.length);
    return () => {
      // Another chat may have asked for it by now.
      if (document.activeElement === box) useFocusRequest.setState(({ key }) => ({ key: key ?? sessionKey }));
    };
  }, [sessionKey]);
  return (
    <div className="vibe-pane" aria-busy="true">
      <header className="vp-head">
        <span className="vp-title">
          <span>{title || tx('新聊天')}</span>
        </span>
      </header>
      <ThreadEnd {...end} />
      <div className="vibe-foot">
        <WritingField
          sessionKey={sessionKey}
          field={field}
          placeholder={tx('想做什么都可以说，输入 / 看命令')}
          running={false}
          blank
          suggestions={[]}
          onPick={nothing}
          onSend={nothing}
          onStop={nothing}
        />
        <div className="vibe-where" />
      </div>
    </div>
  );
}
