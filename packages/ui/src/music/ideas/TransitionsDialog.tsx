/*
 * Fills in a form for placing transition sounds, either at section borders or at a single bar, and
 * runs the tool with it. The request comes from transitionRequest, and the reply passes through
 * readTransitionResult into a report of what was placed and skipped. Tracks, sections and existing
 * transitions are read live from the project mirror. Removing a transition takes another way: it
 * is a direct project edit through commitEdit, not a tool run.
 */
import './ideas.css';
import { tx } from '@lumivane/core/i18n';
import { DEFAULT_TRANSITIONS, TRANSITION_STYLES, type TrackRow, type TransitionStyle } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { Trash2 } from 'lucide-react';
import { useState } from 'react';
import { IconButton, Segments } from '../../kit/controls/index.ts';
import { sectionLabel } from '../arrange/ruler/labels.ts';
import { DialogNumberField, DialogSelectField, MusicDialog, ToolProgress, useToolRun } from '../dialogs/index.ts';
import { commitEdit } from '../edits/index.ts';
import { useTable } from '../mirror/index.ts';
import { canEditProject } from '../session/index.ts';
import {
  readTransitionResult,
  SECTION_TYPES,
  type TransitionForm,
  type TransitionResult,
  transitionRequest,
} from './transitions.ts';

/**
 * Typed by TransitionStyle, so each style must have a label here; the style lists of the dialog
 * are built from it.
 */
const STYLES: Record<TransitionStyle, () => string> = {
  riser: () => tx('上升'),
  reverse: () => tx('倒放'),
  impact: () => tx('重击'),
  sweep: () => tx('扫频'),
  drop: () => tx('下坠'),
};

/**
 * Why a place was skipped, in words. The key comes from the reply, so one not listed here is shown
 * as it is.
 */
const REASONS: Record<string, () => string> = {
  exists: () => tx('已有过渡'),
  same_bar: () => tx('同一小节'),
  no_room: () => tx('前面没有地方'),
  no_vocal_sound: () => tx('人声轨上还没有声音'),
};

/**
 * A style can be several joined by a plus: 'riser+impact' becomes 上升 + 重击. A part without a label
 * stays as written, and an empty style stays empty, so callers can filter it out.
 */
const styleText = (style: string) =>
  style
    .split('+')
    .map((one) => STYLES[one as TransitionStyle]?.() ?? one)
    .join(' + ');

/** Whoever sings comes first. */
const rankOfVoice = ({ kind, role }: TrackRow) => (kind === 'vocal' ? 0 : role === 'vocal' ? 1 : 2);

/**
 * An empty string is a choice of its own here: automatic for secStyle and fxTrackId, no second
 * layer for extra. The dialog offers each of these as the first option.
 */
const FRESH: TransitionForm = {
  mode: 'sections',
  atBar: 2,
  style: 'riser',
  secStyle: '',
  byType: {},
  extra: '',
  onlyInto: [],
  lengthBars: 1,
  gainDb: -6,
  fxTrackId: '',
  reverse: false,
  vocalTrackId: '',
};

