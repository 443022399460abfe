/*
 * Draws the parts of a dialog that shapes sung notes: a window within the note, a slide, a breath,
 * and the outcome. The sections keep no state of their own. Each reads its values from `form` and
 * answers an edit with a whole new form through `onChange`, so a change shows once the owner
 * passes that form back in. The slide section also runs its form through `slidePreview` into the
 * drawing, which therefore follows each accepted edit. The result part only reads what came back
 * and leaves out the tools that gave nothing.
 */
import { tx } from '@lumivane/core/i18n';
import type { GesturePoint } from '@lumivane/core/music';
import { DialogNumberField, DialogSelectField } from '../dialogs/index.ts';
import { IssueList } from './IssueList.tsx';
import { type BreathForm, type NoteWindow, type SlideForm, slidePreview, type TuneOutcome } from './tune.ts';

/**
 * One number serves both directions here: the field runs from -1200 to 1200 cents, an octave each
 * way. The length is a pair because it is spread into the field as props.
 */
const SLIDE_LIMITS = { cents: 1200, lengthMs: { min: 10, max: 1000 } };
/**
 * Both entries are spread straight into a number field, so their keys have to stay `min` and
 * `max`.
 */
const BREATH_LIMITS = { strength: { min: 0, max: 1 }, lengthMs: { min: 30, max: 2000 } };

interface CheckProps {
  f: string;
  label: string;
  value: boolean;
  onChange: (value: boolean) => void;
}

/**
 * The input lies inside its label, so a click on the text toggles it without an id to link the
 * two.
 */
export const Check = ({ f, label, value, onChange }: CheckProps) => (
  <label className="mu-dl-check" data-f={f}>
    <input type="checkbox" checked={value} onChange={({ target }) => onChange(target.checked)} />
    {label}
  </label>
);

/**
 * `onChange` takes the complete form, not a patch. The handlers spread the current form first;
 * without that the other fields would be lost.
 */
interface SectionProps<T> {
  form: T;
  onChange: (form: T) => void;
}

/**
 * `span` is a start and an end in milliseconds from the start of the note, on the same scale as
 * the `ms` of the points. With null no window is drawn.
 */
interface TunePreviewProps {
  noteMs: number;
  span: readonly [number, number] | null;
  points: readonly GesturePoint[];
}

/** How a gesture bends the pitch of a note. */
export function TunePreview({ noteMs, span, points }: TunePreviewProps) {
  // The largest bend in either direction sets the vertical scale, but never less than 40 cents. So
  // a bend of 10 cents looks small instead of filling the picture, and an empty or flat gesture
  // doesn't lead to a division by zero.
  const most = points.reduce((top, { cents }) => Math.max(top, Math.abs(cents)), 40);
  // The note fills the 300 units of the view box: 150 ms of a 600 ms note lies at 75. A note
  // without length puts everything at 0 instead of dividing by zero.
  const xOf = (ms: number) => (noteMs > 0 ? (ms / noteMs) * 300 : 0);
  // SVG counts y downwards, so cents are subtracted from the middle line at 32. With a top of 200
  // cents, +200 lands at 4, +100 at 18 and -200 at 60, which leaves a margin of 4 units at both
  // edges.
  const curve = points.map(({ ms, cents }) => `${xOf(ms).toFixed(1)},${(32 - (cents / most) * 28).toFixed(1)}`);
  return (
    <svg
      className="mu-tune-prev"
      role="img"
      aria-label={tx('示意')}
      viewBox="0 0 300 64"
      preserveAspectRatio="none"
      data-span={span ? span.map(Math.round).join('-') : 'none'}
    >
      <rect className="note" x={0} y={27} width={300} height={10} rx={2} />
      {span && (
        <rect className="win" x={xOf(span[0])} y={0} width={Math.max(1, xOf(span[1]) - xOf(span[0]))} height={64} />
      )}
      <line className="zero" x1={0} x2={300} y1={32} y2={32} />
      {curve.length > 1 && <polyline className="curve" fill="none" points={curve.join(' ')} />}
    </svg>
  );
}

/**
 * Unticking the box changes only `on`, so the unit and both ends survive in the form while their
 * fields are hidden.
 */
export function WindowSection({ form, onChange }: SectionProps<NoteWindow>) {
  const isMs = form.unit === 'ms';
  // Null is passed on here, unlike in the slide fields: an end may stay open, and the placeholder
  // then names the head or the tail of the note.
  const end = (f: 'from' | 'to', label: string, placeholder: string) => (
    <DialogNumberField
      f={f === 'from' ? 'winFrom' : 'winTo'}
      label={label}
      value={form[f]}
      min={0}
      max={isMs ? undefined : 1}
      step={isMs ? 10 : 0.05}
      unit={isMs ? 'ms' : undefined}
      placeholder={placeholder}
      onChange={(value) => onChange({ ...form, [f]: value })}
    />
  );
  // Choosing a unit empties both ends, because the numbers don't carry over: 200 is fine as
  // milliseconds but far outside 0 to 1 as a ratio.
  return (
    <div className="mu-dl-grid mu-tune-win" data-sec="window">
      <Check f="window" label={tx('只写音符的一段')} value={form.on} onChange={(on) => onChange({ ...form, on })} />
      {form.on && (
        <>
          <DialogSelectField
            f="unit"
            label={tx('单位')}
            value={form.unit}
            options={[
              ['ms', tx('毫秒')],
              ['ratio', tx('比例')],
            ]}
            onChange={(unit) => onChange({ ...form, unit, from: null, to: null })}
          />
          {end('from', tx('起点'), tx('音头'))}
          {end('to', tx('终点'), tx('音尾'))}
        </>
      )}
    </div>
  );
}

