/*
 * Stacks what an owner sets for a bot, its routines, duties and memory, above its spending and its
 * log. Duties are edited in a local draft, which is merged with the stored text when that changes
 * and saved on blur or on leaving. Memory is loaded into the shared bots store and shown from
 * there, while spending is fetched again as the run count changes. One read-only flag governs the
 * three editable sections.
 */
import type { UsageReport } from '@lumivane/ai/bots/usage';
import { BOT_MAX, type BotListEntry } from '@lumivane/core/bots';
import { tx } from '@lumivane/core/i18n';
import { mergeTexts } from '@lumivane/core/text';
import { ChevronRight, TriangleAlert } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { ExactText, spellOutHidden } from '../../agents/thread/index.ts';
import { ApproversNote, keepSaving, useMayDo, useSaveOnLeaving } from '../../frame/app/index.ts';
import { MemoryList, type PutMemory, type UndoMemory } from '../MemoryList.tsx';
import { money } from '../money.ts';
import { askBots, botErrorText, botsState, tryBots, useBotsStore } from '../store/index.ts';
import { pasteWhole } from '../whole-paste.ts';
import { ActivityList } from './Activity.tsx';
import { RoutinesSection } from './Routines.tsx';

interface PartProps {
  entry: BotListEntry;
  readOnly: boolean;
}

/** Shown while an edit from outside the application waits for the owner. */
export function EditedElsewhere({ entry: { bot }, onLook }: { entry: BotListEntry; onLook?: () => void }) {
  const mayConfirm = useMayDo('approve');
  if (!bot.externalEdit) return null;
  // Confirming sends back this hash, so it speaks for the version reported here and not for one
  // written since.
  const { file, hash } = bot.externalEdit;
  return (
    <div className="vibe-warning" role="alert">
      <TriangleAlert size={14} aria-hidden />
      <span>{file === 'bot.md' ? tx('职责说明在别处改过') : tx('记忆在别处改过')}</span>
      {onLook && (
        <button type="button" className="dial" onClick={onLook}>
          {tx('查看')}
        </button>
      )}
      {mayConfirm && (
        <button
          type="button"
          className="dial"
          onClick={() => void tryBots('bots.confirmEdit', { id: bot.id, seen: { [file]: hash } })}
        >
          {tx('确认')}
        </button>
      )}
    </div>
  );
}

/** By bot, what its duties still are after a change that failed. */
const unchanged = new Map<string, string>();

/** Saves a bot's duties, and keeps them while that fails. */
const saveDuties = (id: string, instructions: string, before: string): Promise<void> =>
  keepSaving(`duties of ${id}`, {
    async save() {
      // After a failed save the caller's idea of the former text is ahead of what is stored. If A
      // to B fails and C follows, before is B although A still stands, so A is what has to be
      // sent.
      const former = unchanged.get(id) ?? before;
      try {
        await askBots('bots.update', { id, patch: { instructions }, former });
        unchanged.delete(id);
      } catch (error) {
        // Remembered outside the component, so it outlasts the closing of the panel. The error is
        // thrown on because the caller has to learn that the text is still unsaved.
        unchanged.set(id, former);
        throw new Error(botErrorText(error));
      }
    },
    text: () => instructions,
    // Once the bot has left the store there is nowhere to save its duties.
    isHomeless: () => !(id in botsState().bots),
  });

