/*
 * Shows one track's notes on stacked canvases and connects them to a PianoRollController.
 * PianoRoll picks the track and mounts a RollBody keyed by its id, so another track gets a new
 * body and a new controller. The body renders its elements first, then an effect builds the
 * controller from them and registers it with the clipboard, the engine events and the context
 * lines. Pointer handlers pass their events to that controller, and registered parts appear only
 * once it exists. Cleanup takes all of this back before the controller is disposed of.
 */
import './roll.css';
import { tx } from '@lumivane/core/i18n';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { type PointerEvent, useEffect, useRef, useState } from 'react';
import { followDrag } from '../../kit/drag/index.ts';
import { PaletteProbes } from '../canvas/index.ts';
import { useField, useRow, useTrackRevision } from '../mirror/index.ts';
import { PanelResizer } from '../panels/index.ts';
import { rollLanes, rollParts } from '../places/index.ts';
import { dragLoopOnRuler, EDITOR_RULER } from '../ruler/index.ts';
import { musicClient, musicContextLines } from '../session/index.ts';
import {
  giveKeyboard,
  rollTimeline,
  showRoll,
  useArrangeView,
  usePianoRoll,
  useRecording,
  VELOCITY_LANE,
} from '../state/index.ts';
import { aiLine } from './ai-line.ts';
import { clipActive, onClipboard } from './clipboard-events.ts';
import { PianoRollController } from './controller.ts';
import { setRollController } from './current.ts';
import { RollLyricInput } from './RollLyricInput.tsx';
import { RollSingability } from './RollSingability.tsx';
import { RollTip } from './RollTip.tsx';
import { RollToolbar } from './RollToolbar.tsx';

/**
 * Each of these names must be rendered once by canvas() below, as the controller is given the
 * whole set.
 */
const CANVASES = ['grid', 'notes', 'overlay', 'keys', 'ruler', 'vel'] as const;

interface RollProps {
  project: ProjectClient;
  trackId: string;
}

function TrackName({ project, trackId }: RollProps) {
  // Subscribed here, so a rename renders this corner and not the whole body.
  const name = useField(project.mirror, 'tracks', trackId, 'name');
  return (
    <div className="mu-roll-corner" title={name}>
      {name}
    </div>
  );
}

function ClipHint({ project, trackId }: RollProps) {
  // Called for the render it causes: the clip ids below are a plain read and would not follow the
  // track by themselves.
  useTrackRevision(project.mirror, trackId);
  const hasClips = project.mirror.clipIdsOfTrack(trackId).length > 0;
  return hasClips ? null : <p className="mu-roll-hint">{tx('先在轨道上画一个片段')}</p>;
}

