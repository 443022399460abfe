/*
 * The dialog edits a local copy of the song's outline and sends only the difference.
 * `blueprintForm` gives the starting copy, the controls replace parts of it through `set`, and
 * `blueprintChanges` compares both on every render. That result decides whether the apply button
 * is enabled, and it is also the very argument passed to the tool. Nothing reaches the project
 * before that, so closing the dialog drops the edits.
 */
import { LANGS, tx } from '@lumivane/core/i18n';
import type { SectionType, TrackKind } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { X } from 'lucide-react';
import { useState } from 'react';
import { IconButton } from '../../kit/controls/index.ts';
import { SCALES, SECTION_LABELS, sectionLabel } from '../arrange/ruler/labels.ts';
import { DialogNumberField, DialogSelectField, MusicDialog, NumberInput } from '../dialogs/index.ts';
import { canRunMusicTools, runProjectTool } from '../session/index.ts';
import { languageLabel } from '../sounds/index.ts';
import { type BlueprintForm, type BlueprintSection, blueprintChanges, blueprintForm } from './blueprint.ts';

const ROOTS = ['C', 'C#', 'Db', 'D', 'Eb', 'E', 'F', 'F#', 'Gb', 'G', 'Ab', 'A', 'Bb', 'B'];
/**
 * A function, like `KINDS`, so that the labels are looked up at each render and not once when the
 * module loads.
 */
const LANGUAGES = () => LANGS.map(({ id }): [string, string] => [id, languageLabel(id)]);
const KINDS = (): [TrackKind, string][] => [
  ['instrument', tx('乐器')],
  ['audio', tx('音频')],
  ['vocal', tx('人声')],
];

/** The value that is set stays among the choices, even when it is none of ours. */
const withOwn = <T extends string>(options: [T, string][], value: T): [T, string][] =>
  options.some(([option]) => option === value) ? options : [...options, [value, value]];

interface CellProps {
  label: string;
  value: number;
  min: number;
  max: number;
  onChange: (value: number) => void;
}

/**
 * A cleared or unreadable cell may commit null; that is ignored, so the form keeps its last number
 * and its fields can stay plain numbers.
 */
const NumberCell = ({ onChange, ...number }: CellProps) => (
  <NumberInput {...number} grid={1} clamps onCommit={(value) => void (value !== null && onChange(value))} />
);

interface SectionRowProps {
  section: BlueprintSection;
  /**
   * Gets just the fields that changed; the parent merges them into the row at the same index. The
   * row's controls never pass `id` or `prog`, which `blueprintChanges` needs to match a section
   * with its loaded twin.
   */
  onChange: (change: Partial<BlueprintSection>) => void;
  /**
   * Offered only for rows without an `id`. `blueprintChanges` walks the sections still in the
   * form, so taking out a loaded one would send nothing about it.
   */
  onRemove: () => void;
}

function SectionRow({ section, onChange, onRemove }: SectionRowProps) {
  const { id, type, startBar, endBar, root, scale, energy, chords } = section;
  // A root spelled in a way the list lacks is appended, as `withOwn` does for the scale; otherwise
  // the select would have no option matching its value.
  const roots = ROOTS.includes(root) ? ROOTS : [...ROOTS, root];
  return (
    <tr>
      <td>
        <select
          className="mu-mx-select"
          aria-label={tx('类型')}
          value={type}
          onChange={(event) => onChange({ type: event.target.value as SectionType })}
        >
          {Object.keys(SECTION_LABELS).map((one) => (
            <option key={one} value={one}>
              {sectionLabel(one)}
            </option>
          ))}
        </select>
      </td>
      <td>
        <NumberCell
          label={tx('起')}
          value={startBar}
          min={1}
          max={9999}
          onChange={(startBar) => onChange({ startBar })}
        />
      </td>
      <td>
        <NumberCell label={tx('止')} value={endBar} min={1} max={9999} onChange={(endBar) => onChange({ endBar })} />
      </td>
      <td className="mu-bp-key">
        <select
          className="mu-mx-select"
          aria-label={tx('主音')}
          value={root}
          onChange={(event) => onChange({ root: event.target.value })}
        >
          {roots.map((one) => (
            <option key={one}>{one}</option>
          ))}
        </select>
        <select
          className="mu-mx-select"
          aria-label={tx('调式')}
          value={scale}
          onChange={(event) => onChange({ scale: event.target.value })}
        >
          {withOwn([...SCALES()] as [string, string][], scale).map(([one, text]) => (
            <option key={one} value={one}>
              {text}
            </option>
          ))}
        </select>
      </td>
      <td>
        <input
          type="range"
          aria-label={tx('能量')}
          min={0}
          max={1}
          step={0.05}
          value={energy}
          onChange={(event) => onChange({ energy: event.target.valueAsNumber })}
        />
      </td>
      <td>
        <input
          className="mu-mx-text"
          aria-label={tx('和弦')}
          placeholder="C G Am F"
          value={chords}
          onChange={(event) => onChange({ chords: event.target.value })}
        />
      </td>
      <td>
        {id === undefined && (
          <IconButton label={tx('去掉')} onClick={onRemove}>
            <X size={13} aria-hidden />
          </IconButton>
        )}
      </td>
    </tr>
  );
}

