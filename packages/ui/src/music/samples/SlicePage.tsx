/*
 * Shows the slicing panel for the selected recording. The cuts live in the `slice` part of the
 * deliver view store, which an effect fills anew for another clip or range before detection
 * starts; the options for building are state of the component. Keys, toolbar and waveform work out
 * a change and hand it to `setSlice`, and a change of method, sensitivity or grid also starts
 * `detectSlices`. Marks are derived from the points, with the index as their id, so a dragged or
 * pressed mark leads back to its point.
 */
import './samples.css';
import { tx } from '@lumivane/core/i18n';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { LoaderCircle, Plus } from 'lucide-react';
import { useEffect, useMemo, useState } from 'react';
import { IconButton, Segments } from '../../kit/controls/index.ts';
import { DialogNumberField } from '../dialogs/index.ts';
import { canEditProject } from '../session/index.ts';
import { useDeliverView } from '../state/index.ts';
import { setLoopMode } from './loops.ts';
import { showNewInstrument, useSelectedSound } from './selected-clip.ts';
import { buildSlices, detectSlices, movedPoint, setSlice, sliceKey, withPoint } from './slicing.ts';
import { Waveform, type WaveMark } from './Waveform.tsx';

/**
 * Leaves room for 128 - 36 = 92 slices until the user picks another start key.
 */
const FIRST_KEY = 36;
const KEYS = 128;