/** Its parts follow the track by themselves: all of it would keep an edit from showing elsewhere. */
function RollBody({ project, trackId }: RollProps) {
  const root = useRef<HTMLDivElement>(null);
  const area = useRef<HTMLDivElement>(null);
  const lane = useRef<HTMLDivElement>(null);
  const playhead = useRef<HTMLDivElement>(null);
  // Filled by the ref callbacks, which React runs before the effect; that is what makes the cast
  // to a full record there hold.
  const canvases = useRef<Partial<Record<(typeof CANVASES)[number], HTMLCanvasElement>>>({});
  // State and not a ref, because the parts, the lyric field and the handlers need another render
  // once the controller is there.
  const [controller, setController] = useState<PianoRollController | null>(null);
  const [probes, setProbes] = useState<HTMLElement | null>(null);
  const laneH = usePianoRoll((roll) => roll.laneH);
  const laneAuto = usePianoRoll((roll) => roll.laneAuto);
  const lyric = usePianoRoll((roll) => roll.lyric);
  const chosenLane = useRecording((recording) => recording.lane);

  useEffect(() => {
    const element = root.current;
    if (!element || !area.current || !lane.current || !playhead.current) return;
    const made = new PianoRollController(project, trackId, {
      root: element,
      area: area.current,
      lane: lane.current,
      playhead: playhead.current,
      canvases: canvases.current as Record<(typeof CANVASES)[number], HTMLCanvasElement>,
    });
    // The ResizeObserver below reports only later, so the first size is taken at once.
    made.measure();
    setController(made);
    setProbes(element);
    Object.assign(element, { describe: made.describe, debug: made.debug });
    // One signal ends all DOM listeners of this effect together.
    const listening = new AbortController();
    const { signal } = listening;
    // Attached by hand because React listens to wheel passively, where preventDefault has no
    // effect.
    element.addEventListener('wheel', made.onWheel, { passive: false, signal });
    area.current.addEventListener('dblclick', (event) => made.pointer.onDouble(event), { signal });
    // Clipboard events go to whatever has the focus, so they are caught on the document, and
    // clipActive decides whether this roll is meant.
    for (const kind of ['copy', 'cut', 'paste'] as const)
      document.addEventListener(kind, (event) => clipActive(event, element) && onClipboard(made, event, kind), {
        signal,
      });
    // A key held while the window loses focus may never see its pointer released, so it is let go
    // here.
    window.addEventListener('blur', () => made.pressKey(null), { signal });
    const observer = new ResizeObserver(made.resized);
    observer.observe(area.current);
    observer.observe(lane.current);
    // Kept in a variable, since removing the line from the set needs the same function again.
    const line = () => aiLine(made);
    musicContextLines.add(line);
    // Every entry is a function that undoes one registration. A new registration belongs in this
    // list, or it would outlive the controller.
    const ends = [
      setRollController(made),
      showRoll(made),
      musicClient().onEvent((event) => made.onEngineEvent(event)),
      () => musicContextLines.delete(line),
    ];
    return () => {
      // Listeners, observer and registrations go first, so that none of them calls a controller
      // already disposed of.
      listening.abort();
      observer.disconnect();
      for (const end of ends) end();
      made.dispose();
      // When only the project changes, the body stays mounted; null keeps the old controller out
      // of the parts until the next one is made.
      setController(null);
      // The keyboard moves to the tracks only if the roll had it, so focus elsewhere is left
      // alone.
      if (useArrangeView.getState().focus === 'roll') giveKeyboard('tracks');
    };
  }, [project, trackId]);

  const canvas = (name: (typeof CANVASES)[number], label?: string) => (
    <canvas
      ref={(element) => {
        // React also calls this with null on unmount; that is skipped, so the record never holds
        // an empty entry.
        if (element) canvases.current[name] = element;
      }}
      className={`mu-cv mu-cv-${name}`}
      {...(label ? { role: 'img', 'aria-label': label } : { 'aria-hidden': true })}
    />
  );
  const onKeys = ({ button, nativeEvent, currentTarget }: PointerEvent<HTMLElement>) => {
    if (button !== 0) return;
    // The height is measured from the top of the key strip, whose position is read anew for each
    // move.
    const press = ({ clientY }: MouseEvent) =>
      controller?.pressKey(clientY - currentTarget.getBoundingClientRect().top);
    const release = () => controller?.pressKey(null);
    // The key sounds or shows on the press itself; dragging then moves it from key to key, and
    // done and cancel both let go.
    press(nativeEvent);
    followDrag(nativeEvent, { element: currentTarget, move: press, done: release, cancel: release });
  };
  const onRuler = (event: PointerEvent<HTMLElement>) => {
    if (!controller) return;
    // A function, so a drag reads the current scroll and zoom each time and not those of its
    // start.
    const view = () => rollTimeline(usePianoRoll.getState());
    const map = controller.model.barMap;
    dragLoopOnRuler(event.currentTarget, { view, map, layout: EDITOR_RULER, scroll: controller }, event.nativeEvent);
  };
  // Only the first registered set of lanes is used; with none, this is undefined and the velocity
  // lane stands alone.
  const [lanes] = rollLanes.all();
  // Gives nothing until the controller and the probes element exist, so a part can count on both.
  const parts = (place: 'notes' | 'lane' | 'picker') =>
    controller &&
    probes &&
    rollParts
      .all()
      .filter(({ where }) => where === place)
      .map(({ id, component: Part }) => <Part key={id} project={project} trackId={trackId} probes={probes} />);
  // The velocity canvas stays mounted even when another lane is shown, because the controller
  // received its elements once, when it was made.
  const ownLane = chosenLane === 'velocity' || !lanes;
  return (
    <section
      ref={root}
      className="mu-roll-body"
      // biome-ignore lint/a11y/noNoninteractiveTabindex: its notes are reached by the arrow keys
      tabIndex={0}
      aria-label={tx('音符')}
    >
      <PaletteProbes />
      <TrackName project={project} trackId={trackId} />
      <div className="mu-roll-ruler" data-keeps="automation" onPointerDown={onRuler}>
        {canvas('ruler', tx('标尺'))}
      </div>
      <div className="mu-roll-keys" onPointerDown={onKeys}>
        {canvas('keys', tx('琴键'))}
      </div>
      <div
        ref={area}
        className="mu-roll-notes"
        onPointerDown={({ nativeEvent }) => controller?.pointer.onDown(nativeEvent, 'notes')}
        onPointerMove={({ nativeEvent }) => controller?.onHover(nativeEvent)}
        onPointerLeave={() => controller?.onLeave()}
      >
        {canvas('grid')}
        {canvas('notes', tx('音符'))}
        {canvas('overlay')}
        <div ref={playhead} className="mu-roll-playhead" aria-hidden />
        <ClipHint project={project} trackId={trackId} />
        {parts('notes')}
        <RollTip />
        <RollSingability project={project} trackId={trackId} />
        {controller && lyric && <RollLyricInput controller={controller} id={lyric.id} />}
      </div>
      <div className="mu-au-roll-name" hidden={laneAuto}>
        {lanes ? <lanes.picker project={project} trackId={trackId} /> : tx('力度')}
        {parts('picker')}
      </div>
      <div className="mu-roll-lane" style={{ height: laneAuto ? 0 : laneH }}>
        <PanelResizer
          axis="y"
          direction={-1}
          value={laneH}
          min={0}
          max={VELOCITY_LANE.max}
          onChange={(height) => controller?.setLaneHeight(height)}
          className="mu-resize-row"
          label={tx('力度车道的高度')}
        />
        <div
          ref={lane}
          className="mu-roll-vel"
          onPointerDown={({ nativeEvent }) => controller?.pointer.onDown(nativeEvent, 'vel')}
        >
          {canvas('vel', tx('力度'))}
        </div>
        {!ownLane && lanes && probes && <lanes.lane project={project} trackId={trackId} probes={probes} />}
        {parts('lane')}
      </div>
    </section>
  );
}

