/*
 * Registers the automation feature with the places where the music interface takes parts: lane
 * bands, heads, corner, overlays, piano roll, menus and keys. Importing the module is what does
 * it, as everything runs at the top level and nothing is exported. The final call sets up the
 * outside-click handling in the same pass.
 */
import './automation.css';
import { tx } from '@lumivane/core/i18n';
import {
  busMenu,
  cornerParts,
  headParts,
  keyOwners,
  laneBands,
  overlays,
  rollLanes,
  trackMenu,
} from '../places/index.ts';
import { automationKeys, clearActiveLaneOnOutsideClick } from './keys.ts';
import { AutomationCorner } from './lanes/AutomationCorner.tsx';
import { AutomationLaneMenu } from './lanes/AutomationLaneMenu.tsx';
import { LaneBand } from './lanes/LaneBand.tsx';
import { LaneHead } from './lanes/LaneHead.tsx';
import { LanesButton } from './lanes/LanesButton.tsx';
import { addLane, toggleLanes } from './lanes/open-lanes.ts';
import { RollControllerLane, RollLanePicker } from './roll-lanes.tsx';

laneBands.add({ id: 'automation', has: () => true, band: LaneBand, head: LaneHead });
headParts.add({ id: 'automation', component: LanesButton });
cornerParts.add({ id: 'automation', component: AutomationCorner });
overlays.add({ id: 'automation-menu', component: AutomationLaneMenu });
rollLanes.add({ id: 'automation', picker: RollLanePicker, lane: RollControllerLane });
trackMenu.add({
  id: 'automation',
  // The project and track arrive as arguments, so this one registration holds on to neither.
  items: (project, { id }) => [{ id: 'add-lane', label: tx('加一条车道'), run: () => addLane(project, id) }],
});
busMenu.add({
  id: 'automation',
  items: (project, id) => [{ id: 'lanes', label: tx('自动化车道'), run: () => toggleLanes(project, id) }],
});
keyOwners.add({ id: 'automation', area: 'automation', take: (event) => automationKeys(event) });
clearActiveLaneOnOutsideClick();
