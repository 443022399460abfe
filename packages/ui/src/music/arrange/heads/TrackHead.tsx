/*
 * Draws one track's head: colour, name, sound, recording buttons, mute, solo and volume, with a
 * menu on right click. Its rows come from the mirror through hooks, and changes go back as edits,
 * which the mirror then shows. The volume slider differs in that it runs a preview while it is
 * dragged and commits at the end. The controls are memoized apart from the name, and they stop
 * pointer presses, because a press elsewhere on the head goes to the code that drags and selects
 * tracks.
 */
import { tx } from '@lumivane/core/i18n';
import { PROJECT_ROW, type StripRow, sameValue, type TrackRow } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { memo, type PointerEvent, useState } from 'react';
import { PopupMenu, RangeSlider } from '../../../kit/controls/index.ts';
import { inForceText, useInForce, useMuted } from '../../automation/model/index.ts';
import { TRACK_SLOTS } from '../../canvas/index.ts';
import { commitEdit } from '../../edits/index.ts';
import { useField, useRow, useTrackRevision } from '../../mirror/index.ts';
import { headParts, trackMenu } from '../../places/index.ts';
import { stripFaderPreview, type ValuePreview } from '../../session/index.ts';
import { useArrangeView } from '../../state/index.ts';
import { ArmMonitorButtons } from './ArmMonitorButtons.tsx';
import { dragTrackHead } from './drag.ts';
import { HeadSwitch } from './HeadSwitch.tsx';
import { InstrumentButton } from './InstrumentButton.tsx';
import { SingerButton } from './SingerButton.tsx';
import { TrackNameEditor } from './TrackNameEditor.tsx';

/**
 * The lower end of the slider in decibels, which is also written as minus infinity.
 */
const QUIETEST = -60;
const LOUDEST = 6;
/**
 * In pixels; a row below this height gets the class for low heads.
 */
const LOW_ROW = 48;

/**
 * Rounds to a tenth and marks gains with a plus: 2.34 gives "+2.3 dB", 0 gives "0 dB", −60 gives
 * "−∞ dB".
 */
const dbText = (db: number) => (db <= QUIETEST ? '−∞ dB' : `${db > 0 ? '+' : ''}${Math.round(db * 10) / 10} dB`);

interface VolumeProps {
  project: ProjectClient;
  id: string;
  faderDb: number;
  disabled: boolean;
}

function Volume({ project, id, faderDb, disabled }: VolumeProps) {
  // Holds the running preview between the slider's events; null while nobody drags.
  const [preview, setPreview] = useState<ValuePreview | null>(null);
  const stored = project.mirror.getBaseRow('strips', id)?.faderDb;
  const target = { kind: 'strip', stripId: id, param: 'fader_db' } as const;
  // When own comes back with a value, the one in force isn't the fader's: the slider then gets the
  // class "auto", and its tooltip names both.
  const { value: heard, own } = useInForce(project, target, { own: faderDb, stored, step: 0.1 });
  // Only the slider's position is limited. A value of 9 stands at 6, while the tooltip still says
  // "+9 dB".
  const level = Math.max(QUIETEST, Math.min(LOUDEST, heard));
  return (
    <RangeSlider
      className={own === undefined ? 'mu-th-volume' : 'mu-th-volume auto'}
      min={QUIETEST}
      max={LOUDEST}
      step={0.5}
      value={level}
      disabled={disabled}
      title={`${tx('音量')} ${inForceText(dbText(heard), own === undefined ? undefined : dbText(own))}`}
      onChange={(value) => {
        // The first move opens the preview and the later ones use it again, so one drag ends in
        // one commit. Where no preview is to be had, the move does nothing.
        const running = preview ?? stripFaderPreview(id);
        if (running !== preview) setPreview(running);
        running?.move(value);
      }}
      onCommit={() => {
        void preview?.commit();
        setPreview(null);
      }}
      onDoubleClick={() => {
        // An open preview is dropped first, so that only the return to 0 dB becomes an edit.
        preview?.cancel();
        setPreview(null);
        void commitEdit([{ cmd: 'setStrip', stripId: id, faderDb: 0 }], tx('音量'));
      }}
    />
  );
}

interface ControlsProps {
  project: ProjectClient;
  track: TrackRow;
  strip: StripRow | undefined;
  canEd: boolean;
}

function toggle(
  stripId: string,
  field: 'mute' | 'solo',
  on: boolean,
  { ctrlKey, metaKey }: Pick<MouseEvent, 'ctrlKey' | 'metaKey'>,
): void {
  // Ctrl without Meta asks for this strip alone: a Ctrl click on mute sends mute: true and
  // ungrouped: true.
  const command = { cmd: 'setStrip' as const, stripId, [field]: on, ...(ctrlKey && !metaKey && { ungrouped: true }) };
  void commitEdit([command], field === 'mute' ? tx('静音') : tx('独奏'));
}

/**
 * Gives both tracks the same empty name, so that comparing them afterwards tells only of other
 * differences.
 */
const withoutName = (track: TrackRow) => ({ ...track, name: '' });

