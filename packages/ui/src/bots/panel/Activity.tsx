/*
 * Shows a bot's audit log and lets the user take back what a run changed in the library. Events
 * are held as one flat list, latest first, which grows by pages of older ones and is refreshed at
 * its head when pending cards or the run count change. Each render groups that list anew into
 * runs, with their calls and undos, and events outside a run. After an undo the list is loaded
 * again, so that the undo turns up with the paths it left alone.
 */
import type { AuditEvent } from '@lumivane/ai/bots/ports';
import { dayAndTime } from '@lumivane/ai/schedules';
import { parseCard } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { Undo2, X } from 'lucide-react';
import { useCallback, useEffect, useState } from 'react';
import { ExactText, toolLabel } from '../../agents/thread/index.ts';
import { useAppStore, useMayDo } from '../../frame/app/index.ts';
import { askBots, botErrorText, tryBots, useBotsStore } from '../store/index.ts';
import { activityLabel, callFate, callTarget, draftSubject, groupActivity, libraryPathLabel } from './activity.ts';

const PAGE = 100;

/** What an undo has left to the user, with what stood there before the bot's change. */
function Skipped({ runId, path, isUsed }: { runId: string; path: string; isUsed: boolean }) {
  const vault = useAppStore((app) => app.vault);
  const [former, setFormer] = useState<string>();
  // Fetches the earlier text on demand. If it parses as a card, the title, excerpt and note are
  // joined by blank lines in place of the raw file; other text is shown as it is. Without an
  // answer the line stays closed.
  async function show(): Promise<void> {
    const answer = await tryBots('activity.formerText', { runId, path });
    if (!answer) return;
    const card = parseCard(answer.text ?? '', '');
    const own = card && [card.title, card.excerpt, card.note].filter(Boolean).join('\n\n');
    setFormer(own ?? answer.text ?? tx('没有更早的文字'));
  }
  return (
    <li>
      <X size={13} aria-hidden /> {libraryPathLabel(vault, path)}{' '}
      <small>{isUsed ? tx('别处还要用，没有撤回') : tx('之后被改过，没有撤回')}</small>{' '}
      {!isUsed && !path.endsWith('.json') && (
        <button
          type="button"
          className="chat-link"
          aria-expanded={former !== undefined}
          onClick={() => (former === undefined ? void show() : setFormer(undefined))}
        >
          {tx('原来的文字')}
        </button>
      )}
      {former !== undefined && <pre>{former}</pre>}
    </li>
  );
}

/**
 * Anything but an array counts as no paths, so an event without the field adds no rows.
 */
const pathsIn = (value: unknown): string[] => (Array.isArray(value) ? value : []);

function RewindRows({ event }: { event: AuditEvent }) {
  const skipped = pathsIn(event.skippedItems);
  // These choose the wording for a skipped path and add no row of their own.
  const used = pathsIn(event.usedItems);
  return (
    <>
      <li>
        <Undo2 size={13} aria-hidden /> {activityLabel(event)} <small>{dayAndTime(event.at)}</small>
      </li>
      {skipped.map((path) => (
        <Skipped key={path} runId={event.runId!} path={path} isUsed={used.includes(path)} />
      ))}
    </>
  );
}

/** The bot or somebody else has chosen these words. */
const Target = ({ text }: { text: string }) =>
  text && (
    <code>
      <ExactText text={text} />
    </code>
  );

