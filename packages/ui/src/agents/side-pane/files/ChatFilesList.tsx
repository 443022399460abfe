/*
 * Draws a pane with the conversation's changed files on top and the project's folder tree below,
 * read one folder at a time. A click on a folder toggles its path in a store keyed by project
 * root; its row then mounts another level, which asks the bridge for the entries. A click on a
 * file opens it in the side panel. Open folders, scroll offsets and the last listings are kept
 * outside the components, so they outlast a closed tab.
 */
import { MOST_LISTED, type ProjectEntry } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { Folder, FolderOpen } from 'lucide-react';
import { type CSSProperties, type MouseEvent, memo, useState } from 'react';
import { create } from 'zustand';
import { sizeText } from '../../../frame/updates/index.ts';
import { useGrowing } from '../../../kit/controls/index.ts';
import { moveFocus } from '../../../library/sources/index.ts';
import { attempt } from '../../composer/index.ts';
import {
  agentBridge,
  Caret,
  isPhonePage,
  pathInProject,
  resolveInRoot,
  Spinner,
  serveProject,
  shortPath,
  useAnswer,
} from '../../thread/index.ts';
import { fullPath } from '../full-path.ts';
import { openInSidePanel } from '../open.ts';
import { PaneRow, PaneSection, useFirstItems } from '../rows.tsx';
import { useProjectChanges } from './changes.ts';
import { FileIcon } from './FileIcon.tsx';

/**
 * Applied before the check that the files still exist, so the section can show fewer than this.
 */
const MOST_CHANGED = 80;
const CHANGED_AT_FIRST = 8;
/**
 * Milliseconds for which a second click still counts as part of a double click.
 */
const DOUBLE_CLICK = 500;

interface Listing {
  entries: ProjectEntry[];
  /** How many more the folder has. */
  more: number;
}

/** By project root, the relative paths of its open folders. */
const useExpanded = create<Record<string, readonly string[] | undefined>>(() => ({}));
/** By project root, so that the list is where it was left when its tab comes back. */
const scrollTops = new Map<string, number>();
/**
 * By full folder path, the last listing read, ready for a level that is mounted again.
 */
const listings = new Map<string, Listing>();

function toggleFolder(root: string, folder: string): void {
  // A project without an entry has no folder open.
  const open = useExpanded.getState()[root] ?? [];
  // Zustand merges this into the other projects' entries. Closing a folder leaves the paths below
  // it: with src and src/a open, closing src keeps src/a, so opening src again shows src/a open
  // too.
  useExpanded.setState({ [root]: open.includes(folder) ? open.filter((each) => each !== folder) : [...open, folder] });
}

export const openInSystem = (path: string): void => void attempt(() => agentBridge()?.openFile(path));

/** The first click takes the row away, so the second one of a double click is caught wherever it lands. */
function previewFile(chatKey: string, path: string, click: MouseEvent): void {
  openInSidePanel({ kind: 'file', target: path, chatKey });
  // A mouse click has detail 1 when it is the first in a row, while a button pressed from the
  // keyboard gives 0 and needs no cover.
  if (click.detail !== 1 || isPhonePage()) return;
  const cover = Object.assign(document.createElement('div'), { className: 'second-click' });
  Object.assign(cover.style, { left: `${click.clientX}px`, top: `${click.clientY}px` });
  // The browser goes on counting on the cover, so the second click arrives here with detail 2;
  // another count does nothing.
  cover.onclick = ({ detail }) => detail === 2 && openInSystem(path);
  document.body.append(cover);
  setTimeout(() => cover.remove(), DOUBLE_CLICK);
}

interface LevelProps {
  chatKey: string;
  root: string;
  folder: string;
  depth: number;
}

/**
 * The tree passes name, dir and size one by one, not the entry object, so memo can compare plain
 * values and a folder read again does not redraw unchanged rows. A new mtime alone changes nothing
 * here.
 */
const Entry = memo(function Entry({ name, dir, size, ...level }: LevelProps & Omit<ProjectEntry, 'mtime'>) {
  const { chatKey, root, folder, depth } = level;
  // The top level has an empty folder, so src stays src, and a.ts inside it becomes src/a.ts. The
  // store holds paths in this form.
  const relative = folder ? `${folder}/${name}` : name;
  // The selector boils the store down to this row's own state, so toggling one folder does not
  // redraw the others.
  const open = useExpanded((all) => dir && (all[root]?.includes(relative) ?? false));
  const FolderIcon = open ? FolderOpen : Folder;
  return (
    <>
      <PaneRow
        icon={
          <>
            {dir ? <Caret /> : <span className="caret-space" />}
            {dir ? <FolderIcon size={15} aria-hidden /> : <FileIcon path={name} />}
          </>
        }
        label={name}
        title={dir ? name : sizeText(size)}
        style={{ paddingInlineStart: 10 + 14 * depth }}
        aria-expanded={dir ? open : undefined}
        onClick={(click) =>
          dir ? toggleFolder(root, relative) : previewFile(chatKey, fullPath(root, relative), click)
        }
      />
      {open && <ProjectTree {...level} folder={relative} depth={depth + 1} />}
    </>
  );
});

