/*
 * Lists loops and sounds that the engine finds for a query, a kind and the user's folders, and
 * lets them be heard, dragged or placed at the playhead's bar. Query and kind are local state,
 * while the cursor and the running preview live in the deliver view store, where both the rows and
 * the keyboard handler reach them. A change of the search starts a delayed request, which is
 * repeated while files are pending. Placing and dragging are offered only if the project can be
 * edited.
 */
import './samples.css';
import { tx } from '@lumivane/core/i18n';
import {
  barAt,
  bpmAt,
  buildBarMap,
  type FoundLoops,
  type Loop,
  PROJECT_ROW,
  tempoSegments,
} from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { FolderPlus, LoaderCircle, Play, Square } from 'lucide-react';
import { type KeyboardEvent, useEffect, useId, useMemo, useRef, useState } from 'react';
import { useAppStore } from '../../frame/app/index.ts';
import { IconButton } from '../../kit/controls/index.ts';
import { useRow } from '../mirror/index.ts';
import { canEditProject, tryProjectTool, useMusicSession } from '../session/index.ts';
import { clamp, useDeliverView } from '../state/index.ts';
import {
  addLoopFolder,
  dragLoop,
  loopDetails,
  loopFolders,
  placeLoopAt,
  previewLoop,
  stopLoopPreview,
} from './loops.ts';

/**
 * The limit for one request. The user's folders are asked separately, so the list can grow to
 * twice this.
 */
const SHOWN = 300;
const TYPING_MS = 250;

type Kind = '' | 'loop' | 'oneshot' | 'sound';

/** Searches again while the engine still listens to new files. */
function useLoops(query: string, kind: Kind, folders: readonly string[]) {
  // Keeps the former result while a new search runs, so the list doesn't go blank with each
  // letter.
  const [found, setFound] = useState<FoundLoops | null>(null);
  const [error, setError] = useState<string | null>(null);
  const ready = useMusicSession((session) => session.conn === 'ready');
  useEffect(() => {
    // Without a ready connection nothing is asked. Since ready is a dependency, the search starts
    // by itself once the connection stands.
    if (!ready) return;
    const abort = new AbortController();
    const ask = async (dirs?: readonly string[]): Promise<FoundLoops> => {
      // An empty kind and missing folders are left out of the arguments altogether, not sent as
      // empty values.
      const args = { query, limit: SHOWN, ...(kind && { kind }), ...(dirs && { dirs }) };
      const answer = await tryProjectTool('tessik_find_loops', args, { signal: abort.signal });
      if (answer?.ok) return answer.r;
      // Cancelling a search for a newer one is no error for the user, so its message is dropped.
      if (answer && !abort.signal.aborted) setError(answer.message);
      // A failed request counts as empty with nothing pending, so it can't keep the search going.
      return { loops: [], total: 0, pending: 0 };
    };
    const search = async () => {
      for (;;) {
        const [all, own] = [await ask(), folders.length > 0 ? await ask(folders) : null];
        // Both answers may arrive after the query has changed. Without this check, an old result
        // could replace a newer one.
        if (abort.signal.aborted) return;
        const known = new Set(all.loops.map(({ path }) => path));
        // Puts the loops that only the second request found at the front. Rows use the path as
        // their key, so a path found by both must appear once.
        const more = own?.loops.filter(({ path }) => !known.has(path)) ?? [];
        const pending = all.pending + (own?.pending ?? 0);
        setFound({ loops: [...more, ...all.loops], total: all.total + (own?.total ?? 0), pending });
        if (pending === 0) return;
      }
    };
    setError(null);
    // Typing within 250 ms cancels the timer, so only the last state of the query is sent. The
    // effect compares folders by identity, so loopFolders has to hand out the same array until it
    // changes; otherwise each result would restart the search.
    const timer = setTimeout(() => void search(), TYPING_MS);
    return () => {
      clearTimeout(timer);
      abort.abort();
    };
  }, [query, kind, folders, ready]);
  return { found, error };
}

interface LoopRowProps {
  loop: Loop;
  id: string;
  on: boolean;
  playing: 'rendering' | 'playing' | undefined;
  edit: boolean;
  target: number | undefined;
  onPlace: () => void;
}

