import type { UsageReport } from '@lumivane/ai/bots/usage';
import { BOT_MAX, type BotListEntry, type MemoryEntry } from '@lumivane/core/bots';
import { tx } from '@lumivane/core/i18n';
import { ChevronRight, Plus, TriangleAlert, X } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { ExactText, spellOutHidden } from '../../agents/thread/index.ts';
import { useAppStore } from '../../frame/app/index.ts';
import { IconButton, isComposing } from '../../kit/controls/index.ts';
import { money } from '../money.ts';
import { askBots, botErrorText, tryBots, useBotsStore } from '../store/index.ts';
import { ActivityList } from './Activity.tsx';
import { RoutinesSection } from './Routines.tsx';

interface PartProps {
  entry: BotListEntry;
  readOnly: boolean;
}

/** Shown while an edit from outside the application waits for the owner. */
export function EditedElsewhere({ entry: { bot } }: { entry: BotListEntry }) {
  if (!bot.externalEdit) return null;
  const { file, hash } = bot.externalEdit;
  return (
    <div className="vibe-warning" role="alert">
      <TriangleAlert size={14} aria-hidden />
      <span>{file === 'bot.md' ? tx('职责说明在别处改过') : tx('记忆在别处改过')}</span>
      <button
        type="button"
        className="dial"
        onClick={() => void tryBots('bots.confirmEdit', { id: bot.id, seen: { [file]: hash } })}
      >
        {tx('确认')}
      </button>
    </div>
  );
}

function DutySection({ entry: { bot }, readOnly }: PartProps) {
  const [text, setText] = useState(bot.instructions);
  const box = useRef<HTMLTextAreaElement>(null);
  useEffect(() => {
    if (document.activeElement !== box.current) setText(bot.instructions);
  }, [bot.instructions]);
  // A text box draws nothing for them, and the bot would read them.
  const hidden = text
    .split('\n')
    .filter((line) => spellOutHidden(line) !== line)
    .slice(0, 5)
    .join('\n');
  async function save() {
    if (text === bot.instructions) return;
    try {
      await askBots('bots.update', { id: bot.id, patch: { instructions: text } });
    } catch (error) {
      useAppStore.getState().showToast(botErrorText(error));
      setText(bot.instructions);
    }
  }
  return (
    <section className="bot-block">
      <header>
        <h3>{tx('职责说明')}</h3>
      </header>
      <textarea
        ref={box}
        className="text-input"
        rows={6}
        maxLength={BOT_MAX.instructions}
        aria-label={tx('职责说明')}
        placeholder={tx('它负责什么…')}
        disabled={readOnly}
        value={text}
        onChange={(event) => setText(event.currentTarget.value)}
        onBlur={() => void save()}
      />
      {hidden && (
        <div className="vibe-warning" role="alert">
          <TriangleAlert size={14} aria-hidden />
          <span>
            {tx('里面有看不见的字符：')}
            <ExactText text={hidden} />
          </span>
        </div>
      )}
    </section>
  );
}

function MemoryRowEditor({ text, onDone }: { text: string; onDone: (text: string | null) => void }) {
  const done = useRef(false);
  const finish = (value: string | null) => {
    if (done.current) return;
    done.current = true;
    onDone(value);
  };
  return (
    <input
      className="text-input"
      // biome-ignore lint/a11y/noAutofocus: the row was pressed to be edited
      autoFocus
      maxLength={BOT_MAX.memoryText}
      aria-label={tx('一条记忆')}
      defaultValue={text}
      onBlur={({ currentTarget }) => finish(currentTarget.value)}
      onKeyDown={(event) => {
        if (isComposing(event)) return;
        if (event.key === 'Enter') finish(event.currentTarget.value);
        if (event.key !== 'Escape') return;
        event.stopPropagation();
        finish(null);
      }}
    />
  );
}

function MemorySection({ entry: { bot }, readOnly }: PartProps) {
  const memory = useBotsStore((bots) => bots.memory[bot.id]);
  const [editing, setEditing] = useState<string | null>(null);
  useEffect(() => {
    askBots('memory.get', { botId: bot.id }).then(
      (loaded) => useBotsStore.setState(({ memory: all }) => ({ memory: { ...all, [bot.id]: loaded } })),
      () => {},
    );
  }, [bot.id]);
  const entries = memory?.entries ?? [];
  const put = (next: (Omit<MemoryEntry, 'id'> & { id?: string })[]) =>
    void tryBots('memory.put', { botId: bot.id, entries: next });
  const finish = (id: string, text: string | null) => {
    setEditing(null);
    const words = text?.trim();
    if (words === undefined || words === entries.find((one) => one.id === id)?.text) return;
    if (id === '') {
      if (words) put([...entries, { tier: 'core', text: words, at: '', by: 'owner' }]);
      return;
    }
    put(
      words
        ? entries.map((one) => (one.id === id ? { ...one, text: words } : one))
        : entries.filter((one) => one.id !== id),
    );
  };
  return (
    <section className="bot-block">
      <header>
        <h3>{tx('记忆')}</h3>
        {!readOnly && (
          <IconButton label={tx('记一条')} onClick={() => setEditing('')}>
            <Plus size={16} aria-hidden />
          </IconButton>
        )}
      </header>
      {editing === '' && <MemoryRowEditor text="" onDone={(text) => finish('', text)} />}
      {entries.length === 0 && editing === null && <p className="note">{tx('还没有')}</p>}
      <ul className="bot-memory">
        {entries.map(({ id, text, tier, tainted }) => (
          <li key={id}>
            {editing === id ? (
              <MemoryRowEditor text={text} onDone={(next) => finish(id, next)} />
            ) : (
              <>
                <button type="button" disabled={readOnly} onClick={() => setEditing(id)}>
                  <ExactText text={text} />
                </button>
                {tainted && <small className="chat-tag">{tx('读过网上的内容')}</small>}
                {tier === 'archive' && <small className="chat-tag">{tx('存档')}</small>}
                {!readOnly && (
                  <IconButton label={tx('忘掉')} onClick={() => put(entries.filter((one) => one.id !== id))}>
                    <X size={13} aria-hidden />
                  </IconButton>
                )}
              </>
            )}
          </li>
        ))}
      </ul>
    </section>
  );
}

function BotSpend({ botId, runs }: { botId: string; runs: number }) {
  const [spent, setSpent] = useState<UsageReport>();
  // biome-ignore lint/correctness/useExhaustiveDependencies: a run that ends has cost something
  useEffect(() => {
    askBots('usage.get', { botId, days: 1 }).then(
      (answer) => setSpent(answer as UsageReport),
      () => {},
    );
  }, [botId, runs]);
  if (!spent) return null;
  const { today, month } = spent.byBot[botId] ?? {};
  return (
    <p className="note">
      {tx('今天 {a}', { a: money(today?.usd) })} · {tx('本月 {b}', { b: money(month?.usd) })}
    </p>
  );
}

/** What the owner steers a bot with, and what it has done. */
export function DetailTab({ entry }: { entry: BotListEntry }) {
  const [open, setOpen] = useState(false);
  const { bot, mine, state } = entry;
  const part = { entry, readOnly: !mine };
  return (
    <>
      <EditedElsewhere entry={entry} />
      <RoutinesSection {...part} />
      <DutySection key={bot.id} {...part} />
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