/** A new name of the track shows sooner where it doesn't draw all these anew. */
const Controls = memo(
  function Controls({ project, track, strip, canEd }: ControlsProps) {
    // The comparison at the end of this component leaves the name out, so track.name can be out of
    // date in here and in the parts that get the track. Nothing among them should show it.
    const { id } = track;
    const { mute = false, solo = false, faderDb = 0 } = strip ?? {};
    // The switch shows what this returns, but a click flips the strip's own mute; the two can
    // differ.
    const muted = useMuted(project, id, mute);
    return (
      <>
        <div className="mu-th-controls" onPointerDown={(event) => event.stopPropagation()}>
          <ArmMonitorButtons project={project} track={track} editable={canEd} />
          {headParts.all().map(({ id: part, component: Part }) => (
            <Part key={part} project={project} track={track} />
          ))}
          <HeadSwitch kind="mute" {...muted} disabled={!canEd} onClick={(event) => toggle(id, 'mute', !mute, event)} />
          <HeadSwitch kind="solo" on={solo} disabled={!canEd} onClick={(event) => toggle(id, 'solo', !solo, event)} />
        </div>
        <div className="mu-th-level" onPointerDown={(event) => event.stopPropagation()}>
          <Volume project={project} id={id} faderDb={faderDb} disabled={!canEd} />
        </div>
      </>
    );
  },
  (now, next) =>
    now.project === next.project &&
    now.strip === next.strip &&
    now.canEd === next.canEd &&
    sameValue(withoutName(now.track), withoutName(next.track)),
);

interface TrackHeadProps {
  project: ProjectClient;
  id: string;
  top: number;
  height: number;
  canEd: boolean;
}

export function TrackHead({ project, id, top, height, canEd }: TrackHeadProps) {
  const track = useRow(project.mirror, 'tracks', id);
  const strip = useRow(project.mirror, 'strips', id);
  const mixer = useField(project.mirror, 'project', PROJECT_ROW, 'mixer');
  // The clips counted below are read straight from the mirror, not through hooks. This call has
  // the head drawn again when something of the track changes.
  useTrackRevision(project.mirror, id);
  // Selecting a yes or no rather than the id means that only the heads whose answer changes are
  // drawn anew.
  const selected = useArrangeView((view) => view.selTrack === id);
  const [renaming, setRenaming] = useState(false);
  const [menu, setMenu] = useState<{ x: number; y: number } | null>(null);
  if (!track) return null;
  const frozen = mixer?.strips?.[id]?.frozen === true;
  // Without a colour of its own a track takes one by its place, starting over after the last slot.
  // A track not found in the order would give −1, which becomes 0.
  const slot = (track.colorSlot ?? Math.max(0, project.mirror.trackOrder().indexOf(id))) % TRACK_SLOTS;
  // Audio clips lie in a table of their own, so they are counted apart from the others and only
  // for audio tracks.
  const sounds = track.kind === 'audio' ? project.mirror.list('audioClips').filter((clip) => clip.trackId === id) : [];
  const count = project.mirror.clipIdsOfTrack(id).length + sounds.length;

  // A function, so that the entries are gathered only while the menu is open.
  const items = () => [
    { id: 'rename', label: tx('重命名…'), disabled: !canEd, run: () => setRenaming(true) },
    ...trackMenu.all().flatMap((entry) => entry.items(project, track)),
    { separator: true as const },
    {
      id: 'remove',
      label: tx('删除轨道'),
      danger: true,
      disabled: !canEd,
      run: () => {
        // Goes before the removal, so the view doesn't keep a track selected that is about to
        // vanish.
        if (selected) useArrangeView.setState({ selTrack: null, selClips: new Set() });
        void commitEdit([{ cmd: 'removeTrack', trackId: id }], tx('删除轨道'));
      },
    },
  ];
  return (
    // biome-ignore lint/a11y: the column is the list box that has the focus and the keys
    <div
      id={`mu-head-${id}`}
      role="option"
      aria-selected={selected}
      aria-label={tx('{name}，{count} 个片段', { name: track.name, count })}
      className={`mu-th mu-slot-${slot}${selected ? ' on' : ''}${height < LOW_ROW ? ' low' : ''}`}
      data-track={id}
      style={{ top, height }}
      onPointerDown={(event: PointerEvent<HTMLElement>) => dragTrackHead(event.nativeEvent, id, canEd)}
      onDoubleClick={(event) => {
        // Only a double click on the name starts renaming, and without the right to edit the value
        // stays false.
        if (event.target instanceof Element && event.target.closest('.mu-th-name')) setRenaming(canEd);
      }}
      onContextMenu={(event) => {
        event.preventDefault();
        // Selects the track under the pointer first and lets go of any clips, so the selection
        // matches the track the menu acts on.
        useArrangeView.setState({ selTrack: id, selClips: new Set(), focus: 'tracks' });
        setMenu({ x: event.clientX, y: event.clientY });
      }}
    >
      <i className="mu-th-color" />
      <div className="mu-th-text">
        {renaming ? (
          <TrackNameEditor trackId={id} name={track.name} onDone={() => setRenaming(false)} />
        ) : (
          <strong className="mu-th-name" title={track.name}>
            {track.name}
          </strong>
        )}
        {track.kind === 'instrument' && <InstrumentButton project={project} track={track} disabled={!canEd} />}
        {track.kind === 'vocal' && <SingerButton project={project} track={track} disabled={!canEd} />}
        {track.kind === 'audio' && <span className="mu-th-sound">{tx('音频')}</span>}
        {frozen && <span className="mu-th-frozen">{tx('已冻结')}</span>}
      </div>
      <Controls project={project} track={track} strip={strip} canEd={canEd} />
      {menu && <PopupMenu {...menu} label={track.name} items={items()} onClose={() => setMenu(null)} />}
    </div>
  );
}
