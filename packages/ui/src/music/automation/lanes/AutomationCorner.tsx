/*
 * Shows one button with the current lane tool and opens a menu to change it. The tool lives in the
 * automation store, which the lanes read as well, so a choice here applies to all of them at once.
 * Whether the menu is open, and where, is local state. The menu also holds a project setting that
 * is changed through an edit, and an entry that closes the open lanes.
 */
import { tx } from '@lumivane/core/i18n';
import { PROJECT_ROW } from '@lumivane/core/music';
import { Eraser, MousePointer2, Pencil, Slash } from 'lucide-react';
import { useState } from 'react';
import { IconButton, type MenuItem, PopupMenu } from '../../../kit/controls/index.ts';
import { commitEdit } from '../../edits/index.ts';
import { canEditProject, currentProject } from '../../session/index.ts';
import { type LaneTool, useAutomationLanes } from '../../state/index.ts';
import { closeAllLanes, openLanesOf } from './open-lanes.ts';

const TOOLS: [LaneTool, typeof Eraser, () => string][] = [
  ['pointer', MousePointer2, () => tx('指针')],
  ['pencil', Pencil, () => tx('铅笔')],
  ['eraser', Eraser, () => tx('橡皮')],
  ['line', Slash, () => tx('直线')],
];

function menuItems(current: LaneTool): MenuItem[] {
  const mixer = currentProject()?.mirror.getRow('project', PROJECT_ROW)?.mixer;
  // Only an explicit false turns this off: without a project, a mixer or the field, it counts as
  // on. The edit below sends the opposite of what the menu showed.
  const follows = mixer?.automationFollowsClips !== false;
  const follow = () =>
    void commitEdit([{ cmd: 'mixer', op: { op: 'setAutomationFollowsClips', on: !follows } }], tx('自动化随片段移动'));
  return [
    { heading: tx('车道工具') },
    ...TOOLS.map(([tool, Icon, label]) => ({
      id: `tool-${tool}`,
      label: label(),
      icon: <Icon size={14} aria-hidden />,
      radio: true,
      checked: tool === current,
      run: () => useAutomationLanes.setState({ tool }),
    })),
    { separator: true },
    { id: 'follow', label: tx('自动化随片段移动'), checked: follows, disabled: !canEditProject(), run: follow },
    { id: 'hide-all', label: tx('全部收起'), run: closeAllLanes },
  ];
}

/** Which tool the lanes have, while any is open. */
export function AutomationCorner() {
  const tool = useAutomationLanes((lanes) => lanes.tool);
  // An owner can stay in the record with no open lanes, so having a key is not enough. The
  // selector returns a boolean, so opening a second lane does not render this again.
  const shown = useAutomationLanes(({ open }) => Object.keys(open).some((owner) => openLanesOf(owner).length > 0));
  const [menu, setMenu] = useState<{ x: number; y: number } | null>(null);
  // This must stay below the hooks, which React needs to run in the same order on every render.
  if (!shown) return null;
  // A tool without an entry in the table is shown as the first one, the pointer.
  const [, Icon, label] = TOOLS.find(([each]) => each === tool) ?? TOOLS[0];
  return (
    <span className="mu-au-corner" data-keeps="automation">
      <IconButton
        label={`${tx('车道工具')} · ${label()}`}
        className="mu-au-tool"
        data-tool={tool}
        aria-haspopup="menu"
        onClick={({ currentTarget }) => {
          const { left, bottom } = currentTarget.getBoundingClientRect();
          // The menu's corner is fixed at the moment of the click, 2 pixels under the button.
          setMenu({ x: left, y: bottom + 2 });
        }}
      >
        <Icon size={15} aria-hidden />
      </IconButton>
      {menu && (
        <PopupMenu
          {...menu}
          className="mu-au-menu"
          label={tx('车道工具')}
          items={menuItems(tool)}
          onClose={() => setMenu(null)}
        />
      )}
    </span>
  );
}
