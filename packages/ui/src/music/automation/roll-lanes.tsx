/*
 * Offers the lanes of a track in the piano roll and draws the chosen one below the notes. The
 * picker writes the choice to the recording state, and RollControllerLane reads it from there; the
 * two share nothing else. Both rely on rollLaneKeys, so a lane is drawn only if the picker would
 * list it. Velocity and phonemes are listed but not drawn here.
 */
import { tx } from '@lumivane/core/i18n';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { useEffect, useRef, useState } from 'react';
import { useField, useTable, useTrackRevision } from '../mirror/index.ts';
import { useVocalCapabilities } from '../singers/index.ts';
import { currentRoll, rollTimeline, usePianoRoll, useRecording } from '../state/index.ts';
import { LaneCanvas } from './lanes/LaneCanvas.tsx';
import { laneInfo, laneRowOf, targetsOf } from './lanes/targets.ts';
import { automationTargets, laneIndex } from './model/index.ts';

interface RollLaneProps {
  project: ProjectClient;
  trackId: string;
}

/**
 * With no engine list, automationTargets falls back to its default controllers; the filter then
 * drops the strip entries that it always adds.
 */
const defaultControllers = () =>
  automationTargets({
    kind: 'instrument',
    sends: [],
    busName: (id) => id,
    auto: null,
    inserts: [],
    has: new Set(),
  }).flatMap(({ key, group }) => (group === 'controller' ? key : []));

/** Drawn by whoever writes phonemes. */
const PHONEMES = 'phonemes';

/** The lanes that the roll offers for a track. */
export function rollLaneKeys(project: ProjectClient, trackId: string): string[] {
  // A track without a row has no kind and gets velocity alone.
  const kind = project.mirror.getRow('tracks', trackId)?.kind;
  if (kind === 'vocal')
    return [
      'velocity',
      PHONEMES,
      ...targetsOf(project, trackId).flatMap(({ key, group }) => (group === 'expression' ? key : [])),
    ];
  if (kind !== 'instrument') return ['velocity'];
  // Keys without a dot are controllers: cc74 is kept, `send.b` is not. This brings in controllers
  // that have a lane but are not among the defaults.
  const own = [...(laneIndex(project.mirror).byOwner.get(trackId)?.keys() ?? [])].filter((key) => !key.includes('.'));
  // The set drops a default that also has a lane, and keeps it at its first place.
  return [...new Set(['velocity', ...defaultControllers(), ...own])];
}

/**
 * A key in this table is also one that RollControllerLane leaves undrawn.
 */
const OWN_NAMES: Record<string, () => string> = { velocity: () => tx('力度'), [PHONEMES]: () => tx('音素') };
const nameOf = (project: ProjectClient, trackId: string, key: string) =>
  OWN_NAMES[key]?.() ?? laneInfo(project, trackId, key).name;

function LanePicker({ project, trackId }: RollLaneProps) {
  const chosen = useRecording((recording) => recording.lane);
  // The results of these two hooks are dropped; they are called so that the picker renders again
  // when lanes or points change.
  useTable(project.mirror, 'lanes');
  useTable(project.mirror, 'controlPoints');
  // Holds disabled entries only. An entry without a reason is still in the map, so `has` decides
  // and not the value.
  const why = new Map(targetsOf(project, trackId).flatMap((entry) => (entry.disabled ? [[entry.key, entry.why]] : [])));
  const keys = rollLaneKeys(project, trackId);
  // A choice that this track lacks is shown as velocity but not overwritten, so it returns with a
  // track that has it.
  const lane = keys.includes(chosen) ? chosen : 'velocity';
  return (
    <select
      className="mu-lane-pick"
      aria-label={tx('车道')}
      title={nameOf(project, trackId, lane)}
      value={lane}
      onChange={(event) => useRecording.setState({ lane: event.target.value })}
    >
      {keys.map((key) => (
        <option key={key} value={key} disabled={why.has(key)} title={why.get(key)}>
          {`${nameOf(project, trackId, key)}${laneRowOf(project, trackId, key) ? ' •' : ''}`}
        </option>
      ))}
    </select>
  );
}

/** What a voice offers depends on its singer and its notes. */
function VoiceLanePicker(props: RollLaneProps) {
  // These hooks are needed for vocal tracks only, and hooks can't be called under a condition,
  // hence a component of its own.
  useTrackRevision(props.project.mirror, props.trackId);
  useVocalCapabilities(props.project, props.trackId);
  return <LanePicker {...props} />;
}

/** The chosen lane, where the track has it. */
export function RollLanePicker(props: RollLaneProps) {
  const kind = useField(props.project.mirror, 'tracks', props.trackId, 'kind');
  return kind === 'vocal' ? <VoiceLanePicker {...props} /> : <LanePicker {...props} />;
}

/**
 * Reads the roll's state at the moment of the call, so the canvas gets the current view without a
 * render here.
 */
const view = () => rollTimeline(usePianoRoll.getState());

/**
 * The keys are source texts, which must match those that the edits pass to tx. A label that
 * matches none is left as it is.
 */
const LABELS: Record<string, () => string> = {
  画自动化: () => tx('画控制器'),
  加自动化点: () => tx('加控制点'),
  改自动化点: () => tx('改控制点'),
  上下拉: () => tx('改控制点'),
  删除自动化点: () => tx('删除控制点'),
};
/** The undo history speaks of controllers here. */
const label = (usual: string) => Object.entries(LABELS).find(([source]) => tx(source) === usual)?.[1]() ?? usual;

/** A controller's curve below the notes. */
export function RollControllerLane({ project, trackId, probes }: RollLaneProps & { probes: HTMLElement }) {
  const lane = useRecording((recording) => recording.lane);
  useTrackRevision(project.mirror, trackId);
  const width = usePianoRoll((roll) => roll.width);
  const place = useRef<HTMLDivElement>(null);
  const [height, setHeight] = useState(0);
  // Decides both whether the element exists and whether the effect below has something to observe.
  const offered = !(lane in OWN_NAMES) && rollLaneKeys(project, trackId).includes(lane);
  useEffect(() => {
    const element = place.current;
    if (!element || !offered) return;
    // The observer also reports once when it starts, which replaces the initial height of 0.
    const observer = new ResizeObserver(() => setHeight(element.clientHeight));
    observer.observe(element);
    // The element comes and goes with `offered`, so the effect runs again on that change and lets
    // go of the old element.
    return () => observer.disconnect();
  }, [offered]);
  // Has to come after all hooks, whose number must stay the same from render to render.
  if (!offered) return null;
  return (
    <div ref={place} className="mu-cc">
      <LaneCanvas
        className="mu-cc-cv"
        project={project}
        owner={trackId}
        where="roll"
        lane={lane}
        width={width}
        height={height}
        group="roll"
        view={view}
        scroll={currentRoll}
        probes={() => probes}
        label={label}
      />
    </div>
  );
}
