import { percentText, tx } from '@lumivane/core/i18n';
import { Blocks, Film, Globe, Link, Presentation, Search } from 'lucide-react';
import { useState } from 'react';
import { routePageRequest } from '../../../frame/app/index.ts';
import { IconButton } from '../../../kit/controls/index.ts';
import { chatPlaces } from '../../chat-places/index.ts';
import { useChatEngine } from '../../composer/index.ts';
import { openPaneTab } from '../../pane-tabs/index.ts';
import {
  agentBridge,
  MiniThumb,
  OUTPUT_DRAG_TYPE,
  type OutputItem,
  openChatUrl,
  openContextInspector,
  type SourceItem,
  shortPath,
  TodoList,
  usePanelModel,
  useSeconds,
} from '../../thread/index.ts';
import { FileIcon } from '../files/FileIcon.tsx';
import { openInSidePanel } from '../open.ts';
import { PaneRow, PaneSection, useFirstItems } from '../rows.tsx';
import { StateIcon, StopButton } from '../tasks/TaskCard.tsx';
import { taskTime, useTasks, useTodos } from '../tasks/tasks.ts';

const MOST_ROWS = 6;
const MOST_TASKS = 4;

interface SectionProps {
  chatKey: string;
}

export function ContextRow({ chatKey }: SectionProps) {
  // `part` is a fraction and may be unknown. A `part` of 0.42 gives 42 for both the label and the
  // bar's width; without it, a `used` of 12400 reads 12k and there is no bar.
  const { source, part, used, high } = usePanelModel(chatKey).context;
  // An engine may bring its own usage view. Without one, a click opens the context inspector, and
  // the button is disabled if the bridge offers no context either.
  const Usage = useChatEngine(chatKey).views?.usage;
  // The button's rectangle at the time of the click. It places the menu and also marks it as open,
  // so clearing it closes the menu.
  const [at, setAt] = useState<DOMRect>();
  if (source === 'none') return null;
  return (
    <>
      <button
        type="button"
        className={high ? 'context-row high' : 'context-row'}
        disabled={!Usage && !agentBridge()?.context}
        aria-haspopup={Usage ? 'menu' : 'dialog'}
        onClick={(event) =>
          Usage ? setAt(event.currentTarget.getBoundingClientRect()) : openContextInspector(chatKey)
        }
      >
        <span>{tx('上下文')}</span>
        <b>{part === undefined ? `${Math.round(used / 1000)}k` : percentText(Math.round(part * 100))}</b>
        {part !== undefined && (
          <span className="pane-bar">
            <span style={{ width: `max(3px, ${part * 100}%)` }} />
          </span>
        )}
      </button>
      {Usage && at && <Usage sessionKey={chatKey} x={at.left} y={at.bottom + 4} onClose={() => setAt(undefined)} />}
    </>
  );
}

export function TodosSection({ chatKey }: SectionProps) {
  const todos = useTodos(chatKey);
  return todos.length > 0 && <TodoList todos={todos} />;
}

export function TasksSection({ chatKey }: SectionProps) {
  const tasks = useTasks(chatKey);
  // Only running tasks get a row, but the link to all of them counts the others too: with one
  // running and four not, five exceed `MOST_TASKS` and the link appears.
  const running = tasks.filter(({ state }) => state === 'running');
  // As a hook it must stand before the early return; its argument is false while nothing runs.
  const now = useSeconds(running.length > 0);
  if (running.length === 0) return null;
  const open = (target?: string) => void openPaneTab({ kind: 'tasks', chatKey, target });
  return (
    <PaneSection
      title={tx('任务')}
      more={tasks.length > MOST_TASKS ? { label: tx('查看全部'), run: () => open() } : undefined}
    >
      {running.slice(0, MOST_TASKS).map((task) => (
        <div key={task.id} className="task-row">
          <PaneRow
            icon={<StateIcon {...task} />}
            label={task.title}
            end={taskTime(task, now)}
            onClick={() => open(task.id)}
          />
          <StopButton chatKey={chatKey} task={task} />
        </div>
      ))}
    </PaneSection>
  );
}

