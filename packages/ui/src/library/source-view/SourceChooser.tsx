import { tx } from '@lumivane/core/i18n';
import type { SetEntry } from '@lumivane/core/library';
import { BookOpen, FileDown } from 'lucide-react';
import { KindIcon, orderedSources, pickAndImport, sourceName, sourceSort } from '../sources/index.ts';

interface SourceChooserProps {
  set: SetEntry;
  /** Sources that show elsewhere already. */
  taken?: readonly (string | null)[];
  onPick: (source: string) => void;
}

/** What a reader's place shows while it has no source: the set's sources, and the way to more of them. */
export default function SourceChooser({ set, taken = [], onPick }: SourceChooserProps) {
  const sources = orderedSources(set, sourceSort.use()).filter(({ path }) => !taken.includes(path));
  return (
    <div className="empty source-chooser">
      <BookOpen size={32} strokeWidth={1.4} aria-hidden />
      {sources.length > 0 ? (
        <>
          <strong>{tx('选一份原文来读')}</strong>
          <ul>
            {sources.map((source) => (
              <li key={source.path}>
                <button type="button" onClick={() => onPick(source.path)}>
                  <KindIcon kind={source.kind} />
                  <span>{sourceName(source)}</span>
                </button>
              </li>
            ))}
          </ul>
        </>
      ) : (
        <>
          <strong>{tx('还没有原文')}</strong>
          <p>{tx('导入要读的文件。在里面选中文字，就能做成卡片放进脑图。')}</p>
        </>
      )}
      <button
        type="button"
        className={sources.length > 0 ? 'btn s' : 'btn p'}
        onClick={() => void pickAndImport(set.id)}
      >
        <FileDown size={15} aria-hidden />
        {tx('导入原文')}
      </button>
    </div>
  );
}
