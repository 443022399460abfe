/*
 * Puts a widget into a chat: its reports and prompts go to the `widgets` of the surrounding place
 * if there are any, and otherwise to the chat session, in both cases under the record's id.
 */
import { memo } from 'react';
import { setWidgetState, widgetPrompt } from '../chat/index.ts';
import type { WidgetSlotProps } from '../chat-places/index.ts';
import { useChatPlace } from '../thread/index.ts';
import { Widget } from './Widget.tsx';

export default memo(function ChatWidget({ record, live }: WidgetSlotProps) {
  const { sessionKey, widgets } = useChatPlace();
  return (
    <Widget
      {...{ record, live }}
      onReport={(report) =>
        widgets ? widgets.report(record.id, report) : setWidgetState(sessionKey, record.id, report)
      }
      onPrompt={(text) => (widgets ? widgets.prompt(record.id, text) : widgetPrompt(sessionKey, record.id, text))}
    />
  );
});
