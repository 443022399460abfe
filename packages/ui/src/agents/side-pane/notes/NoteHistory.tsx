/*
 * Lists the kept versions of a note and previews one of them. The list comes from the versions on
 * disk, the selected id decides which text is read, and that text is both rendered and handed to
 * onRestore. The component writes nothing itself; the caller restores the text and decides when to
 * close.
 */
import { clockStyle, langTag, tx } from '@lumivane/core/i18n';
import type { VaultFS } from '@lumivane/core/library';
import { History, X } from 'lucide-react';
import { useState } from 'react';
import { IconButton } from '../../../kit/controls/index.ts';
import { MarkdownView } from '../../../text/markdown/index.ts';
import { useAnswer } from '../../thread/index.ts';
import { PaneRow } from '../rows.tsx';
import { listNoteVersions, readNoteVersion } from './versions.ts';

const DAY = { month: 'short', day: 'numeric' } as const;

interface NoteHistoryProps {
  fs: VaultFS;
  note: string;
  set: string;
  onClose: () => void;
  onRestore: (text: string) => void;
}

export function NoteHistory({ fs, note, set, onClose, onRestore }: NoteHistoryProps) {
  // Until the list has been read, and also when reading gives no value, this is an empty list,
  // which hides the rows and the restore button.
  const versions = useAnswer(note, () => listNoteVersions(fs, note))?.value ?? [];
  // The default applies as long as the user has picked nothing, so the first version becomes the
  // selected one by itself as soon as the list arrives.
  const [selected = versions[0]?.id, select] = useState<string>();
  // Keyed by the selected id, so picking another version asks for its text.
  const answer = useAnswer(selected ?? '', () => readNoteVersion(fs, note, selected!));
  // A null text becomes undefined, so one test covers both "not read yet" and "unreadable".
  // Whether there is an answer tells them apart: only with one does the message about an
  // unreadable file appear.
  const text = answer?.value ?? undefined;
  return (
    <section className="note-history" aria-label={tx('历史版本')}>
      <div className="pane-toolbar">
        <strong className="pane-toolbar-text">{tx('历史版本')}</strong>
        {versions.length > 0 && (
          <button type="button" className="btn p" disabled={text === undefined} onClick={() => onRestore(text!)}>
            {tx('恢复这个版本')}
          </button>
        )}
        <IconButton label={tx('关闭')} onClick={onClose}>
          <X size={15} aria-hidden />
        </IconButton>
      </div>
      {versions.length > 0 && (
        <div className="note-versions">
          {versions.map(({ id, at }) => (
            <PaneRow
              key={id}
              icon={<History size={14} aria-hidden />}
              label={new Date(at).toLocaleString(langTag(), { ...DAY, ...clockStyle() })}
              aria-current={id === selected}
              onClick={() => select(id)}
            />
          ))}
        </div>
      )}
      <div className="note-page">
        {text === undefined ? answer && tx('读不出这个文件') : <MarkdownView text={text} set={set} webImages />}
      </div>
    </section>
  );
}
