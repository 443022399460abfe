/*
 * Draws the one shared lane menu wherever the lane menu store says it was asked for. Lanes and
 * their heads open it by writing a lane, its owner and a position to that store, and closing it
 * writes null.
 */
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { PopupMenu } from '../../../kit/controls/index.ts';
import { canEditProject } from '../../session/index.ts';
import { useLaneMenu } from './lane-menu.ts';
import { laneMenuItems } from './menu-items.ts';
import { laneInfo } from './targets.ts';

/** The menu of the lane that asked for it. */
export function AutomationLaneMenu({ project }: { project: ProjectClient }) {
  const menu = useLaneMenu((store) => store.menu);
  if (!menu) return null;
  const { ref, owner, at } = menu;
  // A lane shown under "roll" belongs to the piano roll and not to a track row, which the items
  // are told along with whether the project can be edited.
  const items = laneMenuItems(project, { ref, owner, roll: ref.where === 'roll', editable: canEditProject() });
  return (
    <PopupMenu
      {...at}
      className="mu-au-menu"
      label={laneInfo(project, owner, ref.key).name}
      items={items}
      onClose={() => useLaneMenu.setState({ menu: null })}
    />
  );
}
