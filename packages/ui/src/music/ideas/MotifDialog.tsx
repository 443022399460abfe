/*
 * Asks for a name and a role, then registers the selected notes as a motif through registerMotif.
 * The name is compared with the live motifs table, and a name in use needs the replace box ticked
 * before the button works. On success the library panel opens at its motifs and the dialog closes.
 */
import './ideas.css';
import { tx } from '@lumivane/core/i18n';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { useState } from 'react';
import { DialogSelectField, MusicDialog } from '../dialogs/index.ts';
import { useTable } from '../mirror/index.ts';
import { canEditProject } from '../session/index.ts';
import { showPanelPage } from '../state/index.ts';
import { MOTIF_ROLES, registerMotif, selectedNotes } from './motifs.ts';

/** Keeps the selected notes as a motif, which can be placed anywhere in the key of the place. */
export function MotifDialog({ project, onClose }: { project: ProjectClient; onClose: () => void }) {
  // Counted once, on opening; the number shown does not follow later changes of the selection.
  const [count] = useState(() => selectedNotes(project).notes.length);
  const known = useTable(project.mirror, 'motifs');
  // The number comes from the count of motifs, not from their names: with 动机 1 and 动机 3 present it
  // suggests 动机 3, which is taken, so the replace box appears at once.
  const [id, setId] = useState(() => tx('动机 {n}', { n: known.length + 1 }));
  const [role, setRole] = useState('synth_lead');
  const [replace, setReplace] = useState(false);
  const [busy, setBusy] = useState(false);
  // The trimmed name serves for the comparison and for registering alike, and a name of spaces
  // becomes empty, which disables the button.
  const name = id.trim();
  const taken = known.some((motif) => motif.id === name);
  const register = async () => {
    setBusy(true);
    const done = await registerMotif(project, { id: name, role, replace });
    setBusy(false);
    // A failed registration leaves the dialog open with its entries, ready for another try.
    if (!done) return;
    showPanelPage('library', 'motifs');
    onClose();
  };
  const foot = (
    <button
      type="button"
      className="btn p"
      disabled={busy || count === 0 || !name || (taken && !replace) || !canEditProject()}
      onClick={() => void register()}
    >
      {tx('注册')}
    </button>
  );
  return (
    <MusicDialog title={tx('注册为动机')} name="motif" onClose={onClose} foot={foot}>
      <p className="mu-dl-note">
        {count > 0 ? tx('{n} 个音', { n: count }) : tx('先在钢琴卷帘里选中几个音符。动机在资源库里。')}
      </p>
      <label className="mu-dl-field">
        <span>{tx('名称')}</span>
        <input className="mu-mx-text" value={id} maxLength={60} onChange={({ target }) => setId(target.value)} />
      </label>
      <DialogSelectField
        label={tx('用作')}
        value={role}
        options={Object.entries(MOTIF_ROLES).map(([id, label]) => [id, label()] as const)}
        onChange={setRole}
      />
      {taken && (
        <label className="mu-dl-check">
          <input type="checkbox" checked={replace} onChange={({ target }) => setReplace(target.checked)} />
          {tx('同名的覆盖')}
        </label>
      )}
    </MusicDialog>
  );
}