/** Title, tempo, length, sections and new tracks of a song, changed in one step. */
export function BlueprintDialog({ project, onClose }: { project: ProjectClient; onClose: () => void }) {
  // Taken once, at the first render, so edits made elsewhere while the dialog is open don't shift
  // the base of the comparison.
  const [loaded] = useState(() => blueprintForm(project));
  // Starts as the very same object as `loaded`. Every edit must therefore build new objects and
  // arrays; changing one in place would alter both sides and hide the edit.
  const [form, setForm] = useState(loaded);
  const [busy, setBusy] = useState(false);
  // Merges at the top level only, so callers that change a section or a track pass the whole new
  // array.
  const set = (change: Partial<BlueprintForm>) => setForm((now) => ({ ...now, ...change }));
  // Null means either that there is nothing to send or that a value was refused; `edited` helps to
  // tell the two apart.
  const changes = blueprintChanges(form, loaded);
  // Comparing as text works because the spreads keep the order of keys. Typing a value back to
  // what it was makes the form count as unedited again.
  const edited = JSON.stringify(form) !== JSON.stringify(loaded);

  const addSection = () => {
    // The last row in form order. Sections are sorted by start bar when loaded, but not again
    // after a start bar is edited.
    const last = form.sections.at(-1);
    // With no sections this gives bar 1. After one that ends at bar 16, the new section covers
    // bars 17 to 24, eight bars with both ends counted.
    const startBar = (last?.endBar ?? 0) + 1;
    const endBar = startBar + 7;
    // The new section continues in the key of the one before it; C major is used when there is
    // none.
    const { root = 'C', scale = 'major' } = last ?? {};
    const section: BlueprintSection = { type: 'verse', startBar, endBar, root, scale, energy: 0.5, chords: '' };
    // The song grows when the section would run past its end, but never shrinks: 16 bars become 24
    // for a section that ends there, while 32 stay 32.
    set({ sections: [...form.sections, section], totalBars: Math.max(form.totalBars, endBar) });
  };
  const apply = async () => {
    // The disabled button already prevents this case; the check also narrows the type for the call
    // below.
    if (!changes) return;
    // Disables the button while the tool runs, so that a second click can't send the same sections
    // and tracks again.
    setBusy(true);
    const done = await runProjectTool('tessik_set_blueprint', changes);
    setBusy(false);
    // Without a result the dialog stays open and the form keeps its edits for another try.
    if (done) onClose();
  };
  // The warning appears when the form differs from the loaded one and yet yields nothing to send.
  // An untouched form also has no changes, but shows no warning.
  const foot = (
    <>
      {edited && !changes && (
        <small className="mu-dl-warn" role="alert">
          {tx('有一处写得不对：小节要从 1 起、止不早于起，速度 20–400，和弦写成 Am、G7 这样。')}
        </small>
      )}
      <button
        type="button"
        className="btn p"
        disabled={!changes || busy || !canRunMusicTools()}
        onClick={() => void apply()}
      >
        {tx('应用')}
      </button>
    </>
  );
  // Number fields that report null leave the form as it was. The bar count is rounded to a whole
  // number, while the tempo may keep its fraction.
  return (
    <MusicDialog title={tx('歌曲骨架')} name="blueprint" className="mu-bp" onClose={onClose} foot={foot}>
      <label className="mu-dl-field">
        <span>{tx('标题')}</span>
        <input className="mu-mx-text" value={form.title} onChange={(event) => set({ title: event.target.value })} />
      </label>
      <DialogSelectField
        label={tx('歌词语言')}
        value={form.language}
        options={withOwn(LANGUAGES(), form.language)}
        onChange={(language) => set({ language })}
      />
      <DialogNumberField
        f="totalBars"
        label={tx('总小节数')}
        value={form.totalBars}
        min={1}
        max={9999}
        onChange={(bars) => bars !== null && set({ totalBars: Math.round(bars) })}
      />
      <DialogNumberField
        f="bpm"
        label={tx('曲速')}
        unit="BPM"
        value={form.bpm}
        min={20}
        max={400}
        onChange={(bpm) => bpm !== null && set({ bpm })}
      />
      <div className="mu-dl-field">
        <span>{tx('拍号')}</span>
        <NumberCell label={tx('每小节几拍')} value={form.num} min={1} max={32} onChange={(num) => set({ num })} />
        <span>/</span>
        <select
          className="mu-mx-select"
          aria-label={tx('以几分音符为一拍')}
          value={form.den}
          onChange={(event) => set({ den: Number(event.target.value) })}
        >
          {[2, 4, 8, 16].map((den) => (
            <option key={den}>{den}</option>
          ))}
        </select>
      </div>
      <h3>{tx('段落')}</h3>
      {form.sections.length > 0 && (
        <table className="mu-bp-sections">
          <thead>
            <tr>
              {[tx('类型'), tx('起'), tx('止'), tx('调式'), tx('能量'), tx('和弦'), ''].map((label) => (
                <th key={label}>{label}</th>
              ))}
            </tr>
          </thead>
          <tbody>
            {form.sections.map((section, index) => (
              <SectionRow
                key={section.id ?? index}
                section={section}
                onChange={(change) =>
                  set({ sections: form.sections.map((one, at) => (at === index ? { ...one, ...change } : one)) })
                }
                onRemove={() => set({ sections: form.sections.toSpliced(index, 1) })}
              />
            ))}
          </tbody>
        </table>
      )}
      <button type="button" className="btn s" onClick={addSection}>
        {tx('加段落')}
      </button>
      <h3>{tx('新轨道')}</h3>
      {form.tracks.map((track, index) => {
        // Tracks have no id before the song takes them, so the position in the list identifies the
        // one to change. The other entries are passed on as they are.
        const change = (fields: Partial<typeof track>) =>
          set({ tracks: form.tracks.map((one, at) => (at === index ? { ...one, ...fields } : one)) });
        // The key is the position too. Since every field takes its value from the form, the rows
        // still show the right text after a removal shifts them.
        return (
          <div key={index} className="mu-bp-track">
            <input
              className="mu-mx-text"
              aria-label={tx('名字')}
              placeholder={tx('名字')}
              value={track.name}
              onChange={(event) => change({ name: event.target.value })}
            />
            <input
              className="mu-mx-text"
              aria-label={tx('角色')}
              placeholder={tx('角色')}
              value={track.role}
              onChange={(event) => change({ role: event.target.value })}
            />
            <select
              className="mu-mx-select"
              aria-label={tx('种类')}
              value={track.kind}
              onChange={(event) => change({ kind: event.target.value as TrackKind })}
            >
              {KINDS().map(([kind, label]) => (
                <option key={kind} value={kind}>
                  {label}
                </option>
              ))}
            </select>
            <IconButton label={tx('去掉')} onClick={() => set({ tracks: form.tracks.toSpliced(index, 1) })}>
              <X size={13} aria-hidden />
            </IconButton>
          </div>
        );
      })}
      <button
        type="button"
        className="btn s"
        onClick={() => set({ tracks: [...form.tracks, { name: '', role: '', kind: 'instrument' }] })}
      >
        {tx('加轨道')}
      </button>
    </MusicDialog>
  );
}
