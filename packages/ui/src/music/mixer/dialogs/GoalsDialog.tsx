/*
 * Edits the reference goals in a form that is filled from a quiet status request when the dialog
 * opens. Saving turns the form into a payload, sends it as a stage request and closes the dialog
 * if a reply comes back.
 */
import { tx } from '@lumivane/core/i18n';
import { useEffect, useState } from 'react';
import { DialogNumberField, MusicDialog } from '../../dialogs/index.ts';
import { canRunMusicTools, stageRequest } from '../../session/index.ts';
import { closeMixDialog } from '../../state/index.ts';
import { goalsPayload, type ReferenceGoals, readReferenceGoals } from './readers.ts';

/**
 * Also the mark of an untouched form: it is compared by identity, so a form with equal but newly
 * made fields counts as edited.
 */
const EMPTY: ReferenceGoals = {
  vocalRelLu: null,
  spectralTilt: null,
  lraLu: null,
  mixingNotes: '',
  masteringNotes: '',
  label: '',
};

/** What the mix is to come close to, for whoever mixes. */
export function GoalsDialog() {
  const [form, setForm] = useState(EMPTY);
  const [hasGoals, setHasGoals] = useState(false);
  const [busy, setBusy] = useState(false);
  useEffect(() => {
    void stageRequest({ action: 'status' }, { quiet: true }).then((reply) => {
      const goals = readReferenceGoals(reply);
      // Without goals in the reply the form stays empty, and `hasGoals` stays false.
      if (!goals) return;
      setHasGoals(true);
      // The reply may come after typing has begun. `set` makes a new object, so what was typed is
      // then kept and the goals read are not filled in.
      setForm((now) => (now === EMPTY ? goals : now));
    });
  }, []);
  // When this is empty, saving is possible just if goals were there before; the request then
  // carries the action and no fields.
  const payload = goalsPayload(form);
  const set = (fields: Partial<ReferenceGoals>) => setForm((now) => ({ ...now, ...fields }));
  const save = async () => {
    setBusy(true);
    const saved = await stageRequest({ action: 'set_reference_goals', ...payload });
    setBusy(false);
    // Without a reply the dialog stays open with the text still in it, so saving can be tried
    // again.
    if (saved) closeMixDialog();
  };
  const goal = (field: 'vocalRelLu' | 'spectralTilt' | 'lraLu', label: string, unit: string) => (
    <DialogNumberField
      f={field}
      label={label}
      unit={unit}
      value={form[field]}
      placeholder="—"
      onChange={(value) => set({ [field]: value })}
    />
  );
  const notes = (field: 'mixingNotes' | 'masteringNotes', label: string) => (
    <label className="mu-dl-field tall" data-f={field}>
      <span>{label}</span>
      <textarea value={form[field]} rows={3} onChange={(event) => set({ [field]: event.target.value })} />
    </label>
  );
  return (
    <MusicDialog
      name="goals"
      title={tx('参考目标')}
      onClose={closeMixDialog}
      foot={
        <button
          type="button"
          className="btn p"
          disabled={busy || !(payload || hasGoals) || !canRunMusicTools()}
          onClick={() => void save()}
        >
          {tx('保存')}
        </button>
      }
    >
      <label className="mu-dl-field" data-f="label">
        <span>{tx('名字')}</span>
        <input className="mu-mx-text" value={form.label} onChange={(event) => set({ label: event.target.value })} />
      </label>
      {goal('vocalRelLu', tx('人声相对整体'), 'LU')}
      {goal('spectralTilt', tx('频谱倾斜'), 'dB/oct')}
      {goal('lraLu', tx('响度范围'), 'LU')}
      {notes('mixingNotes', tx('混音笔记'))}
      {notes('masteringNotes', tx('母带笔记'))}
    </MusicDialog>
  );
}
