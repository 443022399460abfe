/*
 * Offers a set's sources for reading in a place that has none to show. Sources that show elsewhere
 * are left out of the list, and picking one only hands its path to `onPick`, so the caller decides
 * where it opens. When the place has lost its source, a line above the list can tell what became
 * of it, with a button to the set it moved to.
 */
import { tx } from '@lumivane/core/i18n';
import { baseName, joinPath, type SetEntry, setOf } from '@lumivane/core/library';
import { BookOpen, FileDown } from 'lucide-react';
import { useAppStore } from '../../frame/app/index.ts';
import { useIsImporting } from '../cards/index.ts';
import { isDeletedHere, KindIcon, orderedSources, pickAndImport, sourceName, sourceSort } from '../sources/index.ts';

interface SourceChooserProps {
  set: SetEntry;
  /** The path of the source that was shown here, if it isn't there any more. */
  lost?: string | null;
  /** Sources that show elsewhere already. */
  taken?: readonly (string | null)[];
  /**
   * Gets the path within the set, without the set's id in front; `joinPath` adds the id where a
   * full path is needed.
   */
  onPick: (source: string) => void;
}

/** Says why a document has closed. */
function Lost({ file }: { file: string }) {
  // A snapshot taken while drawing: a later change in the store doesn't by itself draw this
  // message again.
  const { vault, openSet, openSource } = useAppStore.getState();
  const now = vault?.movedTo(file) ?? file;
  const home = vault?.sets.get(setOf(now));
  // Without a known move `now` equals `file`, and the message says deleted or moved away. After a
  // move from `one/a` to `two/a`, `two/a` must also be among the sources of `two` before the
  // button is offered.
  const there = now === file ? undefined : home?.sources.find(({ set, path }) => joinPath(set, path) === now);
  const name = sourceName({ name: baseName(file) });
  if (!home || !there) return <p role="status">{tx('「{name}」已经不在这里：它被删掉了，或者移走了。', { name })}</p>;
  return (
    <p role="status">
      {tx('「{name}」移到了「{set}」。', { name, set: home.meta.name })}{' '}
      <button
        type="button"
        className="btn s"
        onClick={() => {
          // The set comes first, because `openSource` gets only a path within a set.
          openSet(home.id);
          openSource(there.path);
        }}
      >
        {tx('去那里接着读')}
      </button>
    </p>
  );
}

/** What a reader's place shows while it has no source: the set's sources, and the way to more of them. */
export default function SourceChooser({ set, lost, taken = [], onPick }: SourceChooserProps) {
  const sources = orderedSources(set, sourceSort.use()).filter(({ path }) => !taken.includes(path));
  const importing = useIsImporting(set.id);
  // An import takes over the whole place only while there is nothing to pick; otherwise the list
  // stays usable.
  if (importing && sources.length === 0)
    return (
      <div className="empty source-chooser" role="status">
        {tx('正在导入…')}
      </div>
    );
  return (
    <div className="empty source-chooser">
      {lost && !isDeletedHere(joinPath(set.id, lost)) && <Lost file={joinPath(set.id, lost)} />}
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
                  {source.folder && <small>{source.folder}</small>}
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
