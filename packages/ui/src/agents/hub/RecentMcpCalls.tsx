/*
 * Polls the list of MCP calls every three seconds while mounted and shows at most 20 of them, or
 * nothing while the list is empty.
 */
import { langTag, tx } from '@lumivane/core/i18n';
import { useEffect, useState } from 'react';
import { Row, Section } from '../../kit/controls/index.ts';
import { corvash } from './store.ts';

const POLL_MS = 3000;
const SHOWN = 20;

export default function RecentMcpCalls() {
  const [calls, setCalls] = useState<{ tool: string; at: number }[]>([]);
  useEffect(() => {
    const stop = () => clearInterval(timer);
    // Keeping the old array when the content is equal spares a render on each quiet poll.
    const show = (now: typeof calls) => setCalls((old) => (JSON.stringify(old) === JSON.stringify(now) ? old : now));
    // One failed request ends the polling until the component is mounted again.
    const poll = () => void corvash().mcpCalls().then(show, stop);
    const timer = setInterval(poll, POLL_MS);
    poll();
    return stop;
  }, []);
  if (calls.length === 0) return null;
  return (
    <Section title={tx('最近调用')}>
      {calls.slice(0, SHOWN).map(({ tool, at }, index) => (
        <Row key={index} label={<code>{tool}</code>}>
          <time className="hub-call-time">{new Date(at).toLocaleString(langTag())}</time>
        </Row>
      ))}
    </Section>
  );
}
