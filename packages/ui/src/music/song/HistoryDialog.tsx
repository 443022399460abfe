import { fromEnglish, tx } from '@lumivane/core/i18n';
import type { HistoryItem } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { Sparkles } from 'lucide-react';
import { useCallback, useEffect, useState } from 'react';
import { timeAgo } from '../../agents/composer/index.ts';
import { MusicDialog } from '../dialogs/index.ts';
import { canEditProject, reportMusicError } from '../session/index.ts';

const isSame = (a: HistoryItem | undefined, b: HistoryItem) => a?.time === b.time && a.label === b.label;

/** Undoes or redoes until the step is the last one that holds; -1 stands for the song before all of them. */
async function stepTo(project: ProjectClient, index: number, wanted: HistoryItem | undefined): Promise<void> {
  for (;;) {
    const { items } = await project.history();
    // Somebody has edited meanwhile: the step may be gone, and the rest is not for us to undo.
    if (wanted && !isSame(items[index], wanted)) return;
    const last = items.findLastIndex(({ undone }) => !undone);
    if (last === index) return;
    await (last > index ? project.undo('human') : project.redo('human'));
  }
}

/** All steps of the song, by the user and by agents; a click goes there. */
export function HistoryDialog({ project, onClose }: { project: ProjectClient; onClose: () => void }) {
  const [items, setItems] = useState<HistoryItem[] | null>(null);
  const [busy, setBusy] = useState(false);
  const read = useCallback(() => {
    project.history().then((reply) => setItems(reply.items), reportMusicError);
  }, [project]);
  useEffect(() => {
    read();
    return project.mirror.subscribe(read);
  }, [project, read]);
  const go = async (index: number) => {
    setBusy(true);
    await stepTo(project, index, items?.[index]).catch(reportMusicError);
    setBusy(false);
  };
  const now = items?.findLastIndex(({ undone }) => !undone) ?? -1;
  const off = busy || !canEditProject();
  const row = (index: number, label: string, item?: HistoryItem) => (
    <li key={index}>
      <button
        type="button"
        className={item?.undone ? 'undone' : undefined}
        aria-current={index === now ? 'step' : undefined}
        disabled={off}
        onClick={() => void go(index)}
      >
        <span>{label}</span>
        {item?.actor.kind === 'agent' && <Sparkles size={13} aria-label={tx('AI')} />}
        {item && <small>{timeAgo(new Date(item.time).toISOString(), Date.now())}</small>}
      </button>
    </li>
  );
  return (
    <MusicDialog title={tx('历史')} name="history" onClose={onClose}>
      {items?.length === 0 && <p className="mu-dl-note">{tx('还没有改动。')}</p>}
      {items && items.length > 0 && (
        <ol className="mu-history">
          {items.map((item, index) => row(index, fromEnglish(item.label) || tx('改动'), item)).reverse()}
          {row(-1, tx('这些改动之前'))}
        </ol>
      )}
    </MusicDialog>
  );
}
