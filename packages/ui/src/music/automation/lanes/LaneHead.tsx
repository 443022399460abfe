/*
 * Draws the controls beside an open lane: a name button that swaps the lane for another target, a
 * button for the shared lane menu, and a field with the value at the playhead. The value is either
 * a button whose text follows the playhead or, once pressed, an input. What is typed goes through
 * the editor registered for the same track and key, so the lane's canvas must have made that
 * editor for the entry to take effect. The target menu is local state, while the lane menu is
 * opened through its store.
 */
import { tx } from '@lumivane/core/i18n';
import { valueAtTick } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { ChevronDown, Ellipsis } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { IconButton, isWindowLeft, type MenuItem, PopupMenu } from '../../../kit/controls/index.ts';
import { musicFrames } from '../../canvas/index.ts';
import { canEditProject } from '../../session/index.ts';
import { editorOf } from '../editor/lane-point-drag.ts';
import { groupLabel } from '../model/index.ts';
import { useAutomatableParams } from './automatable.ts';
import { useLaneMenu } from './lane-menu.ts';
import { showInstead } from './open-lanes.ts';
import { laneInfo, laneRowOf, pointsOf, restingValue, targetsOf, valueText } from './targets.ts';

interface LaneProps {
  project: ProjectClient;
  trackId: string;
  lane: string;
}

/** The lane's value at the playhead. What is typed goes to the selected points, else to a new one there. */
function LaneValue({ project, trackId, lane }: LaneProps) {
  const output = useRef<HTMLButtonElement>(null);
  const [typed, setTyped] = useState<string | null>(null);
  const valueNow = () => {
    const { target, spec } = laneInfo(project, trackId, lane);
    const row = laneRowOf(project, trackId, lane);
    // A lane that is off, or that yields no value at this tick, falls back to the resting value.
    // The fallback tests for a missing value, so a real 0 is kept.
    const heard = row?.off ? undefined : valueAtTick(pointsOf(project, trackId, lane), project.playhead.read().tick);
    return { spec, value: heard ?? restingValue(project, target, spec) };
  };
  const text = () => {
    const { spec, value } = valueNow();
    return valueText(spec, value);
  };
  // There is no dependency list, so the frame callback is replaced after every render and always
  // reads the current track and lane. What onFrame returns serves as the cleanup of the one
  // before.
  useEffect(() => {
    const follow = () => {
      const next = text();
      // Writes to the element directly, so a moving playhead causes no React render, and only when
      // the text differs. While the input is shown the ref is null and nothing is written.
      if (output.current && output.current.textContent !== next) output.current.textContent = next;
    };
    return musicFrames.onFrame(follow);
  });
  const commit = () => {
    // Accepts a decimal comma and the typographic minus: "−3,5" becomes "-3.5" and gives -3.5.
    // Trailing text is ignored, so "12 dB" gives 12, and an empty entry gives NaN.
    const value = Number.parseFloat((typed ?? '').replace(',', '.').replace('−', '-'));
    // An entry that is no finite number changes nothing, and the input closes all the same.
    if (typed !== null && Number.isFinite(value))
      editorOf({ where: trackId, key: lane })?.setValue(value, project.playhead.read().tick);
    setTyped(null);
  };
  if (typed !== null)
    return (
      <input
        className="mu-au-value"
        aria-label={tx('数值')}
        value={typed}
        // biome-ignore lint/a11y/noAutofocus: it takes the place of the button that was just pressed
        autoFocus
        onFocus={(event) => event.target.select()}
        onChange={(event) => setTyped(event.target.value)}
        onBlur={(event) => isWindowLeft(event) || commit()}
        onKeyDown={(event) => {
          if (event.key === 'Enter') commit();
          if (event.key !== 'Escape') return;
          // Escape only drops the entry here. Stopped at this point, it does not bubble to
          // handlers further up, where the same key can clear the lane's selection.
          event.stopPropagation();
          setTyped(null);
        }}
      />
    );
  const edit = () => {
    const editor = editorOf({ where: trackId, key: lane });
    const ids = editor?.selIds();
    // With several points selected, the first one in the editor's order supplies the starting
    // text.
    const chosen = editor?.points().find(({ id }) => ids?.has(id));
    // Rounds to two places and drops trailing zeros: 0.5 passes through "0.50" and ends as "0.5",
    // and -6 stays "-6".
    setTyped(String(Number((chosen?.value ?? valueNow().value).toFixed(2))));
  };
  return (
    <button
      ref={output}
      type="button"
      className="mu-au-value"
      title={tx('输入数值')}
      disabled={!canEditProject()}
      onClick={edit}
    >
      {text()}
    </button>
  );
}

function targetItems({ project, trackId, lane }: LaneProps): MenuItem[] {
  // Remembers the group of the entry before. A heading is added only where the group changes, so
  // groups A, A, B give two headings; a group whose entries were not adjacent would get its
  // heading twice.
  let group = '';
  return targetsOf(project, trackId).flatMap((entry): MenuItem[] => {
    const heading = entry.group === group ? [] : [{ heading: groupLabel(entry.group) }];
    group = entry.group;
    // A target that already has a lane row for this track is marked with a dot, whether or not
    // that lane is open.
    const used = laneRowOf(project, trackId, entry.key) !== undefined;
    const item = {
      id: entry.key,
      label: used ? `${entry.label} •` : entry.label,
      radio: true,
      checked: entry.key === lane,
      disabled: entry.disabled,
      run: () => showInstead(trackId, lane, entry.key),
    };
    return [...heading, item];
  });
}

/** Beside an open lane: what it moves, and its value. */
export function LaneHead({ project, trackId, lane }: LaneProps) {
  const [menu, setMenu] = useState<{ x: number; y: number } | null>(null);
  useAutomatableParams(project, trackId);
  const { name } = laneInfo(project, trackId, lane);
  // Both menus open from here, 2 pixels under the left corner of the button that was pressed.
  const below = (element: Element) => {
    const { left, bottom } = element.getBoundingClientRect();
    return { x: left, y: bottom + 2 };
  };
  return (
    <div className="mu-au-head" data-keeps="automation">
      <button
        type="button"
        className="mu-au-name"
        title={name}
        aria-haspopup="menu"
        onClick={({ currentTarget }) => setMenu(below(currentTarget))}
      >
        <span>{name}</span>
        <ChevronDown size={12} aria-hidden />
      </button>
      <IconButton
        label={tx('车道菜单')}
        aria-haspopup="menu"
        onClick={({ currentTarget }) =>
          useLaneMenu.setState({
            menu: { ref: { where: trackId, key: lane }, owner: trackId, at: below(currentTarget) },
          })
        }
      >
        <Ellipsis size={14} aria-hidden />
      </IconButton>
      <LaneValue project={project} trackId={trackId} lane={lane} />
      {menu && (
        <PopupMenu
          {...menu}
          className="mu-au-menu"
          label={name}
          items={targetItems({ project, trackId, lane })}
          onClose={() => setMenu(null)}
        />
      )}
    </div>
  );
}