/** The track whose notes show: that of the chosen clip, else the selected one, else the first that has notes. */
function useShownTrack(project: ProjectClient): string | null {
  const chosen = usePianoRoll((roll) => roll.rollTrack);
  const selected = useArrangeView((view) => view.selTrack);
  const order = useRow(project.mirror, 'project', '_')?.trackOrder ?? [];
  // A track without a row has the kind '' here and so counts as one without notes.
  const playsNotes = (id: string | null): id is string =>
    id !== null && ['instrument', 'vocal'].includes(project.mirror.getRow('tracks', id)?.kind ?? '');
  // A chosen track that is gone or has no notes is passed over, and the selection decides.
  if (playsNotes(chosen)) return chosen;
  // A selected track of another kind gives null, so the hint appears instead of some other track's
  // notes. Only a missing or deleted selection falls through to the first track with notes.
  if (selected !== null && project.mirror.has('tracks', selected)) return playsNotes(selected) ? selected : null;
  return order.find(playsNotes) ?? null;
}

/** The notes of one track, over time and pitch. */
export function PianoRoll({ project }: { project: ProjectClient }) {
  const trackId = useShownTrack(project);
  useEffect(
    () =>
      useArrangeView.subscribe((now, before) => {
        // The chosen clip's track ranks above the selection, so it has to be cleared or the roll
        // would not follow a newly selected track. Clearing the selection leaves it in place.
        if (now.selTrack !== before.selTrack && now.selTrack !== null) usePianoRoll.setState({ rollTrack: null });
      }),
    [],
  );
  return (
    <div className="mu-roll" data-keys="roll">
      <RollToolbar project={project} trackId={trackId} />
      {trackId === null ? (
        <p className="mu-hint">{tx('选一条乐器轨或人声轨，这里就是它的音符。')}</p>
      ) : (
        <RollBody key={trackId} project={project} trackId={trackId} />
      )}
    </div>
  );
}
