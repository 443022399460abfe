/*
 * A menu entry gathers the note ids of one or more clips and opens the dialog with them. The
 * dialog asks for the largest shift in time and force, then hands the notes that still exist to
 * the tool with a random seed. It closes only when the tool returns a result.
 */
import { tx } from '@lumivane/core/i18n';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { useState } from 'react';
import type { MenuItem } from '../../kit/controls/index.ts';
import { DialogNumberField, MusicDialog } from '../dialogs/index.ts';
import { canEditProject, canRunMusicTools, missingCapability, runProjectTool } from '../session/index.ts';
import { type DialogRecord, openMusicDialog, useArrangeView } from '../state/index.ts';

interface HumanizeDialogProps {
  project: ProjectClient;
  /** Holds `noteIds`. */
  dialog: DialogRecord;
  onClose: () => void;
}

/** Moves notes a little in time and force, as hands do. */
export function HumanizeDialog({ project, dialog, onClose }: HumanizeDialogProps) {
  // Anything but an array counts as no notes, which disables the button instead of failing.
  const noteIds = Array.isArray(dialog.noteIds) ? dialog.noteIds.map(String) : [];
  const [timing, setTiming] = useState(20);
  const [velocity, setVelocity] = useState(10);
  const [busy, setBusy] = useState(false);
  const apply = async () => {
    setBusy(true);
    // Some may have been deleted while the dialog was open.
    const left = noteIds.filter((id) => project.mirror.has('notes', id));
    // A whole number from 0 to 2147483647, drawn anew for each click, so applying twice normally
    // uses different seeds.
    const seed = Math.floor(Math.random() * 2 ** 31);
    const done = await runProjectTool('tessik_humanize', { noteIds: left, timing, velocity, seed });
    setBusy(false);
    if (done) onClose();
  };
  const foot = (
    <button
      type="button"
      className="btn p"
      disabled={busy || noteIds.length === 0 || !canRunMusicTools()}
      onClick={() => void apply()}
    >
      {tx('应用')}
    </button>
  );
  return (
    <MusicDialog title={tx('人性化')} name="humanize" onClose={onClose} foot={foot}>
      <p className="mu-dl-note">{tx('让 {n} 个音符在时间和力度上有一点点不齐，像人弹的。', { n: noteIds.length })}</p>
      <DialogNumberField
        f="timing"
        label={tx('时间最多偏')}
        unit="tick"
        value={timing}
        min={0}
        max={480}
        onChange={(value) => value !== null && setTiming(value)}
      />
      <DialogNumberField
        f="velocity"
        label={tx('力度最多差')}
        unit=""
        value={velocity}
        min={0}
        max={64}
        onChange={(value) => value !== null && setVelocity(value)}
      />
    </MusicDialog>
  );
}

/** For the clip, or for all selected ones when it is among them. */
export function humanizeItems({ mirror }: ProjectClient, { id, audio }: { id: string; audio: boolean }): MenuItem[] {
  // Audio clips, and a session without this capability, get no entry at all; a clip without notes
  // gets a disabled one.
  if (audio || missingCapability('humanize')) return [];
  const { selClips } = useArrangeView.getState();
  // With three clips selected, opening the menu on one of them takes all three, while opening it
  // on a fourth takes that one alone. Selected ids that the mirror no longer has are left out.
  const clips = selClips.has(id) ? [...selClips].filter((clip) => mirror.has('clips', clip)) : [id];
  const noteIds = clips.flatMap((clip) => mirror.noteIdsOfClip(clip));
  return [
    {
      id: 'humanize',
      label: tx('人性化…'),
      disabled: noteIds.length === 0 || !canEditProject(),
      // The ids are fixed when the menu is built, which is why the dialog filters them again
      // before it applies.
      run: () => openMusicDialog({ kind: 'humanize', noteIds }),
    },
  ];
}