function LoopRow({ loop, id, on, playing, edit, target, onPlace }: LoopRowProps) {
  const select = () => useDeliverView.setState({ loopCursor: loop.id });
  return (
    // biome-ignore lint/a11y/useFocusableInteractive: the list has the focus
    <div
      id={id}
      className={on ? 'mu-loop on' : 'mu-loop'}
      role="option"
      aria-selected={on}
      data-loop={loop.id}
      title={loop.path}
      onPointerDown={(event) => {
        // The cursor moves on the press, before a drag can begin.
        select();
        if (edit) dragLoop(event.nativeEvent, loop.path, loop.name);
      }}
      onDoubleClick={edit ? onPlace : undefined}
    >
      <button
        type="button"
        tabIndex={-1}
        className="icon-btn"
        title={tx('试听')}
        aria-label={tx('试听')}
        aria-pressed={playing !== undefined}
        data-state={playing ?? 'idle'}
        onPointerDown={(event) => event.stopPropagation()}
        onDoubleClick={(event) => event.stopPropagation()}
        onClick={(event) => {
          // The second click of a double click has a detail of 2. Passing it over avoids a second
          // call to previewLoop.
          if (event.detail > 1) return;
          // Needed here because the button keeps its press from the row, which would otherwise
          // move the cursor.
          select();
          void previewLoop(loop);
        }}
      >
        {playing === 'rendering' && <LoaderCircle size={13} className="spin" aria-hidden />}
        {playing === 'playing' && <Square size={12} aria-hidden />}
        {!playing && <Play size={13} aria-hidden />}
      </button>
      <span className="mu-loop-name">{loop.name}</span>
      <small>
        {loopDetails(loop, loop.kind === 'loop' ? target : undefined)}
        {loop.origin.license && <em>{loop.origin.license}</em>}
      </small>
    </div>
  );
}

