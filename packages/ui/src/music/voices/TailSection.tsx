/*
 * Edits the form for the ends of phrases and previews it. The parent owns the form, and each
 * control hands back a copy with one field replaced. The preview is drawn from the same `tailOp`
 * that the dialog sends, over a note of `noteMs`.
 */
import { tx } from '@lumivane/core/i18n';
import { gestureCurve } from '@lumivane/core/music';
import { DialogNumberField } from '../dialogs/index.ts';
import { Check, TunePreview } from './TuneSections.tsx';
import { type TailForm, tailOp } from './tune.ts';

/** How phrases die away. What is left empty stays as it is sung. */
export function TailSection(props: { form: TailForm; noteMs: number; onChange: (form: TailForm) => void }) {
  const { form, noteMs, onChange } = props;
  // Null is passed on here, since an empty field means that this part is left as sung. Zero is a
  // value and not the same as empty.
  const optional = (f: 'fallCents' | 'loudness' | 'voicing' | 'tension', label: string, max: number, step: number) => (
    <DialogNumberField
      {...{ f, label, max, step }}
      value={form[f]}
      min={0}
      unit={f === 'fallCents' ? '¢' : undefined}
      placeholder={tx('不写')}
      onChange={(value) => onChange({ ...form, [f]: value })}
    />
  );
  // Null is dropped, because these fields must hold a number. The vibrato depth and rate stay in
  // the form while their box is unticked, and return when it is ticked again.
  const needed = (f: 'lengthMs' | 'depthCents' | 'rateHz', label: string, unit: string, min: number, max: number) => (
    <DialogNumberField
      {...{ f, label, unit, min, max }}
      value={form[f]}
      onChange={(value) => value !== null && onChange({ ...form, [f]: value })}
    />
  );
  return (
    <section className="mu-dl-sec" data-sec="tail">
      {needed('lengthMs', tx('尾巴长度'), 'ms', 20, 10_000)}
      {optional('fallCents', tx('下坠'), 2400, 10)}
      {optional('loudness', tx('渐弱'), 1, 0.05)}
      {optional('voicing', tx('发声压低'), 1, 0.05)}
      {optional('tension', tx('张力降低'), 1, 0.05)}
      <Check
        f="vibrato"
        label={tx('尾巴上加颤音')}
        value={form.vibrato}
        onChange={(vibrato) => onChange({ ...form, vibrato })}
      />
      {form.vibrato && needed('depthCents', tx('颤音深度'), '¢', 1, 400)}
      {form.vibrato && needed('rateHz', tx('颤音速率'), 'Hz', 0.1, 12)}
      <TunePreview noteMs={noteMs} {...gestureCurve(tailOp(form), noteMs, 64)} />
    </section>
  );
}
