/*
 * Lets a person paste another assistant's answer, one memory a line, and adds it to one bot's
 * memory or to the shared one. The text is parsed on each render for the count on the button, and
 * again on saving, when it is compared with what is stored. Saving reads the current memory,
 * appends the new entries, checks the whole and writes it back together with the entries it
 * started from. The typed text is kept under a key until the dialog is closed.
 */
import { memoryProblem, readMemoryFile } from '@lumivane/ai/bots/files';
import { BOT_MAX, type BotId, type MemoryEntry, SHARED_MEMORY } from '@lumivane/core/bots';
import { tx } from '@lumivane/core/i18n';
import { useState } from 'react';
import { forgetTypedWords, useAppStore, useTypedWords } from '../../frame/app/index.ts';
import { copyText, Modal, Picker } from '../../kit/controls/index.ts';
import { askBots, botErrorText, useBotsStore } from '../store/index.ts';

/** What a person pastes, one entry a line, without what is remembered already. */
function newEntries(text: string, known: readonly MemoryEntry[]): MemoryEntry[] {
  // The set starts with the known texts and grows while filtering, so repeats within the paste
  // drop out as well. `add` returns the set, which is truthy and lets the entry through. With
  // `tea` known, the lines `tea`, `cake`, `cake` yield one entry.
  const texts = new Set(known.map((entry) => entry.text));
  return readMemoryFile(text, SHARED_MEMORY).entries.filter((entry) => !texts.has(entry.text) && texts.add(entry.text));
}

/**
 * An empty string means that there is no problem, which `save` relies on.
 */
const problemText = (problem: ReturnType<typeof memoryProblem>): string => {
  if (problem === 'too-long') return tx('有一行太长了：每条最多 {n} 个字', { n: BOT_MAX.memoryText });
  return problem ? tx('记忆太长了') : '';
};

/**
 * The hook and `forgetTypedWords` must use the same key, or closing would leave the draft behind.
 */
const TYPED = 'memory import';

/** Takes over what another assistant knows: its owner asks it, and pastes the answer here. */
export function MemoryImport({ memory, onClose: onDone }: { memory: BotId; onClose: () => void }) {
  const bots = useBotsStore((state) => state.bots);
  const [owner, setOwner] = useState(memory);
  const [text, setText] = useTypedWords(TYPED, '');
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState('');
  // Cancelling, closing the dialog and a successful save all come through here, and each drops the
  // draft.
  const onClose = () => {
    forgetTypedWords(TYPED);
    onDone();
  };
  // Compared with nothing stored, only with itself. The button may therefore say 3 while the toast
  // reports 2, if one line turns out to be remembered already.
  const found = newEntries(text, []);
  const question = tx(
    '把你记得的关于我的事都列出来：我是谁、在做什么、喜欢和不喜欢什么、希望你怎么做事。每行一条，每条一句话，不要标题，也不要别的说明。',
  );

  async function save() {
    setBusy(true);
    setError('');
    try {
      // Read afresh on each save, since the chosen owner may have changed and the comparison needs
      // that owner's entries.
      const { entries, ...rest } = await askBots('memory.get', { botId: owner });
      // The empty id marks an entry as new: the property is left out when the list is sent, while
      // stored entries keep theirs.
      const added = newEntries(text, entries).map((entry) => ({ ...entry, id: '', by: 'owner' as const }));
      const next = [...entries, ...added];
      // Checks old and new entries together, before anything is written. A paste that is short in
      // itself can still be too much for a memory that is nearly full.
      const problem = problemText(memoryProblem({ ...rest, entries: next }));
      if (problem) setError(problem);
      else {
        // Sends the complete list, not just the additions, with `before` as the state that it was
        // built on.
        await askBots('memory.put', {
          botId: owner,
          entries: next.map(({ id, ...entry }) => ({ ...entry, ...(id && { id }) })),
          before: entries,
        });
        useAppStore.getState().showToast(tx('记下了 {n} 条', { n: added.length }));
        onClose();
      }
    } catch (failure) {
      setError(botErrorText(failure));
    }
    // Reached after success, a problem with the length and a failed request alike, so the button
    // can be pressed again.
    setBusy(false);
  }

  return (
    <Modal title={tx('导入记忆')} onClose={onClose} width={520}>
      <div className="new-bot">
        <p className="note">{tx('1. 把这段话发给你用过的助手：')}</p>
        <blockquote className="bot-question">{question}</blockquote>
        <button
          type="button"
          className="btn s"
          onClick={async () => (await copyText(question)) && useAppStore.getState().showToast(tx('已复制'))}
        >
          {tx('复制')}
        </button>
        <p className="note">{tx('2. 把它的回答粘贴在这里。删掉不想让 Bot 记得的。')}</p>
        <textarea
          className="text-input"
          rows={8}
          aria-label={tx('它的回答')}
          placeholder={tx('每行一条')}
          value={text}
          onChange={({ currentTarget }) => setText(currentTarget.value)}
        />
        <Picker
          title={tx('谁来记')}
          value={owner}
          options={[
            { value: SHARED_MEMORY, label: tx('所有 Bot') },
            ...Object.values(bots)
              .filter(({ mine }) => mine)
              .map(({ bot }) => ({ value: bot.id, label: bot.name })),
          ]}
          onChange={setOwner}
        />
        {error && (
          <p className="note" role="alert">
            {error}
          </p>
        )}
        <div className="modal-actions">
          <button type="button" className="btn s" onClick={onClose}>
            {tx('取消')}
          </button>
          <button type="button" className="btn p" disabled={busy || found.length === 0} onClick={() => void save()}>
            {found.length > 0 ? tx('记下 {n} 条', { n: found.length }) : tx('记下')}
          </button>
        </div>
      </div>
    </Modal>
  );
}
