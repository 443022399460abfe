/*
 * Shows how many sources a set holds itself and opens the dialog that lists them; with none, it
 * shows nothing.
 */
import { Files } from 'lucide-react';
import { useState } from 'react';
import { useAppStore } from '../../../frame/app/index.ts';
import { OrphanFilesDialog, orphanTitle } from './OrphanFilesDialog.tsx';

/** Leads to the files that a parent set kept from before it held other sets. */
export function OrphanFilesButton({ set: id }: { set: string }) {
  // Only for the new render: a change inside the same entry object would not cause one.
  useAppStore((app) => app.rev);
  const set = useAppStore((app) => app.vault?.sets.get(id));
  const [open, setOpen] = useState(false);
  // An open dialog stays mounted at zero files, until it closes itself.
  if (!set || (set.sources.length === 0 && !open)) return null;
  return (
    <div className="shelf-orphans">
      <button type="button" className="btn s" onClick={() => setOpen(true)}>
        <Files size={15} aria-hidden />
        {orphanTitle(set.sources.length)}
      </button>
      {open && <OrphanFilesDialog set={set} onClose={() => setOpen(false)} />}
    </div>
  );
}
