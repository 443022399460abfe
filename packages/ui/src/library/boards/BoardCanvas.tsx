/*
 * Shows one board with its toolbar, tools, zoom bar, grid view and menu. `BoardCanvas` waits for
 * the document, then `Canvas` builds a `Board`: the object through which gestures, keys and
 * commands reach the camera, the view state and the document. Tool, selection and other passing
 * state live in the view store, while changes to content go through `update`. The `Board` can only
 * be made once the stage and world elements are mounted, so the first render has none and whatever
 * needs it checks for that.
 */
import { tx } from '@lumivane/core/i18n';
import { type BoardDoc, type BoardPoint, contentBox, parseInkCanvas } from '@lumivane/core/ink';
import { Ellipsis, ImageDown, LayoutGrid } from 'lucide-react';
import {
  type DragEvent,
  type MouseEvent,
  type ReactNode,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import { useStore } from 'zustand';
import { IconButton, mayTakeFocus, PaneWaiting, PopupMenu } from '../../kit/controls/index.ts';
import { InkProblem, InkTools, setInkActive, type UpdateInk, useInkDoc, useInkStore } from '../ink/index.ts';
import { Camera, ZoomBar } from '../pan-zoom/index.ts';
import { BoardContent } from './BoardContent.tsx';
import { BoardGridView } from './BoardGridView.tsx';
import './boards.css';
import { addPictures, boardPoint, chooseTool, exportPicture, itemOf, revealItem, wholeView } from './commands.ts';
import { EnlargedItem } from './EnlargedItem.tsx';
import { installGestures, itemAt } from './gestures.ts';
import { saveWidget } from './ItemView.tsx';
import type { WidgetComponent } from './items.ts';
import { onBoardKey, TOOLS, takesKeys } from './keys.ts';
import { selectionMenu } from './selection-menu.tsx';
import { type Board, createViewStore, type ViewStore } from './store.ts';

const MOST_ZOOM = 4;

export interface BoardCanvasProps {
  set: string;
  path: string;
  title: string;
  /** Stands first in the bar above the board. */
  heading: ReactNode;
  hidden: boolean;
  /** An item to select and show; a new `nonce` shows it again. */
  reveal?: { id?: string; nonce: number };
  Widget: WidgetComponent;
  /** The type of drag data that `onDropOutput` takes. */
  dragType: string;
  onDropOutput: (id: string, at: BoardPoint) => void;
  onOpenFile: (path: string) => void;
  /** Lies over the board. */
  children?: ReactNode;
}

export default function BoardCanvas(props: BoardCanvasProps) {
  // A problem replaces the board only while there is no document. Once there is one, the board
  // stays and `Canvas` shows the problem over it.
  const [doc, update, problem] = useInkDoc(props.set, props.path, parseInkCanvas);
  if (doc) return <Canvas {...props} {...{ doc, update, problem }} />;
  return problem ? <InkProblem problem={problem} /> : <PaneWaiting />;
}

/** The pen is the window's handwriting: it is on while this tool is chosen, and ending it ends the tool. */
function usePen(view: ViewStore, hidden: boolean): boolean {
  const chosen = useStore(view, ({ tool }) => tool === 'pen');
  const active = useInkStore((ink) => ink.active);
  useEffect(() => {
    // The handwriting must already be active when the pen is chosen, or this puts the tool
    // straight back to 'select'. Hiding the board ends the pen too.
    if (chosen && (hidden || !active)) view.setState({ tool: 'select' });
  }, [view, chosen, hidden, active]);
  // The cleanup runs when another tool is chosen and also when the board is unmounted, so the
  // handwriting doesn't stay on without its tool.
  useEffect(() => (chosen ? () => setInkActive(false) : undefined), [chosen]);
  return chosen;
}

function Canvas(props: BoardCanvasProps & { doc: BoardDoc; update: UpdateInk<BoardDoc>; problem: string | null }) {
  const { set, title, doc, hidden, reveal, Widget, dragType } = props;
  const stage = useRef<HTMLDivElement>(null);
  const world = useRef<HTMLDivElement>(null);
  // The `Board` outlives many renders. Its functions read the props through this ref; with the
  // props of the render that made it, they would go on using an old document.
  const latest = useRef(props);
  latest.current = props;
  const [view] = useState(createViewStore);
  const [board, setBoard] = useState<Board>();
  const [menu, setMenu] = useState<BoardPoint | null>(null);
  const tool = useStore(view, (state) => state.tool);
  const spaceHeld = useStore(view, (state) => state.spaceHeld);
  const grid = useStore(view, (state) => state.grid);
  const isTyping = useStore(view, (state) => state.editing !== null);
  // An id counts only while the document has an item for it, so a selection of removed items
  // leaves the menu button disabled.
  const hasSelection = useStore(view, ({ selection }) => doc.items?.some(({ id }) => selection.includes(id)));
  const enlarged = useStore(view, (state) => doc.items?.find(({ id }) => id === state.enlarged));
  const isEmpty = useMemo(() => contentBox(doc) === null, [doc]);
  const writes = usePen(view, hidden);

  // A layout effect, because the elements exist by then and the render with the `Board` still
  // comes before the browser paints. A new `set` makes a new `Board` and camera, while the view
  // store stays.
  useLayoutEffect(() => {
    const made: Board = {
      set,
      view,
      camera: new Camera(stage.current!, world.current!, MOST_ZOOM),
      doc: () => latest.current.doc,
      update: (change, label) => latest.current.update(change, label),
      openFile: (path) => latest.current.onOpenFile(path),
    };
    // Set before the board is handed to React, so its content first appears with everything in
    // view.
    made.camera.set(wholeView(made));
    setBoard(made);
    const endGestures = installGestures(made);
    // A paste goes to the body while no field has the focus.
    const paste = ({ clipboardData }: ClipboardEvent) => {
      const focused = document.activeElement;
      // The listener hears pastes from the entire window, so only those count that come while the
      // focus is on the stage or in it, and not in something that takes keys itself.
      if (stage.current?.contains(focused) && !takesKeys(focused))
        void addPictures(made, [...(clipboardData?.files ?? [])]);
    };
    document.addEventListener('paste', paste);
    return () => {
      document.removeEventListener('paste', paste);
      endGestures();
      made.camera.stop();
    };
  }, [set, view]);

  const revealed = useRef<number>(undefined);
  useEffect(() => {
    // Each nonce is acted on once. Without this, every edit of the document would bring the item
    // back into view, as `doc` is among the dependencies.
    if (!board || hidden || !reveal || revealed.current === reveal.nonce) return;
    const item = doc.items?.find(({ id }) => id === reveal.id);
    // The item may not be in the document yet. The nonce isn't recorded, so the next change of
    // `doc` tries again. Without an id, the request only moves the focus to the board.
    if (reveal.id && !item) return;
    revealed.current = reveal.nonce;
    if (item) revealItem(board, item);
    if (mayTakeFocus()) stage.current?.focus({ preventScroll: true });
  }, [board, hidden, reveal, doc]);

  const onDragOver = (event: DragEvent) => {
    // Browsers allow a drop only where `dragover` is cancelled. During the drag, only the types
    // can be read and not the data, so the decision rests on them.
    if (event.dataTransfer.types.some((type) => type === dragType || type === 'Files')) event.preventDefault();
  };
  const onDrop = (event: DragEvent) => {
    if (!board || takesKeys(event.target)) return;
    event.preventDefault();
    event.stopPropagation();
    // `getData` gives an empty string if the drag has no such data; then the drop is taken as
    // files.
    const output = event.dataTransfer.getData(dragType);
    if (output) props.onDropOutput(output, boardPoint(board, event));
    else void addPictures(board, [...event.dataTransfer.files], boardPoint(board, event));
  };
  const onContextMenu = (event: MouseEvent) => {
    // Over empty ground or something that takes keys, the browser's own menu stays.
    const item = board && !takesKeys(event.target) && itemAt(board, event);
    if (!item) return;
    event.preventDefault();
    // A click on one of several selected items keeps them all for the menu; a click on any other
    // item selects that one alone.
    if (!view.getState().selection.includes(item.id)) view.setState({ selection: [item.id] });
    setMenu({ x: event.clientX, y: event.clientY });
  };
  // Also called on blur: if the focus leaves while the space bar is down, its `keyup` goes
  // elsewhere and the hand would stay.
  const releaseSpace = () => view.setState({ spaceHeld: false });

  return (
    <>
      <div className="pane-toolbar">
        {props.heading}
        <IconButton
          label={tx('选中的内容')}
          disabled={!hasSelection}
          aria-haspopup="menu"
          onClick={({ currentTarget }) => {
            const { left, bottom } = currentTarget.getBoundingClientRect();
            setMenu({ x: left, y: bottom + 4 });
          }}
        >
          <Ellipsis size={16} aria-hidden />
        </IconButton>
        <IconButton
          label={tx('网格视图')}
          pressed={grid}
          disabled={isEmpty && !grid}
          onClick={() => view.setState({ grid: !grid })}
        >
          <LayoutGrid size={15} aria-hidden />
        </IconButton>
        <IconButton label={tx('导出 PNG')} disabled={isEmpty} onClick={() => board && void exportPicture(board, title)}>
          <ImageDown size={15} aria-hidden />
        </IconButton>
      </div>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: it hears the keys of the surface and its tools */}
      <div className="board" onKeyDown={(event) => board && onBoardKey(board, event)}>
        <div
          ref={stage}
          className="board-stage"
          role="application"
          aria-label={title}
          // biome-ignore lint/a11y/noNoninteractiveTabindex: the surface takes keys
          tabIndex={0}
          data-tool={spaceHeld ? 'hand' : tool}
          onKeyUp={({ key }) => key === ' ' && releaseSpace()}
          onBlur={releaseSpace}
          {...{ onDragOver, onDrop, onContextMenu }}
        >
          <div ref={world} className="board-world">
            {board && <BoardContent {...{ board, doc, stage, world, Widget }} />}
          </div>
        </div>
        {isEmpty && !isTyping && <p className="board-empty">{tx('白板上还什么都没有')}</p>}
        <div className="board-tools board-float" role="toolbar" aria-label={tx('白板工具')} inert={grid}>
          {TOOLS.map(({ tool: name, key, Icon, label }) => (
            <IconButton
              key={name}
              label={tx('{t}（{k}）', { t: label(), k: key })}
              pressed={name === tool}
              onClick={() => board && chooseTool(board, name)}
            >
              <Icon size={16} aria-hidden />
            </IconButton>
          ))}
        </div>
        {writes ? (
          <InkTools />
        ) : (
          board && !grid && <ZoomBar camera={board.camera} onShowAll={() => board.camera.glideTo(wholeView(board))} />
        )}
        {board && grid && (
          <BoardGridView
            items={doc.items ?? []}
            set={set}
            onPick={(id) => {
              // The id comes from `doc.items`, which the grid lists, so the item is expected to
              // exist.
              revealItem(board, itemOf(board, id)!);
              stage.current?.focus({ preventScroll: true });
            }}
          />
        )}
        {props.children}
        <InkProblem problem={props.problem} />
      </div>
      {board && menu && <PopupMenu {...menu} items={selectionMenu(board)} onClose={() => setMenu(null)} />}
      {board && enlarged && !hidden && (
        <EnlargedItem
          it={enlarged}
          set={set}
          Widget={Widget}
          onClose={() => view.setState({ enlarged: null })}
          onWidgetSave={(id, snap) => {
            // Marking the item keeps `BoardContent` from running its small page while the large
            // view is open. Closing that view clears the mark, and the page starts again from what
            // was saved.
            saveWidget(board, id, snap);
            view.setState({ outdated: id });
          }}
        />
      )}
    </>
  );
}
