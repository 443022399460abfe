import { tx } from '@lumivane/core/i18n';
import { LoaderCircle } from 'lucide-react';
import { create } from 'zustand';

interface Message {
  id: string;
  key: string;
  text: string;
}

const useUnderway = create<{ messages: readonly Message[] }>(() => ({ messages: [] }));

/** Most messages arrive before anybody could read this. */
const LATE_MS = 700;

/** Shows a message that has left its box and stands nowhere else yet. Gives the function that ends this. */
export function showUnderway(key: string, id: string, text: string): () => void {
  const message = { id, key, text };
  const timer = setTimeout(
    () => useUnderway.setState(({ messages }) => ({ messages: [...messages, message] })),
    LATE_MS,
  );
  return () => {
    clearTimeout(timer);
    const { messages } = useUnderway.getState();
    if (messages.includes(message)) useUnderway.setState({ messages: messages.filter((one) => one !== message) });
  };
}

/** What was sent from the conversation's box and is still on its way, as on a line that is down. */
export function Underway({ sessionKey }: { sessionKey: string }) {
  const messages = useUnderway((all) => all.messages).filter(({ key }) => key === sessionKey);
  if (messages.length === 0) return null;
  return (
    <ul className="queue" aria-label={tx('正在发送…')}>
      {messages.map(({ id, text }) => (
        <li key={id} className="queued">
          <LoaderCircle size={14} className="queued-icon spin" aria-hidden />
          <span className="queued-text" title={text}>
            {text}
          </span>
          <small>{tx('正在发送…')}</small>
        </li>
      ))}
    </ul>
  );
}
