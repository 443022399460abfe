/*
 * Lists remembered entries and lets them be added, corrected, forgotten and brought back. Each
 * change builds a whole new list and passes it to `put` together with the list it started from;
 * the component keeps no copy, so what is shown changes when the `entries` prop does. One
 * `editing` state serves new and existing entries, so at most one row is open. Words that bots
 * changed or forgot are listed below and go through `undo` instead.
 */
import { BOT_MAX, type FormerMemory, type MemoryEntry } from '@lumivane/core/bots';
import { tx } from '@lumivane/core/i18n';
import { Plus, Undo2, X } from 'lucide-react';
import { type ReactNode, useRef, useState } from 'react';
import { ExactText } from '../agents/thread/index.ts';
import { useAppStore, useSaveOnLeaving } from '../frame/app/index.ts';
import { IconButton, isComposing } from '../kit/controls/index.ts';
import { pasteWhole } from './whole-paste.ts';

/**
 * The input is uncontrolled: its text is read from the element when editing ends. `onDone` gets
 * that text, or null when the edit was given up.
 */
function MemoryRowEditor({ text, onDone }: { text: string; onDone: (text: string | null) => void }) {
  const field = useRef<HTMLInputElement>(null);
  // Lets only the first ending count. Enter or Escape may be followed by a blur as the row goes
  // away, which would save twice or save what Escape had given up.
  const done = useRef(false);
  const finish = (value: string | null) => {
    if (done.current) return;
    done.current = true;
    onDone(value);
  };
  // Does nothing once the input is unmounted, since the ref is null by then.
  const typed = useSaveOnLeaving(() => field.current && finish(field.current.value));
  return (
    <input
      ref={field}
      className="text-input"
      // biome-ignore lint/a11y/noAutofocus: the row was pressed to be edited
      autoFocus
      maxLength={BOT_MAX.memoryText}
      onPaste={pasteWhole}
      aria-label={tx('一条记忆')}
      defaultValue={text}
      onInput={typed}
      onBlur={({ currentTarget }) => finish(currentTarget.value)}
      onKeyDown={(event) => {
        if (isComposing(event)) return;
        if (event.key === 'Enter') finish(event.currentTarget.value);
        if (event.key !== 'Escape') return;
        // Keeps Escape from also reaching handlers further up, such as one that closes what
        // surrounds the list.
        event.stopPropagation();
        finish(null);
      }}
    />
  );
}

type Entries = MemoryEntry[];

/** Gives nothing when it could not be kept. */
export type PutMemory = (next: (Omit<MemoryEntry, 'id'> & { id?: string })[], before: Entries) => Promise<unknown>;

/** Has former words back, or drops them for good. */
export type UndoMemory = (old: { id: string; text: string; drop?: boolean }) => Promise<unknown>;

interface FormerListProps {
  former: FormerMemory[];
  readOnly: boolean;
  undo: UndoMemory;
}

/** What bots have changed or forgotten. */
function FormerList({ former, readOnly, undo }: FormerListProps) {
  // Without former entries not even the heading is drawn.
  if (former.length === 0) return null;
  return (
    <details className="bot-former">
      <summary>{tx('Bot 改过或忘掉的（{n}）', { n: former.length })}</summary>
      <ul className="bot-memory">
        {former.map(({ id, text, became }) => (
          <li key={`${id} ${text}`}>
            <p>
              <ExactText text={text} prose />
              {became !== undefined && (
                <small>
                  → <ExactText text={became} prose />
                </small>
              )}
            </p>
            {!readOnly && (
              <>
                <IconButton label={tx('恢复这条')} onClick={() => void undo({ id, text })}>
                  <Undo2 size={13} aria-hidden />
                </IconButton>
                <IconButton label={tx('彻底删掉')} onClick={() => void undo({ id, text, drop: true })}>
                  <X size={13} aria-hidden />
                </IconButton>
              </>
            )}
          </li>
        ))}
      </ul>
    </details>
  );
}