/** None for an item that leads nowhere. */
function opener(chatKey: string, { path, url }: { path?: string; url?: string }): (() => void) | undefined {
  // A path goes before an address, so an item with both opens as a file.
  if (path) return () => void openInSidePanel({ kind: 'file', target: path, chatKey });
  return url ? () => openChatUrl(chatKey, url) : undefined;
}

const OUTPUT_ICONS = { board: Presentation, html: Globe, widget: Blocks, video: Film };

function OutputIcon({ item: { kind, path, url, thumb } }: { item: OutputItem }) {
  // The cast only satisfies the type check: a kind outside the table gives undefined, and the file
  // icon takes its place.
  const Icon = OUTPUT_ICONS[kind as keyof typeof OUTPUT_ICONS];
  const icon = Icon ? <Icon size={15} aria-hidden /> : <FileIcon path={path} />;
  // An image with a path but no thumbnail passes no `url`; its address is used only when there is
  // no path. Other kinds never get a thumbnail.
  return kind === 'image' ? <MiniThumb path={path} url={thumb ?? (path ? undefined : url)} fallback={icon} /> : icon;
}

export function OutputsSection({ chatKey }: SectionProps) {
  const { outputs } = usePanelModel(chatKey);
  // `shown` may be cut to six, so the section's count is taken from `outputs` itself.
  const { shown, more } = useFirstItems(outputs, MOST_ROWS);
  if (outputs.length === 0) return null;
  return (
    <PaneSection title={tx('产出')} count={outputs.length} more={more}>
      {shown.map((item) => (
        <div key={item.path ?? item.id} className="task-row">
          <PaneRow
            icon={<OutputIcon item={item} />}
            label={item.title || shortPath(item.path ?? item.url ?? '')}
            title={item.path ?? item.title}
            draggable
            onDragStart={(event) => event.dataTransfer.setData(OUTPUT_DRAG_TYPE, item.id)}
            onClick={opener(chatKey, item)}
          />
          {item.kind !== 'board' && (
            <IconButton
              label={tx('放到白板')}
              onClick={() => routePageRequest({ kind: 'whiteboard', target: item.id, conversation: chatKey })}
            >
              <Presentation size={14} aria-hidden />
            </IconButton>
          )}
        </div>
      ))}
    </PaneSection>
  );
}

function SourceRow({ chatKey, item }: SectionProps & { item: SourceItem }) {
  const { kind, query, title, path, url } = item;
  // A search goes by its query and then its title; anything else by its title, its short path or
  // its address, in that order. `||` also passes over empty strings, and an item with none of
  // these gets an empty label.
  const label = (kind === 'search' ? query || title : title || (path ? shortPath(path) : url)) ?? '';
  const Icon = kind === 'search' ? Search : kind === 'link' ? Link : Globe;
  // Undefined for an item with neither path nor address, which also disables the row.
  const open = opener(chatKey, item);
  // Web pages show the globe when there is no `siteIcon` or the item has no address.
  const Site = kind === 'web' && url ? chatPlaces.siteIcon : undefined;
  return (
    <PaneRow
      icon={
        kind === 'file' ? (
          <FileIcon path={path} />
        ) : Site ? (
          <Site url={url!} size={15} />
        ) : (
          <Icon size={15} aria-hidden />
        )
      }
      label={label}
      note={kind === 'web' ? URL.parse(url ?? '')?.hostname.replace(/^www\./, '') : undefined}
      title={path ?? url ?? label}
      disabled={!open}
      onClick={open}
    />
  );
}

export function SourcesSection({ chatKey }: SectionProps) {
  const { sources } = usePanelModel(chatKey);
  const { shown, more } = useFirstItems(sources, MOST_ROWS);
  if (sources.length === 0) return null;
  return (
    <PaneSection title={tx('来源')} count={sources.length} more={more}>
      {shown.map((item) => (
        <SourceRow key={`${item.msg} ${item.id}`} chatKey={chatKey} item={item} />
      ))}
    </PaneSection>
  );
}
