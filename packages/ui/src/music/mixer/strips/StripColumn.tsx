/*
 * Draws one mixer strip as a column and turns what is done on it into edits. The strip, its track
 * and the mixer state are read by id through hooks on the project's mirror; local state holds just
 * the open menu and whether the name is being edited. The level, which densityOf derives from a
 * height, decides whether inserts and sends show in full, as buttons with counts, or not at all.
 * The master strip goes without solo, listening and renaming.
 */
import '../mixer.css';
import { tx } from '@lumivane/core/i18n';
import { type Command, MASTER, PROJECT_ROW } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { Headphones, Link2 } from 'lucide-react';
import { type MouseEvent, useState } from 'react';
import { PopupMenu } from '../../../kit/controls/index.ts';
import { useMuted } from '../../automation/model/index.ts';
import { TRACK_SLOTS } from '../../canvas/index.ts';
import { commitEdit } from '../../edits/index.ts';
import { useField, useRow } from '../../mirror/index.ts';
import { openMixerPopover, useRecording } from '../../state/index.ts';
import { useMomentarySolo } from '../controls/index.ts';
import { metersFor } from '../meters/index.ts';
import type { StripInfo } from '../model/index.ts';
import { InsertList, SendList } from '../slots/index.ts';
import { NameField } from './NameField.tsx';
import { OutputSelect } from './OutputSelect.tsx';
import { StripFader, StripLevelField, StripPan } from './StripValues.tsx';
import { meterMenu, stripMenu } from './strip-menu.ts';

interface StripColumnProps {
  project: ProjectClient;
  info: StripInfo;
  /**
   * Passed on to the send list and the output picker as the possible targets.
   */
  buses: readonly StripInfo[];
  editable: boolean;
  /** How much there is room for: 0 shows the fader and switches, 2 all. */
  level?: 0 | 1 | 2;
  selected?: boolean;
  onSelect?: (event: MouseEvent) => void;
}

/** Below these heights strips leave out their effects, and then all but the fader. */
const FULL_PX = 330;
const SHORT_PX = 210;
/**
 * Both limits belong to the roomier level: 330 gives 2, 329 and 210 give 1, and 209 gives 0.
 */
export const densityOf = (height: number): 0 | 1 | 2 => {
  if (height >= FULL_PX) return 2;
  return height >= SHORT_PX ? 1 : 0;
};

interface SwitchProps {
  /**
   * Doubles as a CSS class, so the stylesheet can tell the three switches apart.
   */
  what: 'mute' | 'solo' | 'arm';
  letter: string;
  label: string;
  title?: string;
  on: boolean;
  disabled: boolean;
  /** With Ctrl the rest of a mixer group stays as it is. */
  onToggle: (ungrouped: boolean) => void;
}

/**
 * Holds no state of its own: on comes from the caller, and a click merely reports whether the
 * group should be left out. Ctrl together with Meta counts as a plain click.
 */
const Switch = ({ what, letter, label, title = label, on, disabled, onToggle }: SwitchProps) => (
  <button
    type="button"
    className={on ? `mu-mx-sw ${what} on` : `mu-mx-sw ${what}`}
    title={title}
    aria-label={label}
    aria-pressed={on}
    disabled={disabled}
    onClick={(event) => onToggle(event.ctrlKey && !event.metaKey)}
  >
    {letter}
  </button>
);

/**
 * A component of its own because the hook needs a strip to solo, and the master strip doesn't get
 * this button. The handlers that the hook returns are spread onto the button, so pressing and
 * releasing are dealt with there.
 */
function Listen({ strip, name }: { strip: string; name: string }) {
  const hold = useMomentarySolo(strip);
  const label = tx('按住只听 {name}', { name });
  return (
    <button type="button" className="mu-mx-sw" title={label} aria-label={label} {...hold}>
      <Headphones size={11} aria-hidden />
    </button>
  );
}

