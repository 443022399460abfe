/*
 * Edits the pre-delay and the two cut filters that precede a strip's reverb. The form is filled
 * once from the strip's inserts, while the commands are worked out again on every render from the
 * form and the current inserts. Apply sends those commands as one edit and closes the dialog if it
 * succeeds.
 */
import { tx } from '@lumivane/core/i18n';
import { PROJECT_ROW } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { useState } from 'react';
import { DialogNumberField, MusicDialog } from '../../dialogs/index.ts';
import { commitEdit } from '../../edits/index.ts';
import { useRow } from '../../mirror/index.ts';
import { canEditProject } from '../../session/index.ts';
import { closeMixDialog } from '../../state/index.ts';
import {
  findReverbBlock,
  REVERB_RANGES,
  type ReverbParams,
  readReverbParams,
  reverbFits,
  reverbSlotCommands,
} from './reverb-block.ts';

/** What stands in front of a strip's reverb. */
export function ReverbDialog({ project, strip: id }: { project: ProjectClient; strip: string }) {
  const strip = useRow(project.mirror, 'strips', id);
  const sampleRate = useRow(project.mirror, 'project', PROJECT_ROW)?.metadata.sampleRate;
  const inserts = strip?.inserts ?? [];
  // The initializer runs only on mount, so later changes to the inserts do not overwrite what the
  // user has typed.
  const [form, setForm] = useState(() => readReverbParams(inserts, sampleRate));
  const [busy, setBusy] = useState(false);
  // Comes after the hooks, because React needs the same hooks on every render. The dialog draws
  // nothing if the strip has no reverb block, including when the block is removed while it is
  // open.
  if (!findReverbBlock(inserts)) return null;
  // Values that do not fit give an empty list, and an empty list disables the button. Apply
  // therefore has at least one command to commit.
  const commands = reverbFits(form) ? reverbSlotCommands(id, inserts, form, sampleRate) : [];
  const apply = async () => {
    setBusy(true);
    const done = await commitEdit(commands, tx('混响发送'));
    setBusy(false);
    if (done) closeMixDialog();
  };
  const cut = (field: 'lowCutHz' | 'highCutHz', label: string) => (
    <DialogNumberField
      f={field}
      label={label}
      unit="Hz"
      value={form[field] || null}
      placeholder={tx('关')}
      {...REVERB_RANGES[field]}
      onChange={(value) => set(field, value)}
    />
  );
  // Updates from the latest state, so changes to two fields in a row both survive.
  const set = (field: keyof ReverbParams, value: number | null) => setForm((now) => ({ ...now, [field]: value ?? 0 }));
  return (
    <MusicDialog
      name="reverb"
      title={`${tx('混响发送')} · ${project.mirror.getRow('tracks', id)?.name ?? strip?.name ?? id}`}
      onClose={closeMixDialog}
      foot={
        <button
          type="button"
          className="btn p"
          data-act="apply-reverb"
          aria-busy={busy}
          disabled={busy || commands.length === 0 || !canEditProject()}
          onClick={() => void apply()}
        >
          {tx('应用')}
        </button>
      }
    >
      <DialogNumberField
        f="preDelayMs"
        label={tx('预延迟')}
        unit="ms"
        step={1}
        value={form.preDelayMs}
        {...REVERB_RANGES.preDelayMs}
        onChange={(value) => set('preDelayMs', value)}
      />
      {cut('lowCutHz', tx('低切'))}
      {cut('highCutHz', tx('高切'))}
    </MusicDialog>
  );
}
