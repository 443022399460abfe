/*
 * Shows the snippets in a searchable dialog and edits them one at a time. Each edit builds a new
 * array from the rendered one and hands it to `save`, which writes the shared setting and reads
 * the storage back. While the setting is null the built-in snippets stand in for it, so the first
 * edit stores the whole list and not just a difference.
 */
import { tx } from '@lumivane/core/i18n';
import { defaultSnippets, type StoredSnippet, snippetToStored } from '@lumivane/core/math';
import { Plus } from 'lucide-react';
import { useState } from 'react';
import { useAppStore } from '../../frame/app/index.ts';
import { ConfirmDialog, Modal } from '../../kit/controls/index.ts';
import { ownSnippets } from '../text-fields/index.ts';
import { SnippetForm } from './snippet-form.tsx';

/**
 * New rows start as this same object. Edits replace it with a copy, so it stays blank.
 */
const added: StoredSnippet = { trigger: '', replacement: '', where: 'math', expand: 'auto', regex: false };

/** Keeps the table; says so when the device's storage refuses it. */
function save(snippets: StoredSnippet[] | null): void {
  ownSnippets.set(snippets);
  let kept: string | null = null;
  try {
    kept = localStorage.getItem(ownSnippets.key);
  } catch {
    // Counts as not kept.
  }
  // The stored text must equal this JSON character for character, so the check relies on the
  // setting keeping plain JSON under its key.
  if (kept !== JSON.stringify(snippets))
    useAppStore.getState().showToast(tx('片段表没存上：{message}', { message: tx('这台设备的存储满了') }));
}

/** The table of snippets: the built-in ones until the first change, then the user's own. */
export function SnippetTable({ onClose }: { onClose: () => void }) {
  const own = ownSnippets.use();
  const snippets = own ?? defaultSnippets.map(snippetToStored);
  const [search, setSearch] = useState('');
  // An index into the full list, or null when all rows are closed. It must be set anew whenever
  // rows are added or removed, since it would then point at another snippet.
  const [open, setOpen] = useState<number | null>(null);
  const [asking, setAsking] = useState(false);
  const wanted = search.trim().toLowerCase();
  // Indexes are attached before the filter, so that an edit reaches the right entry. The open row
  // stays whatever the search says: otherwise, with a search for `ab`, changing that trigger to
  // `cd` would take the form away in the middle of typing.
  const found = snippets
    .map((snippet, index) => ({ snippet, index }))
    .filter(({ snippet: { trigger, replacement, description = '' }, index }) =>
      index === open ? true : `${trigger}\n${replacement}\n${description}`.toLowerCase().includes(wanted),
    );

  const change = (index: number, snippet: StoredSnippet) => save(snippets.with(index, snippet));
  const add = () => {
    save([added, ...snippets]);
    setSearch('');
    // The row just put in front has index 0; one that was open before has moved down by one.
    setOpen(0);
  };

  return (
    <Modal title={tx('片段表')} onClose={onClose} closeButton width={680}>
      <div className="snippet-bar">
        <input
          className="text-input"
          type="search"
          value={search}
          placeholder={tx('查找片段')}
          aria-label={tx('查找片段')}
          onChange={(event) => setSearch(event.currentTarget.value)}
        />
        <button type="button" className="btn s" onClick={add}>
          <Plus size={14} aria-hidden />
          {tx('新片段')}
        </button>
        <button type="button" className="btn s" disabled={own === null} onClick={() => setAsking(true)}>
          {tx('恢复预置')}
        </button>
      </div>
      <ul className="snippet-list">
        {found.map(({ snippet, index }) => (
          <li key={index} className={snippet.off ? 'off' : undefined}>
            <button
              type="button"
              className="snippet-line"
              aria-expanded={open === index}
              onClick={() => setOpen(open === index ? null : index)}
            >
              <code>{snippet.trigger || '…'}</code>
              <code>{snippet.replacement.replaceAll('\n', ' ↵ ')}</code>
              <span>{snippet.description}</span>
            </button>
            {open === index && (
              <SnippetForm
                snippet={snippet}
                onChange={(next) => change(index, next)}
                onRemove={() => {
                  // The row is closed afterwards, because its index would now name the snippet
                  // that moved up into the gap.
                  save(snippets.toSpliced(index, 1));
                  setOpen(null);
                }}
              />
            )}
          </li>
        ))}
      </ul>
      {found.length === 0 && <p className="note">{tx('没有这样的片段')}</p>}
      {asking && (
        <ConfirmDialog
          title={tx('恢复预置')}
          message={tx('恢复成预置的片段表？自己改过、加过的都会丢掉。')}
          ok={tx('恢复预置')}
          danger
          onDone={(confirmed) => {
            setAsking(false);
            if (!confirmed) return;
            // The open index belonged to the user's table and may mean another row, or none, in
            // the built-in one.
            setOpen(null);
            save(null);
          }}
        />
      )}
    </Modal>
  );
}
