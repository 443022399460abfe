import { tx } from '@lumivane/core/i18n';
import { LoaderCircle } from 'lucide-react';
import { useEffect, useState } from 'react';
import { create } from 'zustand';

interface Message {
  id: string;
  key: string;
  text: string;
}

const useUnderway = create<{ messages: readonly Message[] }>(() => ({ messages: [] }));

/** Shows a message that has left its box and stands nowhere else yet. Gives the function that ends this. */
export function showUnderway(key: string, id: string, text: string): () => void {
  const message = { id, key, text };
  useUnderway.setState(({ messages }) => ({ messages: [...messages, message] }));
  return () => useUnderway.setState(({ messages }) => ({ messages: messages.filter((one) => one !== message) }));
}

/** Most messages arrive before anybody could read this. */
const LATE_MS = 700;

function Late({ text }: { text: string }) {
  const [isLate, setLate] = useState(false);
  useEffect(() => {
    const timer = setTimeout(setLate, LATE_MS, true);
    return () => clearTimeout(timer);
  }, []);
  return isLate ? (
    <li className="queued">
      <LoaderCircle size={14} className="queued-icon spin" aria-hidden />
      <span className="queued-text" title={text}>
        {text}
      </span>
      <small>{tx('正在发送…')}</small>
    </li>
  ) : null;
}

/** What was sent from the conversation's box and is still on its way, as on a line that is down. */
export function Underway({ sessionKey }: { sessionKey: string }) {
  const messages = useUnderway((all) => all.messages).filter(({ key }) => key === sessionKey);
  if (messages.length === 0) return null;
  return (
    <ul className="queue" aria-label={tx('正在发送…')}>
      {messages.map(({ id, text }) => (
        <Late key={id} text={text} />
      ))}
    </ul>
  );
}