/** Lays transition sounds over bar lines, and takes them away. */
export function TransitionsDialog({ project, onClose }: { project: ProjectClient; onClose: () => void }) {
  const [form, setForm] = useState(FRESH);
  // Kept until the next reply, so the last report stays in view while the form is changed.
  const [result, setResult] = useState<TransitionResult | null>(null);
  const { run, progress, failure, cancel } = useToolRun('tessik_place_transitions');
  const all = useTable(project.mirror, 'tracks');
  const tracks = all.filter(({ kind }) => kind === 'audio');
  // Audio tracks count as possible voices too, but after the vocal ones. An audio track without a
  // role, an audio track with the role 'vocal' and a vocal track come out in reverse order; tracks
  // of equal rank keep the table's order. The first one becomes the default below.
  const voices = all.filter(({ kind }) => kind !== 'instrument').toSorted((a, b) => rankOfVoice(a) - rankOfVoice(b));
  // A section that starts at bar 1 has nothing before it to lead out of, so it makes no border.
  const borders = useTable(project.mirror, 'sections').filter(({ startBar }) => startBar > 1);
  const hasBorders = borders.length > 0;
  // toSorted returns a copy; sorting in place would reorder the array that useTable handed out.
  const there = useTable(project.mirror, 'fxTransitions').toSorted((a, b) => a.atBar - b.atBar);
  // Builds on the form of this render, so a second call in the same handler would undo the first.
  // Fields that change together must go into one call, as the reverse box does with its track.
  const change = (next: Partial<TransitionForm>) => setForm({ ...form, ...next });
  const styles = TRANSITION_STYLES.map((style): [string, string] => [style, STYLES[style]()]);
  // The section types that get a style select of their own: those with a border in this song,
  // narrowed to the ticked ones if there are any. With borders into a verse and a chorus and just
  // the chorus ticked, the chorus alone remains; with nothing ticked, both do.
  const targets = SECTION_TYPES.filter(
    (type) =>
      borders.some((section) => section.type === type) && (!form.onlyInto.length || form.onlyInto.includes(type)),
  );
  const busy = progress !== null;
  const edit = canEditProject();
  const place = async () => {
    const reply = await run(transitionRequest(form));
    // Without a reply the earlier report stays; a failure of the run itself is shown by
    // ToolProgress.
    if (reply) setResult(readTransitionResult(reply));
  };
  // Section mode needs a border to work on, unless the reversed reverb is ticked, which lets the
  // run start without one. Bar mode has no such condition.
  const foot = (
    <>
      {busy && (
        <button type="button" className="btn s" onClick={cancel}>
          {tx('取消')}
        </button>
      )}
      <button
        type="button"
        className="btn p"
        disabled={busy || !edit || (form.mode === 'sections' && !hasBorders && !form.reverse)}
        onClick={() => void place()}
      >
        {tx('铺过渡')}
      </button>
    </>
  );
  // Each type's automatic option names the style that would apply, the common one if chosen and
  // otherwise the default for that type. Ticking the reversed reverb fills in the first voice
  // unless one was chosen before; voices[0] exists there because the box is shown just when there
  // are voices. A result whose error is null counts as placed even if some places were skipped,
  // and those are listed below it with their reasons.
  return (
    <MusicDialog title={tx('过渡音效')} name="fx" onClose={onClose} foot={foot}>
      <Segments
        label={tx('放在哪里')}
        value={form.mode}
        options={[
          { value: 'sections', label: tx('按段落边界') },
          { value: 'bar', label: tx('单个小节') },
        ]}
        onChange={(mode) => change({ mode })}
      />
      {form.mode === 'bar' ? (
        <>
          <DialogNumberField
            label={tx('落在第几小节')}
            value={form.atBar}
            min={1}
            onChange={(bar) => bar !== null && change({ atBar: Math.round(bar) })}
          />
          <DialogSelectField
            label={tx('样子')}
            value={form.style}
            options={styles}
            onChange={(style) => change({ style })}
          />
        </>
      ) : (
        <>
          {!hasBorders && (
            <p className="mu-dl-note">{tx('这首歌还没有段落边界。先在标尺的段落轨上画段落，或选「单个小节」。')}</p>
          )}
          <DialogSelectField
            label={tx('样子')}
            value={form.secStyle}
            options={[['', tx('按段落类型自动')], ...styles]}
            onChange={(secStyle) => change({ secStyle })}
          />
          <fieldset className="mu-dl-formats">
            <legend>{tx('进入')}</legend>
            {SECTION_TYPES.map((type) => (
              <label key={type}>
                <input
                  type="checkbox"
                  checked={form.onlyInto.includes(type)}
                  onChange={({ target: { checked } }) =>
                    change({
                      onlyInto: checked ? [...form.onlyInto, type] : form.onlyInto.filter((one) => one !== type),
                    })
                  }
                />
                {sectionLabel(type)}
              </label>
            ))}
          </fieldset>
          {targets.length > 0 && (
            <details className="mu-dl-more">
              <summary>{tx('每种段落的样子')}</summary>
              {targets.map((type) => (
                <DialogSelectField
                  key={type}
                  f={`type-${type}`}
                  label={sectionLabel(type)}
                  value={form.byType[type] ?? ''}
                  options={[
                    ['', tx('自动：{style}', { style: styleText(form.secStyle || DEFAULT_TRANSITIONS[type]) })],
                    ...styles,
                  ]}
                  onChange={(style) => change({ byType: { ...form.byType, [type]: style } })}
                />
              ))}
            </details>
          )}
        </>
      )}
      <DialogSelectField
        label={tx('再叠一层')}
        value={form.extra}
        options={[['', tx('不叠')], ...styles]}
        onChange={(extra) => change({ extra })}
      />
      <DialogNumberField
        label={tx('长度')}
        value={form.lengthBars}
        min={0.25}
        max={16}
        unit={tx('小节')}
        onChange={(lengthBars) => lengthBars !== null && change({ lengthBars })}
      />
      <DialogNumberField
        label={tx('增益')}
        value={form.gainDb}
        min={-60}
        max={12}
        unit="dB"
        onChange={(gainDb) => gainDb !== null && change({ gainDb })}
      />
      <DialogSelectField
        label={tx('放到')}
        value={form.fxTrackId}
        options={[['', tx('音效轨（自动）')], ...tracks.map(({ id, name }): [string, string] => [id, name])]}
        onChange={(fxTrackId) => change({ fxTrackId })}
      />
      {voices.length > 0 && (
        <label className="mu-dl-check">
          <input
            type="checkbox"
            checked={form.reverse}
            onChange={({ target: { checked } }) =>
              change({ reverse: checked, vocalTrackId: form.vocalTrackId || voices[0].id })
            }
          />
          {tx('人声首字倒放混响')}
        </label>
      )}
      {form.reverse && (
        <DialogSelectField
          label={tx('人声轨')}
          value={form.vocalTrackId}
          options={voices.map(({ id, name }): [string, string] => [id, name])}
          onChange={(vocalTrackId) => change({ vocalTrackId })}
        />
      )}
      <ToolProgress progress={progress} failure={failure} />
      {result && (
        <div role="status">
          {result.error === null ? (
            <p className="mu-dl-note">{tx('已铺 {n} 处', { n: result.placed.length })}</p>
          ) : (
            <p className="mu-dl-warn">{tx('没铺成：{error}', { error: result.error })}</p>
          )}
          {result.skipped.map(({ atBar, type, reason, error }) => (
            <p key={`${atBar} ${type}`} className="mu-dl-note">
              {[tx('第 {n} 小节', { n: atBar }), REASONS[reason]?.() ?? reason, error].filter(Boolean).join(' · ')}
            </p>
          ))}
        </div>
      )}
      {there.length > 0 && (
        <>
          <h3>{tx('已有的过渡')}</h3>
          <ul className="mu-dl-list">
            {there.map(({ id, atBar, type, style = '' }) => (
              <li key={id}>
                <span>
                  {[tx('第 {n} 小节', { n: atBar }), sectionLabel(type), styleText(style)].filter(Boolean).join(' · ')}
                </span>
                <IconButton
                  label={tx('删过渡音效')}
                  disabled={!edit}
                  onClick={() => void commitEdit([{ cmd: 'removeTransitions', ids: [id] }], tx('删过渡音效'))}
                >
                  <Trash2 size={14} aria-hidden />
                </IconButton>
              </li>
            ))}
          </ul>
        </>
      )}
    </MusicDialog>
  );
}