/**
 * Serves the slide into a note and the one out of it. `kind` picks the labels and goes to
 * `slidePreview`, while the fields and their limits are the same for both.
 */
export function SlideSection(props: SectionProps<SlideForm> & { kind: 'scoop' | 'fall'; noteMs: number }) {
  const { form, onChange, kind, noteMs } = props;
  const isScoop = kind === 'scoop';
  // These are the limits, not the values of the form, which are read as `form.cents` and
  // `form.lengthMs` below.
  const { cents, lengthMs } = SLIDE_LIMITS;
  // Both number fields drop a null, so the form keeps its last number and the preview always has
  // one to draw with.
  return (
    <section className="mu-dl-sec" data-sec={kind}>
      <DialogNumberField
        f="cents"
        label={isScoop ? tx('起点偏移') : tx('落到')}
        value={form.cents}
        min={-cents}
        max={cents}
        step={10}
        unit="¢"
        onChange={(value) => value !== null && onChange({ ...form, cents: value })}
      />
      <DialogNumberField
        f="lengthMs"
        label={tx('长度')}
        value={form.lengthMs}
        {...lengthMs}
        step={10}
        unit="ms"
        onChange={(value) => value !== null && onChange({ ...form, lengthMs: value })}
      />
      <Check
        f="layered"
        label={isScoop ? tx('写在滑入层') : tx('写在滑出层')}
        value={form.layered}
        onChange={(layered) => onChange({ ...form, layered })}
      />
      <TunePreview noteMs={noteMs} {...slidePreview(kind, form, noteMs)} />
    </section>
  );
}

/**
 * The strength is only disabled for a silent breath, not cleared, so it is back when the mode
 * changes again. The length is the one number that may be null here; the placeholder says that it
 * then follows from the rest.
 */
export function BreathSection({ form, onChange }: SectionProps<BreathForm>) {
  return (
    <section className="mu-dl-sec" data-sec="breath">
      <DialogSelectField
        f="mode"
        label={tx('种类')}
        value={form.mode}
        options={[
          ['breath', tx('吸气声')],
          ['silent', tx('静音换气')],
        ]}
        onChange={(mode) => onChange({ ...form, mode })}
      />
      <DialogNumberField
        f="strength"
        label={tx('强度')}
        value={form.strength}
        {...BREATH_LIMITS.strength}
        step={0.05}
        disabled={form.mode === 'silent'}
        onChange={(value) => value !== null && onChange({ ...form, strength: value })}
      />
      <DialogNumberField
        f="minRestMs"
        label={tx('休止至少')}
        value={form.minRestMs}
        min={0}
        step={10}
        unit="ms"
        onChange={(value) => value !== null && onChange({ ...form, minRestMs: value })}
      />
      <DialogNumberField
        f="lengthMs"
        label={tx('换气长度')}
        value={form.lengthMs}
        {...BREATH_LIMITS.lengthMs}
        step={10}
        unit="ms"
        placeholder={tx('按休止定')}
        onChange={(lengthMs) => onChange({ ...form, lengthMs })}
      />
    </section>
  );
}

/**
 * Of 15 selected notes the first 12 are named, followed by an ellipsis.
 */
const MOST_SELECTED = 12;
/**
 * The list simply ends after six entries; the line above it still counts all the skipped places.
 */
const MOST_SKIPPED = 6;

/** What the engine made of it. */
export function TuneResult({ out: { sculpt, breath, phon } }: { out: TuneOutcome }) {
  // Each of the three parts may be absent. Their issues are joined in this fixed order, and those
  // of severity `info` are left out.
  const issues = [sculpt, breath, phon]
    .flatMap((part) => part?.issues ?? [])
    .filter(({ severity }) => severity !== 'info');
  // The ids also stand in for the count when `notes` is absent; a `notes` of 0 is kept as it is.
  const selected = sculpt?.selected ?? [];
  return (
    <section className="mu-dl-sec" data-sec="result" aria-live="polite">
      {sculpt && (
        <p>
          {tx('改了 {n} 个音', { n: sculpt.notes ?? selected.length })}
          {selected.length > 0 && (
            <small data-k="selected">
              {` ${selected.slice(0, MOST_SELECTED).join(' ')}${selected.length > MOST_SELECTED ? ' …' : ''}`}
            </small>
          )}
        </p>
      )}
      {breath && (
        <p>
          {breath.dryRun ? tx('计划插 {n} 处', { n: breath.placed }) : tx('插了 {n} 处', { n: breath.placed })}
          {breath.skipped.length > 0 && ` · ${tx('跳过 {n} 处', { n: breath.skipped.length })}`}
        </p>
      )}
      {breath && breath.skipped.length > 0 && (
        <ul className="mu-w13-list" data-list="skipped">
          {breath.skipped.slice(0, MOST_SKIPPED).map(({ afterNoteId, reason }) => (
            <li key={afterNoteId} data-after={afterNoteId}>
              {reason}
            </li>
          ))}
        </ul>
      )}
      {phon && (
        <p data-k="boundaries">
          {phon.boundaries.length > 0
            ? phon.boundaries.map(({ symbol, startMs, endMs }) => `${symbol} ${startMs}–${endMs}`).join(' · ')
            : phon.phonemes.join(' ')}
        </p>
      )}
      {sculpt && sculpt.unsupported.length > 0 && <p data-k="unsupported">{sculpt.unsupported.join(tx('、'))}</p>}
      <IssueList issues={issues} />
    </section>
  );
}