function DutySection({ entry: { bot }, readOnly }: PartProps) {
  const [text, setText] = useState(bot.instructions);
  // The text last received or handed over for saving. It tells an edited draft from an untouched
  // one and is the base for merging; a ref suffices, as changing it draws nothing.
  const stored = useRef(bot.instructions);
  useEffect(() => {
    // The old base has to be read before it is replaced, since the merge needs all three texts.
    // Words typed while a change arrives are merged with it instead of being overwritten.
    const before = stored.current;
    stored.current = bot.instructions;
    setText((now) => mergeTexts(before, now, bot.instructions));
  }, [bot.instructions]);
  // A text box draws nothing for them, and the bot would read them.
  const hidden = text
    .split('\n')
    .filter((line) => spellOutHidden(line, true) !== line)
    .slice(0, 5)
    .join('\n');
  const save = () => {
    if (text === stored.current) return;
    const former = stored.current;
    // Moved forward before the request ends, so that a blur followed by leaving finds nothing new
    // and does not send the same text twice.
    stored.current = text;
    void saveDuties(bot.id, text, former);
  };
  const typed = useSaveOnLeaving(save);
  return (
    <section className="bot-block">
      <header>
        <h3>{tx('职责说明')}</h3>
      </header>
      <textarea
        className="text-input"
        rows={6}
        maxLength={BOT_MAX.instructions}
        onPaste={pasteWhole}
        aria-label={tx('职责说明')}
        placeholder={tx('它负责什么…')}
        disabled={readOnly}
        value={text}
        onChange={(event) => {
          setText(event.currentTarget.value);
          typed();
        }}
        onBlur={save}
      />
      {hidden && (
        <div className="vibe-warning" role="alert">
          <TriangleAlert size={14} aria-hidden />
          <span>
            {tx('里面有看不见的字符：')}
            <ExactText text={hidden} prose />
          </span>
        </div>
      )}
    </section>
  );
}

function MemorySection({ entry: { bot }, readOnly }: PartProps) {
  const memory = useBotsStore((bots) => bots.memory[bot.id]);
  // The other bots' memories are copied along, since the new object replaces the whole map. If
  // loading fails, whatever the store held for this bot stays.
  useEffect(() => {
    askBots('memory.get', { botId: bot.id }).then(
      (loaded) => useBotsStore.setState(({ memory: all }) => ({ memory: { ...all, [bot.id]: loaded } })),
      () => {},
    );
  }, [bot.id]);
  // The entries from which the edit started go along with the new ones.
  const put: PutMemory = (next, before) => tryBots('memory.put', { botId: bot.id, entries: next, before });
  const undo: UndoMemory = (old) => tryBots('memory.undo', { botId: bot.id, ...old });
  return (
    <MemoryList
      title={tx('记忆')}
      entries={memory?.entries}
      former={memory?.former}
      readOnly={readOnly}
      put={put}
      undo={undo}
    />
  );
}

function BotSpend({ botId, runs }: { botId: string; runs: number }) {
  const [spent, setSpent] = useState<UsageReport>();
  // biome-ignore lint/correctness/useExhaustiveDependencies: a run that ends has cost something
  useEffect(() => {
    // A failed request keeps the figures shown before; until a first answer there is no line at
    // all.
    askBots('usage.get', { botId, days: 1 }).then(
      (answer) => setSpent(answer as UsageReport),
      () => {},
    );
  }, [botId, runs]);
  if (!spent) return null;
  // A bot that is missing from the report has neither figure, and both amounts then read as zero.
  const { today, month } = spent.byBot[botId] ?? {};
  return (
    <p className="note">
      {tx('今天 {a}', { a: money(today?.usd) })} · {tx('本月 {b}', { b: money(month?.usd) })}
    </p>
  );
}

/** What the owner steers a bot with, and what it has done. */
export function DetailTab({ entry }: { entry: BotListEntry }) {
  // The log is mounted on unfolding, so while folded it sends no requests.
  const [open, setOpen] = useState(false);
  const { bot, mine, state } = entry;
  const mayChange = useMayDo('approve');
  const part = { entry, readOnly: !mine || !mayChange };
  return (
    <>
      {mine && <ApproversNote />}
      <EditedElsewhere entry={entry} />
      <RoutinesSection {...part} />
      <DutySection {...part} />
      <MemorySection {...part} />
      <BotSpend botId={bot.id} runs={state.runs} />
      <section className="bot-block">
        <header>
          <button type="button" className="vp-title" aria-expanded={open} onClick={() => setOpen(!open)}>
            <ChevronRight size={14} aria-hidden style={{ rotate: open ? '90deg' : undefined }} />
            {tx('活动')}
          </button>
        </header>
        {open && <ActivityList botId={bot.id} />}
      </section>
    </>
  );
}
