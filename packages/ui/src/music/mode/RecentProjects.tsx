/*
 * Lists recent songs as buttons that open them, with a context menu to reveal, forget or trash
 * one. The component keeps no copy of the list: an action that succeeds calls onChanged, and the
 * parent reads the entries again. Trashing takes two steps, as the menu just remembers the entry
 * and the dialog then asks.
 */
import type { MusicProjectEntry } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { FileMusic } from 'lucide-react';
import { useState } from 'react';
import { useAppStore } from '../../frame/app/index.ts';
import { ConfirmDialog, PopupMenu } from '../../kit/controls/index.ts';
import { isMac } from '../../kit/shortcuts/index.ts';
import { openMusicProject, reportMusicError } from '../session/index.ts';

const revealText = (): string => (isMac() ? tx('在访达中显示') : tx('在文件夹中显示'));

interface RecentProjectsProps {
  entries: readonly MusicProjectEntry[];
  readOnly: boolean;
  /** The list is to be read again. */
  onChanged: () => void;
}

export function RecentProjects({ entries, readOnly, onChanged }: RecentProjectsProps) {
  const [menu, setMenu] = useState<{ x: number; y: number; entry: MusicProjectEntry } | null>(null);
  const [trashing, setTrashing] = useState<MusicProjectEntry | null>(null);
  const projects = useAppStore((app) => app.platform?.music?.projects);
  // Without a platform there is no promise, and nothing happens. Success has the list read again,
  // even after a reveal; failure is reported and leaves the list alone.
  const run = (done: Promise<unknown> | undefined) => void done?.then(onChanged, reportMusicError);
  // Built for the entry whose menu is open. Forgetting is offered for external entries, and
  // trashing is disabled in read-only mode.
  const itemsOf = (entry: MusicProjectEntry) => [
    { id: 'reveal', label: revealText(), run: () => run(projects?.reveal(entry.path)) },
    // Those of the library are always listed.
    ...(entry.external
      ? [{ id: 'forget', label: tx('从列表中去掉'), run: () => run(projects?.forget(entry.path)) }]
      : []),
    { id: 'trash', label: tx('移到废纸篓…'), danger: true, disabled: readOnly, run: () => setTrashing(entry) },
  ];
  return (
    <section className="mu-recent">
      <h3>{tx('最近')}</h3>
      <div className="mu-recent-list">
        {entries.map((entry) => (
          <button
            key={entry.path}
            type="button"
            className="mu-recent-row"
            title={entry.external ? entry.path : undefined}
            onClick={() => void openMusicProject(entry)}
            onContextMenu={(event) => {
              // Keeps the browser's own menu from opening over this one.
              event.preventDefault();
              setMenu({ x: event.clientX, y: event.clientY, entry });
            }}
          >
            <FileMusic size={16} aria-hidden />
            <span>{entry.title}</span>
          </button>
        ))}
      </div>
      {menu && (
        <PopupMenu {...menu} items={itemsOf(menu.entry)} label={menu.entry.title} onClose={() => setMenu(null)} />
      )}
      {trashing && (
        <ConfirmDialog
          title={tx('把这个工程移到废纸篓？')}
          message={trashing.title}
          ok={tx('移到废纸篓')}
          danger
          onDone={(confirmed) => {
            // Closes the dialog on either answer. The entry is still at hand on the next line,
            // because trashing keeps its value from this render until the component draws again.
            setTrashing(null);
            if (confirmed) run(projects?.trash(trashing.path));
          }}
        />
      )}
    </section>
  );
}