/** Everything of one strip, from its effects to its fader. */
export function StripColumn(props: StripColumnProps) {
  const { project, info, buses, editable, level = 2, selected, onSelect } = props;
  const { id, name, style, slot } = info;
  const strip = useRow(project.mirror, 'strips', id);
  // Tracks and strips share ids, so this is undefined for a strip that has no track, such as a
  // bus. Renaming and arming depend on that.
  const track = useRow(project.mirror, 'tracks', id);
  const mixer = useField(project.mirror, 'project', PROJECT_ROW, 'mixer');
  // Spread over the mute switch after the props from toggle, so whatever it returns wins over
  // them. It has to run before the early return below, like the other hooks, which is why a strip
  // that isn't there yet counts as not muted.
  const muted = useMuted(project, id, strip?.mute ?? false);
  const [renaming, setRenaming] = useState(false);
  // The point where the menu opened, in client coordinates. With meters set, the same popup lists
  // the meter kinds instead of the strip's actions.
  const [menu, setMenu] = useState<{ x: number; y: number; meters?: boolean } | null>(null);
  const arming = useRecording((recording) => recording.arming);
  if (!strip) return null;
  // The first mixer group that has this strip as a member, as a pair of group id and group.
  // Undefined leaves out the link button.
  const group = Object.entries(mixer?.groups ?? {}).find(([, { members }]) => members.includes(id));
  const edit = (label: string, ...commands: Command[]) => void commitEdit(commands, label);
  // Builds the props that mute and solo have in common. A flag missing from the row counts as off,
  // so the first click sends true.
  const toggle = (what: 'mute' | 'solo', label: string): Omit<SwitchProps, 'letter'> => ({
    what,
    label,
    on: strip[what] === true,
    disabled: !editable,
    // The ungrouped key is left out unless it is true, since spreading false adds nothing. A Ctrl
    // click on an unmuted strip sends mute: true and ungrouped: true, a plain click just mute:
    // true.
    onToggle: (ungrouped) =>
      edit(label, { cmd: 'setStrip', stripId: id, [what]: !strip[what], ...(ungrouped && { ungrouped }) }),
  });
  // Called when the name field is done. Without a name it ends the renaming and edits nothing. A
  // strip with a track is renamed through the track, any other through the strip itself.
  const rename = (next?: string) => {
    setRenaming(false);
    if (next === undefined) return;
    const isTrack = track !== undefined;
    edit(
      tx('重命名'),
      isTrack ? { cmd: 'updateTrack', trackId: id, name: next } : { cmd: 'setStrip', stripId: id, name: next },
    );
  };
  const armed = track?.record?.armed === true;
  const common = { project, strip, editable };
  const values = { project, strip, disabled: !editable };
  const items = stripMenu({
    project,
    info,
    editable,
    mixer,
    rename: () => setRenaming(true),
    // Reuses the position of the open menu, so the meter list appears at the same point. The
    // popup's key changes with meters, which mounts it afresh instead of carrying over the state
    // of the first list.
    showMeters: () => menu && setMenu({ ...menu, meters: true }),
  });
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: the name below is a button that does the same
    <section
      className={`mu-mx-strip ${style}${selected ? ' on' : ''}${slot === undefined ? '' : ` mu-slot-${slot % TRACK_SLOTS}`}`}
      data-strip={id}
      aria-label={name}
      onClick={(event) => {
        // Clicks on the controls inside bubble up to here with another target. Without this check,
        // pressing mute or moving the fader would also select the strip.
        if (event.target === event.currentTarget) onSelect?.(event);
      }}
      onContextMenu={(event) => {
        event.preventDefault();
        // A Ctrl click with the main button raises this event on macOS, where it must not open the
        // menu because Ctrl has a meaning of its own on the switches. The right button opens it
        // even with Ctrl held.
        if (!event.ctrlKey || event.button === 2) setMenu({ x: event.clientX, y: event.clientY });
      }}
    >
      {level === 2 && (
        <div className="mu-mx-slots">
          <InsertList {...common} />
          <SendList {...common} buses={buses} />
        </div>
      )}
      {level === 1 && (
        <div className="mu-mx-short">
          {(['inserts', 'sends'] as const).map((which) =>
            which === 'sends' && id === MASTER ? null : (
              <button
                key={which}
                type="button"
                className="mu-mx-count"
                aria-haspopup="dialog"
                onClick={(event) =>
                  openMixerPopover(
                    { kind: 'slots', strip: id, which },
                    event.detail === 0 ? event.currentTarget : undefined,
                  )
                }
              >
                {which === 'inserts'
                  ? `${tx('插入')} ${strip.inserts?.length ?? 0}`
                  : tx('发送 {n}', { n: strip.sends?.length ?? 0 })}
              </button>
            ),
          )}
        </div>
      )}
      {level > 0 && <OutputSelect project={project} strip={strip} buses={buses} editable={editable} />}
      <div className="mu-mx-pan">
        <StripPan {...values} label={tx('声像')} />
        {group && (
          <button
            type="button"
            className="mu-mx-sw"
            title={tx('混音编组')}
            aria-label={tx('混音编组')}
            onClick={() => openMixerPopover({ kind: 'group', id: group[0], members: group[1].members })}
          >
            <Link2 size={11} aria-hidden />
          </button>
        )}
      </div>
      <div className="mu-mx-switches">
        <Switch {...toggle('mute', tx('静音'))} {...muted} letter="M" />
        {id !== MASTER && <Switch {...toggle('solo', tx('独奏'))} letter="S" />}
        {info.recordable && (
          <Switch
            what="arm"
            letter="R"
            label={tx('录音准备')}
            on={armed}
            disabled={!editable || !arming}
            onToggle={(ungrouped) => arming?.arm(id, !armed, ungrouped)}
          />
        )}
        {id !== MASTER && <Listen strip={id} name={name} />}
      </div>
      <div className="mu-mx-level">
        <StripFader {...values} label={`${name} ${tx('音量')}`} />
        <button
          type="button"
          className="mu-mx-meter"
          data-meter={id}
          title={tx('点一下清掉过载标记')}
          aria-label={tx('清掉过载标记')}
          onClick={() => metersFor(project).resetClip(id)}
        />
      </div>
      <StripLevelField {...values} label={`${name} ${tx('音量')}`} />
      {renaming ? (
        <NameField name={name} onDone={rename} />
      ) : (
        <button
          type="button"
          className="mu-mx-name"
          title={name}
          aria-pressed={selected}
          onClick={onSelect}
          onDoubleClick={() => setRenaming(editable && id !== MASTER)}
        >
          {name}
        </button>
      )}
      {menu && (
        <PopupMenu
          key={String(menu.meters)}
          x={menu.x}
          y={menu.y}
          label={name}
          items={menu.meters ? meterMenu(id, mixer, editable) : items}
          onClose={() => setMenu(null)}
        />
      )}
    </section>
  );
}