interface MemoryListProps {
  title: string;
  /** Undefined until they are known. */
  entries: Entries | undefined;
  former?: FormerMemory[];
  /**
   * Takes away adding, editing, forgetting and restoring, while everything stays readable.
   */
  readOnly: boolean;
  put: PutMemory;
  undo: UndoMemory;
  children?: ReactNode;
}

/** What is remembered, each entry with a way to correct it and to forget it. */
export function MemoryList({ title, entries: known, former = [], readOnly, put, undo, children }: MemoryListProps) {
  /** The entry that is written, whose id is empty for a new one. */
  const [editing, setEditing] = useState<{ id: string; text: string } | null>(null);
  // Unknown entries are drawn like an empty list, but the add button checks `known`, so nothing
  // can be written over a list that has not been loaded.
  const entries = known ?? [];
  // Ends an edit. Null changes nothing, and neither does text that is the same after trimming.
  // Emptying an existing entry removes it, because entries without text are filtered out before
  // `put`.
  const finish = async (id: string, text: string | null) => {
    setEditing(null);
    const words = text?.trim();
    // A new entry finds nothing here and is compared with an empty text below, so a blank new row
    // is dropped without a request.
    const old = entries.find((one) => one.id === id);
    if (words === undefined || words === (old?.text ?? '')) return;
    // The order of the spreads matters: defaults for a new entry come first, the old entry's own
    // fields override them, and the new text wins over both. A new entry carries no id, which
    // PutMemory allows.
    const written = { tier: 'core', at: '', by: 'owner', ...old, text: words } as const;
    // Replaces the entry in its place, so a correction does not change the order. New entries go
    // to the end.
    const next = old ? entries.map((one) => (one === old ? written : one)) : [...entries, written];
    const isKept = await put(
      next.filter((one) => one.text),
      entries,
    );
    // So that nobody has to write it again.
    if (!isKept && words) setEditing({ id, text: words });
  };
  // The toast's undo swaps the two lists. From a, b, c, forgetting b puts [a, c] over [a, b, c],
  // and undoing puts [a, b, c] over [a, c]. The toast appears only if the first change was kept.
  async function forget(id: string): Promise<void> {
    const left = entries.filter((one) => one.id !== id);
    if (await put(left, entries))
      useAppStore.getState().showToast(tx('已忘掉'), async () => void (await put(entries, left)));
  }
  return (
    <section className="bot-block">
      <header>
        <h3>{title}</h3>
        {!readOnly && known && (
          <IconButton label={tx('记一条')} onClick={() => setEditing({ id: '', text: '' })}>
            <Plus size={16} aria-hidden />
          </IconButton>
        )}
      </header>
      {children}
      {editing?.id === '' && <MemoryRowEditor text={editing.text} onDone={(text) => void finish('', text)} />}
      {entries.length === 0 && editing === null && <p className="note">{tx('还没有')}</p>}
      <ul className="bot-memory">
        {entries.map(({ id, text, tier, tainted }) => (
          <li key={id}>
            {editing?.id === id ? (
              <MemoryRowEditor text={editing.text} onDone={(next) => void finish(id, next)} />
            ) : (
              <>
                <div className="bot-entry">
                  <button
                    type="button"
                    className="bot-entry-text"
                    disabled={readOnly}
                    onClick={() => setEditing({ id, text })}
                  >
                    <ExactText text={text} prose />
                  </button>
                  {tainted && <small className="chat-tag">{tx('读过网上的内容')}</small>}{' '}
                  {tier === 'archive' && <small className="chat-tag">{tx('存档')}</small>}
                </div>
                {!readOnly && (
                  <IconButton label={tx('忘掉')} onClick={() => void forget(id)}>
                    <X size={13} aria-hidden />
                  </IconButton>
                )}
              </>
            )}
          </li>
        ))}
      </ul>
      <FormerList former={former} readOnly={readOnly} undo={undo} />
    </section>
  );
}
