/*
 * Shows how the tokens of a conversation's context divide among system prompt, tools and messages.
 * The inspector first asks for a breakdown, by default from the agent bridge, and meanwhile shows
 * a spinner. Once it has come, the numbers are put through `scaleContextTokens` together with the
 * session's own usage, and the sections are drawn from the result. The session is read once for
 * this and not followed afterwards.
 */
import type { ContextBreakdown } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { type ReactNode, useMemo, useState } from 'react';
import { cleanErrorText } from '../../../frame/app/index.ts';
import { Modal } from '../../../kit/controls/index.ts';
import { CopyButton } from '../../../text/markdown/index.ts';
import { sendConfig, sessionOf, splitKey } from '../../chat/index.ts';
import { Spinner } from '../marks.tsx';
import { compactNumber, groupedNumber } from '../numbers.ts';
import { chatContextUsage } from '../panel/context-usage.ts';
import { agentBridge } from '../place.ts';
import { useAnswer } from '../use-answer.ts';
import { contextFiles, scaleContextTokens } from './breakdown.ts';
import './context.css';
import { ContextFileRow, ContextItemRow, ContextRow, ContextToolGroups, oneLine } from './rows.tsx';

const ITEMS_AT_ONCE = 100;

/**
 * While a turn runs the choices are not sent, and the breakdown is asked for at once. Otherwise
 * the sending is awaited, so that the answer already reflects them. Without a bridge the result is
 * `undefined`.
 */
async function describeSession(sessionKey: string): Promise<ContextBreakdown | undefined> {
  // The main process hears of new choices only before a turn.
  if (!sessionOf(sessionKey).running) await sendConfig(sessionKey);
  return agentBridge()?.context(sessionKey);
}

/**
 * A count of 0 is still shown; only a missing one is left out. The section for files has neither
 * count nor colour mark.
 */
function Section({
  name,
  part,
  tokens,
  children,
}: {
  name: string;
  part?: string;
  tokens?: number;
  children: ReactNode;
}) {
  return (
    <section aria-label={name}>
      <h3>
        {part && <i data-part={part} />}
        {name}
        {tokens !== undefined && <span className="context-tokens">{groupedNumber(tokens)}</span>}
      </h3>
      {children}
    </section>
  );
}

function Breakdown({ sessionKey, estimated }: { sessionKey: string; estimated: ContextBreakdown }) {
  // Read once, at mount, so that messages, usage and project come from the same session object
  // while the user looks through the rows.
  const [session] = useState(() => sessionOf(sessionKey));
  const [count, setCount] = useState(ITEMS_AT_ONCE);
  // Memoized so that `usage` stays the same object when more rows are shown; otherwise the scaling
  // below would run again each time.
  const usage = useMemo(() => chatContextUsage(session), [session]);
  const { system, tools, items, estimate, model } = useMemo(
    () => scaleContextTokens(estimated, usage.used),
    [estimated, usage],
  );
  const files = contextFiles(session.messages, items);
  // The window from the usage goes before that of the model. If neither is known, the total stands
  // without a limit.
  const window = usage.window ?? model?.contextWindow;
  // Of 450 items the first view starts at index 350 and numbers its rows 351 to 450. One press
  // raises `count` to 300 and starts at 150, the next raises it to 500, where `Math.max` holds the
  // start at 0 and the button goes. Keys use the index in the whole list, so rows already shown
  // keep their state when earlier ones come in above.
  const first = Math.max(0, items.length - count);
  return (
    <div className="context-inspector">
      <p className="context-total">
        <b>{groupedNumber(estimate.total)}</b>
        {window ? `/ ${tx('{n} 个 token', { n: compactNumber(window) })}` : ''}
        <span>{[model?.name, !usage.used && tx('估算')].filter(Boolean).join(' · ')}</span>
      </p>
      <div className="context-bar" aria-hidden>
        {(['system', 'tools', 'messages'] as const).map((part) => (
          <i key={part} data-part={part} style={{ flexGrow: Math.max(0, estimate[part]) }} />
        ))}
      </div>
      <div className="context-sections">
        <Section name={tx('系统提示词')} part="system" tokens={estimate.system}>
          <ContextRow
            head={<span className="context-preview">{oneLine(system.text) || tx('（空）')}</span>}
            tokens={system.tokens}
          >
            {() => (
              <>
                <CopyButton text={system.text} />
                <pre>{system.text || tx('（空）')}</pre>
              </>
            )}
          </ContextRow>
        </Section>
        <Section name={tx('工具')} part="tools" tokens={estimate.tools}>
          <ContextToolGroups tools={tools} />
        </Section>
        <Section name={tx('对话')} part="messages" tokens={estimate.messages}>
          {first > 0 && (
            <button
              type="button"
              className="chat-link context-earlier"
              onClick={() => setCount(count + 2 * ITEMS_AT_ONCE)}
            >
              {tx('前面还有 {n} 条', { n: first })}
            </button>
          )}
          {items.slice(first).map((item, at) => (
            <ContextItemRow key={first + at} item={item} number={first + at + 1} />
          ))}
        </Section>
        {files.length > 0 && (
          <Section name={tx('图片和文件')}>
            {files.map((file, at) => (
              <ContextFileRow
                key={at}
                file={file}
                collection={splitKey(sessionKey).collection}
                root={session.project}
              />
            ))}
          </Section>
        )}
      </div>
    </div>
  );
}

interface ContextInspectorProps {
  sessionKey: string;
  /**
   * Takes the place of `describeSession` as the source, and then no choices are sent from here.
   */
  describe?: () => Promise<ContextBreakdown>;
  onClose: () => void;
}

/** What the next request of a conversation sends to the model, and what each piece of it costs. */
export function ContextInspector({ sessionKey, describe, onClose }: ContextInspectorProps) {
  // No answer yet means the spinner, an answer without a value means its error text. `Breakdown`
  // mounts only with a value, so it reads the session at that moment and not when the dialog
  // opens.
  const answer = useAnswer(sessionKey, describe ?? (() => describeSession(sessionKey)));
  return (
    <Modal title={tx('上下文')} width={760} closeButton onClose={onClose}>
      {answer?.value ? (
        <Breakdown sessionKey={sessionKey} estimated={answer.value} />
      ) : (
        <div className="empty">{answer ? cleanErrorText(answer.error) : <Spinner />}</div>
      )}
    </Modal>
  );
}