/** One level; it shows what it showed last until the folder has been read again. */
function ProjectTree(level: LevelProps) {
  const { root, folder, depth } = level;
  const key = fullPath(root, folder);
  const list = async () => {
    const agent = agentBridge();
    // A failed read and an absent bridge both count as an empty folder.
    const entries = (await agent?.listDir(root, folder).catch(() => null)) ?? [];
    // A listing that reaches the limit is taken as cut, and then the bridge is asked for the
    // number left out. If that fails, 0 hides the note about further entries.
    const isCut = agent && entries.length >= MOST_LISTED;
    const listing = { entries, more: isCut ? await agent.countUnlisted(root, folder).catch(() => 0) : 0 };
    listings.set(key, listing);
    return listing;
  };
  const listing =
    useAnswer(
      key,
      list,
      useProjectChanges(({ count }) => count),
    )?.value ?? listings.get(key);
  // No listing at all means that the folder has not been read yet, which the next lines tell apart
  // from an empty one.
  const { entries, more } = listing ?? { entries: [], more: 0 };
  // The rows not drawn yet are replaced by one spacer that knows their number: of 500 entries with
  // 100 shown, it stands for 400.
  const shown = useGrowing(entries.length);
  // Only the top level speaks of waiting or emptiness; an empty folder further down adds nothing
  // below its row.
  if (depth === 0 && entries.length === 0) return <p className="tree-note">{listing ? tx('空文件夹') : <Spinner />}</p>;
  return (
    <>
      {entries.slice(0, shown).map(({ name, dir, size }) => (
        <Entry key={name} {...level} name={name} dir={dir} size={size} />
      ))}
      {shown < entries.length && (
        <div className="tree-rest" style={{ '--rows': entries.length - shown } as CSSProperties} />
      )}
      {more > 0 && <p className="tree-note">{tx('还有 {v0} 项', { v0: more })}</p>}
    </>
  );
}

/**
 * Keeps the paths whose file is still there, in their order. Without fileInfo all pass, and a
 * question that fails counts as found, so an error does not hide a file.
 */
async function existing(paths: string[]): Promise<string[]> {
  // Called below without its object, so it must not rely on this.
  const fileInfo = agentBridge()?.fileInfo;
  if (!fileInfo) return paths;
  const found = await Promise.all(paths.map((path) => fileInfo(path).catch(() => true)));
  return paths.filter((_, index) => found[index]);
}

function ChangedFiles({ chatKey, root, changed }: { chatKey: string; root: string; changed: string[] }) {
  const inProject = changed.filter((path) => resolveInRoot(root, path)).slice(0, MOST_CHANGED);
  const count = useProjectChanges((changes) => changes.count);
  // The last argument joins the change count and the paths into a string, such as 3 a.ts,b.ts. The
  // filtered array is new at each render, but the string differs only when the count or the paths
  // do.
  const paths =
    useAnswer(root, () => serveProject(root).then(() => existing(inProject)), `${count} ${inProject}`)?.value ?? [];
  const { shown, more } = useFirstItems(paths, CHANGED_AT_FIRST);
  if (paths.length === 0) return null;
  return (
    <PaneSection title={tx('这段聊天里改过的')} count={paths.length} more={more}>
      {shown.map((path) => {
        // For src/ui/a.ts the note below is src/ui; for a file directly in the root it is empty.
        const relative = pathInProject(root, path);
        return (
          <PaneRow
            key={path}
            icon={<FileIcon path={path} />}
            label={shortPath(path)}
            note={relative.split('/').slice(0, -1).join('/')}
            title={relative}
            onClick={(click) => previewFile(chatKey, path, click)}
          />
        );
      })}
    </PaneSection>
  );
}

/** What the conversation changed, and below it the project's tree. */
export function ChatFilesList({ chatKey, root, changed }: { chatKey: string; root: string; changed: string[] }) {
  const [open, setOpen] = useState(true);
  // Kept in state so that the ref is the same function at each render. A new one would be called
  // again after every render and throw the list back to the stored offset. Stored listings give
  // the tree its height before this runs.
  const [restoreScroll] = useState(() => (list: HTMLElement | null) => list?.scrollTo(0, scrollTops.get(root) ?? 0));
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the arrows move between its buttons
    <div
      ref={restoreScroll}
      className="pane-scroll"
      onScroll={({ currentTarget }) => scrollTops.set(root, currentTarget.scrollTop)}
      onKeyDown={(event) => moveFocus(event, '.pane-row')}
    >
      <ChangedFiles chatKey={chatKey} root={root} changed={changed} />
      <section className="project-tree" aria-label={tx('项目文件')}>
        <button
          type="button"
          className="pane-row tree-head"
          title={root}
          aria-expanded={open}
          onClick={() => setOpen(!open)}
        >
          {tx('项目文件')}
          <Caret />
        </button>
        {open && <ProjectTree chatKey={chatKey} root={root} folder="" depth={0} />}
      </section>
    </div>
  );
}
