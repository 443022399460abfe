/*
 * Turns a selected stretch of a recording into an instrument. The page creates a sampler state in
 * the deliver view store for the selected clip and range, starts the detection, and hands the
 * state to the editor. Fields and wave marks write to that store and are drawn from it again, so
 * the waveform and the numbers can't drift apart. Building takes no arguments from the editor:
 * what it shows has to be in the store by then.
 */
import './samples.css';
import { tx } from '@lumivane/core/i18n';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { LoaderCircle } from 'lucide-react';
import { useEffect, useMemo, useRef, useState } from 'react';
import { DialogNumberField, DialogSelectField } from '../dialogs/index.ts';
import { useTable } from '../mirror/index.ts';
import { canEditProject } from '../session/index.ts';
import { type SamplerParameters, type Sampling, useDeliverView } from '../state/index.ts';
import { dragClipToSampler } from './clip-drag.ts';
import { LoopSeam } from './LoopSeam.tsx';
import { buildSampler, detectSampler, setSampler, setSamplerPoints } from './sampling.ts';
import { showNewInstrument, useSelectedSound } from './selected-clip.ts';
import { Waveform, type WaveMark } from './Waveform.tsx';
import type { ClipGeometry } from './waveform.ts';

/**
 * Values for a fresh sampler. The stretch and the loop points are missing here, since they come
 * from the selected sound. Envelope times are in milliseconds and sustain is in percent, as the
 * fields below show them.
 */
const DEFAULTS = {
  rootKey: 60,
  tuneCents: 0,
  pitchTrack: true,
  oneShot: false,
  loop: 'auto',
  attack: 0,
  decay: 0,
  sustain: 100,
  release: 60,
  filter: false,
  cutoffHz: 8000,
  resonanceDb: 0,
  gainDb: 0,
  name: '',
} as const;

/**
 * The names of the parameters that hold numbers. Others map to never, which drops out of the
 * union, so field can't be called with a name such as loop or filter.
 */
type NumberName = {
  [Name in keyof SamplerParameters]: SamplerParameters[Name] extends number ? Name : never;
}[keyof SamplerParameters];

interface FieldRange {
  min: number;
  max: number;
  unit?: string;
}

function Editor({ project, geometry, sampler }: { project: ProjectClient; geometry: ClipGeometry; sampler: Sampling }) {
  const { p, busy, trackId } = sampler;
  // Local to the editor, unlike busy, which is part of the stored sampler and belongs to the
  // detection.
  const [building, setBuilding] = useState(false);
  const disabled = !canEditProject();
  const tracks = useTable(project.mirror, 'tracks').filter(({ kind }) => kind === 'instrument');
  // Undefined for a new instrument, and also if the chosen track is gone. The form then falls back
  // to the new track and its name field.
  const target = tracks.find(({ id }) => id === trackId);
  // A one-shot has no loop even if a loop mode is still stored. That mode is kept and counts again
  // when the one-shot is switched off.
  const loops = !p.oneShot && p.loop !== 'off';
  // Depends on the single points and not on p, so turning a knob such as the gain leaves the
  // array, and what depends on it, as it was.
  const marks = useMemo((): WaveMark[] => {
    const edges: WaveMark[] = [
      { id: 'start', at: p.start, kind: 'edge' },
      { id: 'end', at: p.end, kind: 'edge' },
    ];
    if (!loops) return edges;
    return [
      { id: 'loopStart', at: p.loopStart, kind: 'loop' },
      { id: 'loopEnd', at: p.loopEnd, kind: 'loop' },
      ...edges,
    ];
  }, [p.start, p.end, p.loopStart, p.loopEnd, loops]);
  // The ids of the marks and the names of the fields are both parameter names, so a dragged mark
  // and a typed number change the same value.
  const field = (name: NumberName, label: string, { min, max, unit = '' }: FieldRange) => (
    <DialogNumberField
      f={name}
      label={label}
      value={Math.round(p[name] * 1000) / 1000}
      min={min}
      max={max}
      unit={unit}
      disabled={disabled}
      onChange={(value) => value !== null && setSamplerPoints({ [name]: value })}
    />
  );
  const check = (name: 'pitchTrack' | 'oneShot' | 'filter', label: string) => (
    <label className="mu-dl-check">
      <input
        type="checkbox"
        checked={p[name]}
        disabled={disabled}
        onChange={(event) => setSamplerPoints({ [name]: event.target.checked })}
      />
      {label}
    </label>
  );
  const build = async () => {
    // Disables the button until the answer is there, so a second click can't build another
    // instrument.
    setBuilding(true);
    const made = await buildSampler();
    setBuilding(false);
    // Shows the instrument only if something was made. Otherwise the page stays as it is, with its
    // settings.
    if (made) await showNewInstrument(project, made);
  };
  // Points can be typed only within the sound's range, not within the current start and end.
  const seconds = { min: sampler.range.start, max: sampler.range.end, unit: 's' };
  return (
    <>
      <Waveform
        project={project}
        geometry={geometry}
        label={tx('起止点与循环点')}
        marks={marks}
        stretch={[p.start, p.end]}
        disabled={disabled}
        onGrab={() => {
          // Copies the four points as they are when a mark is grabbed. The function returned puts
          // them all back, whichever of them was moved.
          const { start, end, loopStart, loopEnd } = p;
          return () => setSamplerPoints({ start, end, loopStart, loopEnd });
        }}
        onMove={(id, at) => setSamplerPoints({ [id]: at })}
      />
      <div className="mu-sp-fields">
        <div>
          {field('rootKey', tx('根音'), { min: 0, max: 127 })}
          {field('tuneCents', tx('音分'), { min: -1200, max: 1200 })}
          {check('pitchTrack', tx('按键变调'))}
          {check('oneShot', tx('单发'))}
        </div>
        <div>
          <DialogSelectField
            label={tx('循环')}
            value={p.loop}
            disabled={disabled || p.oneShot}
            options={[
              ['auto', tx('自动找')],
              ['points', tx('手动')],
              ['off', tx('不循环')],
            ]}
            onChange={(loop) => setSamplerPoints({ loop })}
          />
          {loops && field('loopStart', tx('循环起点'), seconds)}
          {loops && field('loopEnd', tx('循环终点'), seconds)}
          {loops && <LoopSeam project={project} geometry={geometry} loopStart={p.loopStart} loopEnd={p.loopEnd} />}
        </div>
        <div>
          {field('attack', tx('起音'), { min: 0, max: 10_000, unit: 'ms' })}
          {field('decay', tx('衰减'), { min: 0, max: 10_000, unit: 'ms' })}
          {field('sustain', tx('延音'), { min: 0, max: 100, unit: '%' })}
          {field('release', tx('释放'), { min: 0, max: 10_000, unit: 'ms' })}
        </div>
        <div>
          {check('filter', tx('低通'))}
          {p.filter && field('cutoffHz', tx('截止'), { min: 20, max: 20_000, unit: 'Hz' })}
          {p.filter && field('resonanceDb', tx('共振'), { min: 0, max: 40, unit: 'dB' })}
          {field('gainDb', tx('增益'), { min: -60, max: 12, unit: 'dB' })}
        </div>
      </div>
      <div className="mu-sp-options">
        <button type="button" className="btn s sm" disabled={busy} onClick={() => void detectSampler()}>
          {busy && <LoaderCircle size={13} className="spin" aria-hidden />}
          {tx('重新检测')}
        </button>
        <span className="mu-panel-gap" />
        <select
          className="mu-mx-out"
          aria-label={tx('放到')}
          value={target?.id ?? ''}
          onChange={({ target: { value } }) => setSampler({ trackId: value || undefined })}
        >
          <option value="">{tx('新轨道')}</option>
          {tracks.map(({ id, name }) => (
            <option key={id} value={id}>
              {name}
            </option>
          ))}
        </select>
        {!target && (
          <input
            className="mu-mx-text"
            aria-label={tx('名字')}
            placeholder={tx('名字')}
            value={p.name}
            onChange={(event) => setSamplerPoints({ name: event.target.value })}
          />
        )}
        <button type="button" className="btn p sm" disabled={disabled || building} onClick={() => void build()}>
          {target ? tx('应用到 {name}', { name: target.name }) : tx('生成乐器')}
        </button>
      </div>
    </>
  );
}

