/*
 * Shows what the sync has removed or replaced here and offers the way back. `read` asks the
 * platform for the kept files and fills two states from one answer: `things`, which can be put
 * back, and `files`, from which `replacedFiles` picks the former versions. Putting something back
 * or closing the comparison calls `read` again, so the lists follow what was done. Both lists are
 * drawn by the same generic `List`.
 */
import type { RemovedFile } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { useCallback, useEffect, useState } from 'react';
import { cleanErrorText, useAppStore } from '../../frame/app/index.ts';
import { type Removed, removedThings, replacedFiles } from './removed.ts';
import { formatMoment, nameOfFile, nameOfSet } from './texts.ts';
import { VersionsDialog } from './VersionsDialog.tsx';

/**
 * Rows shown at first; each press on the last row adds 100, so 12 become 112.
 */
const SHOWN = 12;

/**
 * Missing names are left out together with their separator, and the time comes last.
 */
const labelOf = ({ time }: RemovedFile, ...names: (string | undefined)[]): string =>
  [...names, formatMoment(time)].filter(Boolean).join(' · ');

interface ListProps<Item> {
  items: readonly Item[];
  label(item: Item): string;
  action: string;
  act(item: Item): void;
}

function List<Item>({ items, label, action, act }: ListProps<Item>) {
  const [most, setMost] = useState(SHOWN);
  return (
    <ul>
      {items.slice(0, most).map((item, at) => (
        <li key={at}>
          <span>{label(item)}</span>
          <button type="button" className="btn s" onClick={() => act(item)}>
            {action}
          </button>
        </li>
      ))}
      {items.length > most && (
        <li>
          <button type="button" className="btn s" onClick={() => setMost(most + 100)}>
            {tx('还有 {v0} 项', { v0: items.length - most })}
          </button>
        </li>
      )}
    </ul>
  );
}

/** What the sync has deleted or replaced on this computer in the last weeks. */
export function RemovedBySync() {
  const vault = useAppStore((app) => app.vault);
  const sync = useAppStore((app) => app.platform?.sync);
  const [files, setFiles] = useState<RemovedFile[]>([]);
  const [things, setThings] = useState<Removed[]>([]);
  const [showsFormer, setShowsFormer] = useState(false);
  const [compared, setCompared] = useState<RemovedFile>();
  const read = useCallback(async () => {
    // Not every platform has a sync that can tell what it removed; the lists then stay empty and
    // nothing is shown.
    if (!vault || !sync?.removed) return;
    // A card that is still to be read would pass for deleted.
    await vault.read();
    const found = await sync.removed();
    // Awaited before either state is set, so a failure here leaves both lists as they were.
    setThings(await removedThings(vault, found));
    setFiles(found);
  }, [vault, sync]);
  // `void` keeps the promise from being returned to React, which would take it for a clean-up
  // function. A failure on opening stays silent.
  useEffect(() => void read().catch(() => {}), [read]);

  // The error is caught before `read`, so the lists are read again after a failure as well as
  // after a success.
  const putBack = ({ restore }: Removed) =>
    restore()
      .catch((error) => useAppStore.getState().showToast(cleanErrorText(error)))
      .then(read);
  const former = replacedFiles(files);
  // Stands below the hooks, since React needs them called in the same order at every render.
  if (!vault || things.length + former.length === 0) return null;
  return (
    <div className="removed-by-sync">
      <h4>{tx('同步删掉或换下来的')}</h4>
      <p className="note">{tx('别的设备删了或改了，这台电脑也照做时，原来的留在这里 30 天。')}</p>
      <List
        items={things}
        label={({ file, name, set }) => labelOf(file, name, set)}
        action={tx('放回去')}
        act={putBack}
      />
      {former.length > 0 && !showsFormer && (
        <button type="button" className="btn s" onClick={() => setShowsFormer(true)}>
          {tx('较早的版本：{n} 个', { n: former.length })}
        </button>
      )}
      {showsFormer && former.length > 0 && <p>{tx('较早的版本：{n} 个', { n: former.length })}</p>}
      {showsFormer && (
        <List
          items={former}
          label={(file) => labelOf(file, nameOfFile(vault, file.path), nameOfSet(vault, file.path))}
          action={tx('看看两个版本')}
          act={(file) => setCompared(file)}
        />
      )}
      {compared && (
        <VersionsDialog
          vault={vault}
          copy={{ path: compared.kept, of: compared.path }}
          isFormer
          onClose={() => {
            // The dialog may have exchanged the file, so the lists are read anew.
            setCompared(undefined);
            void read();
          }}
        />
      )}
    </div>
  );
}
