import { BOT_MAX, type MemoryEntry } from '@lumivane/core/bots';
import { tx } from '@lumivane/core/i18n';
import { Plus, X } from 'lucide-react';
import { type ReactNode, useRef, useState } from 'react';
import { ExactText } from '../agents/thread/index.ts';
import { useSaveOnLeaving } from '../frame/app/index.ts';
import { IconButton, isComposing } from '../kit/controls/index.ts';
import { pasteWhole } from './whole-paste.ts';

function MemoryRowEditor({ text, onDone }: { text: string; onDone: (text: string | null) => void }) {
  const field = useRef<HTMLInputElement>(null);
  const done = useRef(false);
  const finish = (value: string | null) => {
    if (done.current) return;
    done.current = true;
    onDone(value);
  };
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
        event.stopPropagation();
        finish(null);
      }}
    />
  );
}

type Entries = MemoryEntry[];

/** Gives nothing when it could not be kept. */
export type PutMemory = (next: (Omit<MemoryEntry, 'id'> & { id?: string })[], before: Entries) => Promise<unknown>;

interface MemoryListProps {
  title: string;
  /** Undefined until they are known. */
  entries: Entries | undefined;
  readOnly: boolean;
  put: PutMemory;
  children?: ReactNode;
}

/** What is remembered, each entry with a way to correct it and to forget it. */
export function MemoryList({ title, entries: known, readOnly, put, children }: MemoryListProps) {
  /** The entry that is written, whose id is empty for a new one. */
  const [editing, setEditing] = useState<{ id: string; text: string } | null>(null);
  const entries = known ?? [];
  const finish = async (id: string, text: string | null) => {
    setEditing(null);
    const words = text?.trim();
    const old = entries.find((one) => one.id === id);
    if (words === undefined || words === (old?.text ?? '')) return;
    const written = { tier: 'core', at: '', by: 'owner', ...old, text: words } as const;
    const next = old ? entries.map((one) => (one === old ? written : one)) : [...entries, written];
    const isKept = await put(
      next.filter((one) => one.text),
      entries,
    );
    // So that nobody has to write it again.
    if (!isKept && words) setEditing({ id, text: words });
  };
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
                <button type="button" disabled={readOnly} onClick={() => setEditing({ id, text })}>
                  <ExactText text={text} prose />
                </button>
                {tainted && <small className="chat-tag">{tx('读过网上的内容')}</small>}
                {tier === 'archive' && <small className="chat-tag">{tx('存档')}</small>}
                {!readOnly && (
                  <IconButton
                    label={tx('忘掉')}
                    onClick={() =>
                      void put(
                        entries.filter((one) => one.id !== id),
                        entries,
                      )
                    }
                  >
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
