/*
 * Offers the sources of one set as buttons, without those already taken, and a button that imports
 * files into the set. Both ways end in `onPick` with a path: a listed source hands over its own,
 * an import that of the first file it yields. The component itself holds only the busy state,
 * which blocks a second import while one runs; what a pick leads to is up to the caller.
 */
import { tx } from '@lumivane/core/i18n';
import type { SetEntry } from '@lumivane/core/library';
import { BookOpen, FileText, FileUp } from 'lucide-react';
import { useState } from 'react';
import { importPickedFiles } from '../cards/index.ts';

interface SourceChooserProps {
  set: SetEntry;
  /** Sources that show elsewhere already. */
  taken?: readonly (string | null)[];
  onPick: (source: string) => void;
}

/** What a reader's place shows while it has no source: the set's sources, and the way to more of them. */
export function SourceChooser({ set, taken = [], onPick }: SourceChooserProps) {
  const [busy, setBusy] = useState(false);
  const sources = set.sources.filter(({ path }) => !taken.includes(path));
  const add = async () => {
    setBusy(true);
    // Only the first result is picked, however many come back. An empty result calls nothing, so
    // the chooser stays as it was.
    const [first] = await importPickedFiles(set.id);
    setBusy(false);
    if (first) onPick(first.path);
  };
  return (
    <div className="empty source-chooser">
      <BookOpen size={32} strokeWidth={1.4} aria-hidden />
      {sources.length > 0 ? (
        <strong>{tx('选一份原文来读')}</strong>
      ) : (
        <>
          <strong>{tx('还没有原文')}</strong>
          <p>{tx('导入要读的文件。在里面选中文字，就能做成卡片放进脑图。')}</p>
        </>
      )}
      {sources.length > 0 && (
        <ul>
          {sources.map(({ path, name }) => (
            <li key={path}>
              <button type="button" onClick={() => onPick(path)}>
                <FileText size={15} aria-hidden />
                <span>{name}</span>
              </button>
            </li>
          ))}
        </ul>
      )}
      <button
        type="button"
        className={sources.length > 0 ? 'btn s' : 'btn p'}
        disabled={busy}
        onClick={() => void add()}
      >
        <FileUp size={15} aria-hidden />
        {tx('导入原文')}
      </button>
    </div>
  );
}