/** Cuts the selected recording into slices, and makes an instrument of them. */
export function SlicePage({ project }: { project: ProjectClient }) {
  const sound = useSelectedSound(project);
  const slice = useDeliverView((view) => view.slice);
  const [options, setOptions] = useState({ startKey: FIRST_KEY, mono: false, writeClip: true });
  // Null until the user touches the checkbox, so that it shows the loop mode of the clip. After
  // that the choice holds, also for clips selected later while the page stays mounted.
  const [chosenStretch, setStretch] = useState<boolean | null>(null);
  const [building, setBuilding] = useState(false);
  const editable = canEditProject();
  // Plain values, so that the effect below runs when one of them changes and not for each new
  // `sound` object.
  const clipId = sound?.clip.id;
  const start = sound?.geometry.start;
  const end = sound?.geometry.end;
  // A trimmed clip has other slices.
  useEffect(() => {
    // Nothing is selected: the old cuts go, and with them the method and its settings.
    if (clipId === undefined || start === undefined || end === undefined) {
      useDeliverView.setState({ slice: null });
      return;
    }
    // Read from the store and not from the render; as a dependency, `slice` would run this effect
    // after every edit.
    const { slice: before } = useDeliverView.getState();
    // The same stretch of the same clip keeps its cuts, hand-made ones included, for example when
    // the page is mounted again.
    if (before?.clipId === clipId && before.range.start === start && before.range.end === end) return;
    // The way of cutting carries over from the clip before: with beats at grid 4, the next clip
    // starts with beats at grid 4. The defaults serve when there was no slice state.
    const { by = 'transient', sensitivity = 0.5, grid = 2 } = before ?? {};
    // A `sel` of -1 means that no cut is selected. `as const` makes `points` a readonly empty
    // tuple, hence the plain array that is laid over it below.
    const nothing = { points: [], sel: -1, sourceBpm: null, edited: false, busy: false, error: null } as const;
    useDeliverView.setState({
      slice: { clipId, by, sensitivity, grid, range: { start, end }, ...nothing, points: [] },
    });
    // Comes after the new state is stored, since the call is given no clip or range.
    void detectSlices();
  }, [clipId, start, end]);
  const points = slice?.points;
  const selected = slice?.sel;
  // `Waveform` redraws when it gets another `marks` array, so one is made only when points or
  // selection change. Points [1.5, 2] with `sel` 1 give the ids "0" and "1", the second one on.
  const marks = useMemo(
    () => (points ?? []).map((at, index): WaveMark => ({ id: String(index), at, kind: 'cut', on: index === selected })),
    [points, selected],
  );
  // Must stay below the hooks, which React needs in the same order on each render. `slice` can
  // still be null on the first render after a selection, until the effect has run.
  if (!sound || !slice) return <p className="mu-hint">{tx('在轨道上选一段录音，就能把它切成乐器。')}</p>;

  // The setting is stored first, then the detection is started without arguments.
  const detect = (change: Parameters<typeof setSlice>[0]) => {
    setSlice(change);
    void detectSlices();
  };
  const { clip } = sound;
  // A clip without a loop mode counts as one that does not follow.
  const follows = clip.loopMode?.followTempo === true;
  // What follows the tempo already goes on doing so.
  const stretch = chosenStretch ?? follows;
  // `building` disables the button while the call runs, so a second press makes no second
  // instrument. Without a track id there is nothing to show and the page stays as it is.
  const build = async () => {
    setBuilding(true);
    const trackId = await buildSlices({ ...options, stretch });
    setBuilding(false);
    if (trackId) await showNewInstrument(project, trackId);
  };
  // Cuts lie between slices: three cuts give four slices, and no cut leaves one, the whole range.
  const count = slice.points.length + 1;
  // Each slice needs a key of its own from the start key up. From 36 on, 92 slices still fit and
  // the 93rd has no key; a start key of 127 leaves room for one.
  const tooMany = count > KEYS - options.startKey;
  return (
    <section
      className="mu-sp"
      aria-label={tx('切片点')}
      // biome-ignore lint/a11y/noNoninteractiveTabindex: the cuts are moved by the keyboard
      tabIndex={0}
      onKeyDown={(event) => {
        // Keys pressed in the slider, the list or the number field bubble up to here. Without this
        // line an arrow meant for the slider would also act on the cuts.
        if (event.target !== event.currentTarget) return;
        const change = sliceKey(slice, event, editable);
        // A key that means nothing here goes on to the browser and to outer handlers; just the
        // ones that are used are stopped below.
        if (!change) return;
        event.preventDefault();
        event.stopPropagation();
        setSlice(change);
      }}
    >
      <div className="mu-mx-bar-top" role="toolbar" aria-label={tx('切法')}>
        <Segments
          label={tx('切法')}
          value={slice.by}
          options={[
            { value: 'transient', label: tx('瞬态') },
            { value: 'beat', label: tx('每拍') },
          ]}
          onChange={(by) => detect({ by })}
        />
        {slice.by === 'transient' ? (
          <label className="mu-sp-range">
            {tx('灵敏度')}
            <input
              type="range"
              min={0}
              max={1}
              step={0.05}
              value={slice.sensitivity}
              onChange={({ target }) => detect({ sensitivity: Number(target.value) })}
            />
          </label>
        ) : (
          <label className="mu-sp-range">
            {tx('每拍几格')}
            <select
              className="mu-mx-out"
              value={slice.grid}
              onChange={({ target }) => detect({ grid: Number(target.value) })}
            >
              {[0.25, 0.5, 1, 2, 3, 4, 8].map((grid) => (
                <option key={grid} value={grid}>
                  {grid < 1 ? `1/${1 / grid}` : grid}
                </option>
              ))}
            </select>
          </label>
        )}
        <IconButton
          label={tx('加切片点（A）')}
          disabled={!editable}
          onClick={() => {
            // No second is passed, so `withPoint` picks the place itself. Without a result the
            // slice stays as it is.
            const change = withPoint(slice);
            if (change) setSlice(change);
          }}
        >
          <Plus size={14} aria-hidden />
        </IconButton>
        <output>{tx('{n} 片', { n: count })}</output>
        {slice.edited && <span className="mu-mx-note">{tx('已手调')}</span>}
        {slice.busy && <LoaderCircle size={14} className="spin" aria-hidden />}
        {slice.error && (
          <span className="mu-dl-warn" role="alert">
            {slice.error}
          </span>
        )}
      </div>
      <Waveform
        project={project}
        geometry={sound.geometry}
        label={tx('切片点')}
        marks={marks}
        disabled={!editable}
        onPress={(id) => setSlice({ sel: id === null ? -1 : Number(id) })}
        onGrab={() => () => setSlice({ points: slice.points, edited: slice.edited })}
        onMove={(id, at) => setSlice({ points: movedPoint(slice, Number(id), at), edited: true })}
        onDouble={(at) => {
          // Here the place is the second under the pointer, as `Waveform` worked it out.
          const change = withPoint(slice, at);
          if (change) setSlice(change);
        }}
      />
      {follows && !stretch && (
        <div className="mu-sp-options">
          <span className="mu-mx-note">{tx('这段录音跟着工程的速度伸缩，切片会按录下来的速度响。')}</span>
          <button
            type="button"
            className="btn s sm"
            disabled={!editable}
            onClick={() => void setLoopMode(clip, { followTempo: false })}
          >
            {tx('关掉循环模式')}
          </button>
        </div>
      )}
      <section className="mu-sp-options" aria-label={tx('生成选项')}>
        <h4>{tx('生成选项')}</h4>
        <DialogNumberField
          label={tx('起始键')}
          value={options.startKey}
          min={0}
          max={127}
          step={1}
          onChange={(key) => key !== null && setOptions({ ...options, startKey: Math.round(key) })}
        />
        <label className="mu-dl-check">
          <input
            type="checkbox"
            checked={options.mono}
            onChange={({ target }) => setOptions({ ...options, mono: target.checked })}
          />
          {tx('同时只响一片')}
        </label>
        <label className="mu-dl-check" title={tx('歌换了速度，每片还是那么多拍，音高不变')}>
          <input type="checkbox" checked={stretch} onChange={({ target }) => setStretch(target.checked)} />
          {tx('逐片伸缩')}
        </label>
        <label className="mu-dl-check">
          <input
            type="checkbox"
            checked={options.writeClip}
            onChange={({ target }) => setOptions({ ...options, writeClip: target.checked })}
          />
          {tx('写音符片段')}
        </label>
        <span className="mu-panel-gap" />
        {tooMany && <span className="mu-dl-warn">{tx('切得太多，键不够')}</span>}
        <button
          type="button"
          className="btn p sm"
          disabled={!editable || building || slice.busy || tooMany}
          onClick={() => void build()}
        >
          {tx('生成切片乐器')}
        </button>
      </section>
    </section>
  );
}