/** Turns a stretch of a recording into an instrument. */
export function SamplerPage({ project }: { project: ProjectClient }) {
  // Handed on below as a function, because the element exists only after the first render and
  // should be looked up at the time of the drag.
  const page = useRef<HTMLElement>(null);
  const over = useDeliverView((view) => view.samplerDrop);
  const sampler = useDeliverView((view) => view.sampler);
  const sound = useSelectedSound(project);
  // What dragClipToSampler returns serves as the effect's cleanup when the page closes.
  useEffect(() => dragClipToSampler(() => page.current), []);
  // Takes plain values out of the sound, so the effect below runs when the clip or its range
  // changes and not for each new object.
  const clipId = sound?.clip.id;
  const start = sound?.geometry.start;
  const end = sound?.geometry.end;
  useEffect(() => {
    if (clipId === undefined || start === undefined || end === undefined) {
      // Without a sound the old sampler must go, or its settings would wait for a clip that is no
      // longer selected.
      useDeliverView.setState({ sampler: null });
      return;
    }
    // Reads the store directly. With the sampler as a dependency, the effect would run after each
    // edit.
    const { sampler: before } = useDeliverView.getState();
    // The same clip with the same range keeps its settings, for instance when the page is opened
    // again. A clip from 2 to 5 that now ends at 4 starts afresh.
    if (before?.clipId === clipId && before.range.start === start && before.range.end === end) return;
    // The loop covers the whole stretch at first, so all four points are valid before the
    // detection answers.
    const p = { ...DEFAULTS, start, end, loopStart: start, loopEnd: end };
    const fresh = { clipId, range: { start, end }, busy: false, error: null, info: null, p };
    // Has to come before the detection, which gets no arguments and so depends on the stored
    // sampler.
    useDeliverView.setState({ sampler: fresh });
    void detectSampler();
  }, [clipId, start, end]);
  return (
    <section ref={page} className={over ? 'mu-sp over' : 'mu-sp'} aria-label={tx('快速采样器')}>
      {sound && sampler ? (
        <Editor key={sampler.clipId} project={project} geometry={sound.geometry} sampler={sampler} />
      ) : (
        <p className="mu-hint">{tx('选一段录音，或把它拖到这里，就能当乐器弹。')}</p>
      )}
    </section>
  );
}
