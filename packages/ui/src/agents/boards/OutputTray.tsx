/*
 * Lists what can be put on a board: the conversation's outputs and, during a search in a project,
 * further files from its folder. Each candidate is turned into a staged form, and a row appears
 * for those where that works. Pressing a row puts the item on the board given by `arg`; dragging
 * it carries a staged reference under the drag type that the board canvas accepts.
 */
import { tx } from '@lumivane/core/i18n';
import { Blocks, File, Globe, Image } from 'lucide-react';
import { useRef, useState } from 'react';
import { useLayer } from '../../kit/controls/index.ts';
import { stageForBoard } from '../../library/boards/index.ts';
import { useSession } from '../chat/index.ts';
import { PaneRow } from '../side-pane/index.ts';
import {
  agentBridge,
  OUTPUT_DRAG_TYPE,
  type OutputItem,
  resolveInRoot,
  shortPath,
  useAnswer,
  usePanelModel,
} from '../thread/index.ts';
import { listFolderFiles } from './folder-files.ts';
import { putOnBoard, stagedFile, stagedOutputOf } from './put-on-board.ts';

const MOST_ROWS = 50;
/**
 * Looked up by the staged kind, which can differ from the kind of the output.
 */
const ICONS = { widget: Blocks, html: Globe, 'html-file': Globe, image: Image, file: File };

/** The conversation's outputs, to press or to drag onto the board. A search also finds the project's other files. */
export function OutputTray({ chatKey, arg, onClose }: { chatKey: string; arg: string; onClose: () => void }) {
  const tray = useRef<HTMLElement>(null);
  useLayer(tray, true, onClose);
  const { outputs } = usePanelModel(chatKey);
  const root = useSession(chatKey, (session) => session.project);
  const [query, setQuery] = useState('');
  const words = query.trim().toLowerCase();
  // The key is empty until something is searched for in a project, so `root!` holds whenever a
  // folder is listed. It contains the root and not the words, so further typing filters the same
  // listing.
  const files = useAnswer(words && (root ?? ''), () =>
    listFolderFiles(root!, async (...place) => agentBridge()?.listDir(...place)),
  );

  // Empty words match everything, so without a search the outputs are all candidates.
  const matches = (text = '') => text.toLowerCase().includes(words);
  const otherFiles = (files?.value ?? [])
    .filter(matches)
    .slice(0, MOST_ROWS)
    .flatMap((file): OutputItem[] => {
      // Paths are resolved first because outputs are compared by full path; a file that is already
      // an output would otherwise show up twice. The row limit has been applied before this, so
      // fewer than 50 may remain.
      const path = resolveInRoot(root, file);
      return path && !outputs.some((output) => output.path === path)
        ? [{ id: `file:${path}`, kind: 'file', path }]
        : [];
    });
  // Outputs come before files. An item that cannot be staged has no `staged` value and drops out
  // here.
  const rows = [
    ...outputs
      .filter(({ title, path }) => matches(title || path))
      .map((item) => ({ item, staged: stagedOutputOf(chatKey, item.id) })),
    ...otherFiles.map((item) => ({ item, staged: stagedFile(item) })),
  ].flatMap(({ item, staged }) => (staged ? { item, staged, Icon: ICONS[staged.kind] } : []));

  // Key presses stop at this section so that typing does not reach handlers further up. Escape is
  // let through.
  return (
    <section
      ref={tray}
      className="board-tray board-float"
      aria-label={tx('放到白板')}
      onKeyDown={(event) => event.key !== 'Escape' && event.stopPropagation()}
    >
      {root && (
        <input
          type="search"
          className="text-input"
          aria-label={tx('查找产出和项目文件')}
          placeholder={tx('查找产出和项目文件')}
          value={query}
          onChange={(event) => setQuery(event.target.value)}
        />
      )}
      {rows.map(({ item, staged, Icon }) => (
        <PaneRow
          key={item.id}
          icon={<Icon size={15} aria-hidden />}
          label={item.title || shortPath(item.path ?? item.url ?? '')}
          title={item.path ?? item.title}
          draggable
          onDragStart={(event) => event.dataTransfer.setData(OUTPUT_DRAG_TYPE, stageForBoard(staged))}
          onClick={() => void putOnBoard(chatKey, staged, { into: arg })}
        />
      ))}
      {rows.length === 0 && <p>{words ? tx('没有这样的产出或文件') : tx('这段对话还没有产出')}</p>}
    </section>
  );
}