/** Loops and single sounds from the user's folders and the library, to hear and to drag onto the lanes. */
export function LoopBrowser({ project }: { project: ProjectClient }) {
  const listId = useId();
  const [query, setQuery] = useState('');
  const [kind, setKind] = useState<Kind>('');
  const folders = loopFolders.use();
  const { found, error } = useLoops(query, kind, folders);
  const cursor = useDeliverView((view) => view.loopCursor);
  const previewing = useDeliverView((view) => view.previewing);
  const row = useRow(project.mirror, 'project', PROJECT_ROW);
  const [over, setOver] = useState(false);
  const list = useRef<HTMLDivElement>(null);
  const music = useAppStore((app) => app.platform?.music);
  const edit = canEditProject();
  // Stays undefined until the project's row is there. Loops then show no target tempo, and placing
  // falls back to bar 1.
  const timeline = useMemo(() => {
    if (!row) return undefined;
    const map = buildBarMap(row.timelineMap, row.metadata.ppq);
    // The tempo is the one at the song's beginning, not at the playhead, so the details of the
    // loops don't change during playback.
    return { map, bpm: bpmAt(tempoSegments(row.timelineMap, map), 0) };
  }, [row]);
  // The function itself is returned as the cleanup, so a preview ends when the browser closes.
  useEffect(() => stopLoopPreview, []);

  const loops = found?.loops ?? [];
  const place = (loop: Loop) =>
    void placeLoopAt(loop.path, timeline ? barAt(timeline.map, project.playhead.read().tick).bar : 1);
  const onKeyDown = (event: KeyboardEvent) => {
    // Gives -1 if the cursor's loop is not in the list. An arrow down then leads to 0, and an
    // arrow up to -2, which is limited to 0 as well.
    const at = loops.findIndex(({ id }) => id === cursor);
    const way = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    const loop = loops[at];
    if (way !== undefined && loops.length > 0) {
      const next = clamp(at + way, 0, loops.length - 1);
      useDeliverView.setState({ loopCursor: loops[next].id });
      // Relies on the list element holding nothing but rows, in the order of loops.
      list.current?.children[next]?.scrollIntoView({ block: 'nearest' });
    } else if (event.key === 'Enter' && loop && edit) {
      // A held key places the loop once. The repeats still count as handled and go no further.
      if (!event.repeat) place(loop);
    } else if (event.key === ' ' && loop) {
      if (!event.repeat) void previewLoop(loop);
    } else return;
    // Arrows and space would scroll the list, and handlers further out could act on the same key.
    // Keys not used here have returned before and pass on.
    event.preventDefault();
    event.stopPropagation();
  };
  const addFolder = async () => {
    // Gives nothing where the platform has no music part, and then no folder is added.
    const folder = await music?.pickDir('loops');
    if (folder) addLoopFolder(folder);
  };
  const at = loops.findIndex(({ id }) => id === cursor);
  return (
    <section
      className={over ? 'mu-loops over' : 'mu-loops'}
      aria-label={tx('循环素材')}
      onDragOver={(event) => {
        // Only files from outside are taken. Without preventDefault, the browser would not allow
        // the drop.
        if (!event.dataTransfer.types.includes('Files')) return;
        event.preventDefault();
        event.stopPropagation();
        setOver(true);
      }}
      onDragLeave={() => setOver(false)}
      onDrop={(event) => {
        event.preventDefault();
        event.stopPropagation();
        setOver(false);
        // Folders have no type. The engine takes single files for folders, too.
        const sounds = [...event.dataTransfer.files].filter(({ type }) => type === '' || type.startsWith('audio/'));
        // A file without a path yields an empty list, which flatMap drops.
        for (const path of sounds.flatMap((file) => music?.library.pathFor(file) ?? [])) addLoopFolder(path);
      }}
    >
      <div className="mu-loops-bar">
        <input
          className="mu-mx-text"
          type="search"
          placeholder={tx('搜索循环')}
          aria-label={tx('搜索循环')}
          value={query}
          onChange={({ target }) => setQuery(target.value)}
        />
        <select
          className="mu-mx-out"
          aria-label={tx('种类')}
          value={kind}
          onChange={({ target }) => setKind(target.value as Kind)}
        >
          <option value="">{tx('全部')}</option>
          <option value="loop">{tx('循环')}</option>
          <option value="oneshot">{tx('单发')}</option>
          <option value="sound">{tx('别的声音')}</option>
        </select>
        <IconButton label={tx('添加素材文件夹…')} onClick={() => void addFolder()}>
          <FolderPlus size={15} aria-hidden />
        </IconButton>
      </div>
      {folders.length > 0 && (
        <ul className="mu-loops-folders">
          {folders.map((path) => (
            <li key={path} title={path}>
              <span>{path.split(/[\\/]/).at(-1)}</span>
              <button
                type="button"
                aria-label={tx('从列表移除')}
                onClick={() => loopFolders.set(folders.filter((one) => one !== path))}
              >
                ×
              </button>
            </li>
          ))}
        </ul>
      )}
      {error && (
        <p className="mu-dl-warn" role="alert">
          {error}
        </p>
      )}
      <div
        ref={list}
        className="mu-loops-list"
        role="listbox"
        aria-label={tx('循环素材')}
        aria-activedescendant={at < 0 ? undefined : `${listId}-${at}`}
        tabIndex={0}
        onKeyDown={onKeyDown}
      >
        {loops.map((loop, index) => (
          <LoopRow
            key={loop.path}
            id={`${listId}-${index}`}
            loop={loop}
            on={loop.id === cursor}
            playing={previewing?.id === loop.id ? previewing.state : undefined}
            edit={edit}
            target={timeline?.bpm}
            onPlace={() => place(loop)}
          />
        ))}
      </div>
      {found && loops.length === 0 && found.pending === 0 && (
        <p className="mu-hint">{tx('没有找到。把放素材的文件夹拖到这里。')}</p>
      )}
      {found && found.pending > 0 && (
        <p className="mu-mx-note">
          <LoaderCircle size={12} className="spin" aria-hidden /> {tx('还有 {n} 个文件在听', { n: found.pending })}
        </p>
      )}
      {found && found.total > loops.length && (
        <p className="mu-mx-note">{tx('共 {n} 个，输入几个字来找', { n: found.total })}</p>
      )}
    </section>
  );
}
