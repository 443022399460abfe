/*
 * Puts a button in the chat that opens a menu with the task list and the login switch. Two states
 * drive it: the rectangle of the clicked button, which means the menu is open, and the task being
 * edited. Choosing a task or a new one swaps the menu for the editor.
 */
import type { ScheduledTask } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { CalendarClock } from 'lucide-react';
import { type CSSProperties, useState } from 'react';
import { IconButton, MenuLayer } from '../../kit/controls/index.ts';
import { useSession } from '../chat/index.ts';
import type { ChatViewProps } from '../chat-places/index.ts';
import { chosenProject, useVibeStore } from '../zarize/index.ts';
import { LoginItemSwitch } from './LoginItemSwitch.tsx';
import { useSchedules } from './platform.ts';
import { ScheduleList } from './ScheduleList.tsx';
import { TaskEditor } from './TaskEditor.tsx';

/**
 * The menu's left edge is held inside the window by this width: with the button at 900 in a window
 * 1000 wide, it lands at 1000 - 280 - 8 = 712.
 */
const MENU_WIDTH = 280;
const MARGIN = 8;

export function ScheduleMenuButton({ sessionKey }: ChatViewProps) {
  const projects = useVibeStore((state) => state.projects);
  const project = useSession(sessionKey, chosenProject);
  const [button, setButton] = useState<DOMRect>();
  // Wrapped in an object, since `{ task: undefined }` is an open editor for a new task and plain
  // undefined is no editor.
  const [edited, setEdited] = useState<{ task?: ScheduledTask }>();
  if (!useSchedules()) return null;
  const edit = (task?: ScheduledTask) => {
    setButton(undefined);
    setEdited({ task });
  };
  return (
    <>
      <IconButton
        label={tx('定时任务')}
        className={button && 'on'}
        aria-haspopup="dialog"
        aria-expanded={button !== undefined}
        onClick={(event) => setButton(event.currentTarget.getBoundingClientRect())}
      >
        <CalendarClock size={16} aria-hidden />
      </IconButton>
      {button && (
        <MenuLayer
          x={Math.max(MARGIN, Math.min(button.left - MARGIN, window.innerWidth - MENU_WIDTH - MARGIN))}
          y={button.top - 6}
          role="dialog"
          label={tx('定时任务')}
          className="schedule-menu"
          onClose={() => setButton(undefined)}
        >
          <div style={{ '--room': `${button.top - 12}px` } as CSSProperties}>
            <ScheduleList onEdit={edit} />
            <LoginItemSwitch />
          </div>
        </MenuLayer>
      )}
      {edited && (
        <TaskEditor task={edited.task} projects={projects} project={project} onClose={() => setEdited(undefined)} />
      )}
    </>
  );
}