/** Everything that was done in the bot's name, the latest first. */
export function ActivityList({ botId }: { botId: string }) {
  const [events, setEvents] = useState<AuditEvent[]>([]);
  const [more, setMore] = useState(false);
  const [note, setNote] = useState('');
  const mayUndo = useMayDo('approve');
  const vault = useAppStore((app) => app.vault);
  // Without a time it fetches the newest page, with one the page of events before it. The callback
  // stays the same per bot, since the effects below depend on it and would otherwise load again on
  // each render.
  const load = useCallback(
    async (before?: number) => {
      try {
        const answer = await askBots('activity.list', { botId, limit: PAGE, ...(before && { before }) });
        const items = answer.items as AuditEvent[];
        const last = items.at(-1)?.at ?? 0;
        setEvents((known) => {
          if (before) return [...known, ...items];
          // More than a page was added since: what lies between comes with the earlier ones.
          if ((known[0]?.at ?? 0) < last) return items;
          // Known events from the page's oldest time onwards are in the fresh page already. With
          // 50, 40, 30 known and a page from 60 down to 40, just 30 is appended; had the page
          // ended at 55, the known ones would have been dropped above.
          return [...items, ...known.filter(({ at }) => at < last)];
        });
        setMore(answer.more);
        if (answer.broken) setNote(tx('这份记录在别处被改过，从 {file} 起不能全信', { file: answer.broken.file }));
      } catch (error) {
        // The events loaded so far stay on show beside the message.
        setNote(botErrorText(error));
      }
    },
    [botId],
  );
  useEffect(() => void load(), [load]);
  const pending = useBotsStore((bots) => bots.pending);
  useEffect(
    () =>
      useBotsStore.subscribe((now, before) => {
        // The old and new states are compared by identity, so store changes that touch neither the
        // pending cards nor this bot's runs cause no request.
        const runs = [now, before].map(({ bots }) => bots[botId]?.state.runs);
        if (now.pending !== before.pending || runs[0] !== runs[1]) void load();
      }),
    [botId, load],
  );
  // A repeated undo may find nothing left to do, so the message that the run changed nothing is
  // kept for a first try with all three counts at zero. Failures outrank the rest: 3 restored and
  // 1 failed asks for another try instead of reporting success.
  const rewind = async (runId: string, isAgain: boolean) => {
    const result = await tryBots('activity.rewindLibrary', { runId });
    if (!result) return;
    const { restored, skipped, failed = [] } = result;
    const isNothing = !isAgain && restored.length + skipped.length + failed.length === 0;
    const done = isNothing
      ? tx('这次运行没有改过书库')
      : tx('撤回了 {n} 处改动，{m} 处没有动', { n: restored.length, m: skipped.length });
    const again = tx('有 {n} 处没能写回去。看看磁盘是不是满了，再撤回一次', { n: failed.length });
    useAppStore.getState().showToast(failed.length > 0 ? again : done);
    void load();
  };
  // A run offers its undo button if one of its calls used a tool whose name starts with app_ and
  // the user may approve.
  const rows = groupActivity(events);
  return (
    <div className="bot-activity">
      {note && <p className="approval-note">{note}</p>}
      {rows.length === 0 && !note && <p className="note">{tx('还没有')}</p>}
      {rows.map((row) =>
        row.runId === undefined ? (
          activityLabel(row.event) && (
            <p key={`${row.event.at}${row.event.k}`}>
              {activityLabel(row.event)} <Target text={draftSubject(row.event)} />{' '}
              <small>{dayAndTime(row.event.at)}</small>
            </p>
          )
        ) : (
          <section key={row.runId}>
            <header>
              <small>{dayAndTime(row.at)}</small>
              {mayUndo && row.calls.some(([first]) => String(first?.tool).startsWith('app_')) && (
                <button
                  type="button"
                  className="chat-link"
                  onClick={() => void rewind(row.runId, row.rewinds.length > 0)}
                >
                  {tx('撤回书库改动')}
                </button>
              )}
            </header>
            <ul>
              {row.calls.map((call) => {
                // A call is a list of events, and the first supplies its tool and id. A pending
                // card with the same id means that the call still waits for an answer, which goes
                // into its fate.
                const first = call[0]!;
                const waits = pending.some(({ card }) => card.callId === first.callId);
                const fate = callFate(call, waits);
                return (
                  <li key={String(first.callId)}>
                    {toolLabel(String(first.tool))} <Target text={callTarget(call, vault)} />{' '}
                    {fate && <small>{fate}</small>}
                  </li>
                );
              })}
              {row.rewinds.map((event) => (
                <RewindRows key={event.at} event={event} />
              ))}
            </ul>
          </section>
        ),
      )}
      {more && (
        <button type="button" className="chat-link" onClick={() => void load(events.at(-1)?.at)}>
          {tx('更早的')}
        </button>
      )}
    </div>
  );
}
