/*
 * Draws board items, in a still form and in one that can be edited and run. Both place the item by
 * its rectangle, colour it through a CSS variable and use Face for whatever is neither typed in
 * nor running. ItemView adds the editor and the live widget; words and snapshots go to the
 * document through board.update, while what is edited or enlarged is kept in board.view.
 */
import { tx } from '@lumivane/core/i18n';
import type { BoardItem } from '@lumivane/core/ink';
import { ImageOff, Maximize2 } from 'lucide-react';
import { type CSSProperties, memo } from 'react';
import { useAssetUrl } from '../../frame/app/index.ts';
import { ErrorBoundary, IconButton } from '../../kit/controls/index.ts';
import { INK_UNITS } from '../reading/index.ts';
import { BoardTextEditor } from './BoardTextEditor.tsx';
import { withData, withWords } from './edits.ts';
import {
  colorVariable,
  displayName,
  field,
  hasHead,
  isLive,
  placeStyle,
  type WidgetComponent,
  type WidgetRecord,
  widgetOf,
  wordsField,
} from './items.ts';
import { SHAPE_FILL, SHAPE_STROKE, shapePaths } from './shapes.ts';
import type { Board } from './store.ts';
import { thumbnailOf, useThumbnails } from './thumbnails.ts';

/**
 * The cast is needed because CSSProperties knows no custom properties.
 */
export const colorStyle = (item: BoardItem) => ({ '--item-color': `var(${colorVariable(item)})` }) as CSSProperties;

/**
 * The snapshot is merged into the item's data, so fields that it lacks stay as they are.
 */
export const saveWidget = ({ update }: Board, id: string, snap: WidgetRecord): void =>
  update((doc) => withData(doc, [id], { ...snap }), tx('改白板上的组件'));

/**
 * The outline is drawn twice. The second, transparent stroke is 18 wide and gives a thin line a
 * broader band to press. A fill needs both a closed path and the item's own wish for one.
 */
export function ShapeView({ it }: { it: BoardItem }) {
  const { outline, closed, head } = shapePaths(it);
  return (
    <svg className="board-shape-drawing" strokeWidth={SHAPE_STROKE} aria-hidden>
      <path d={outline} fill={closed && it.data.fill ? 'currentColor' : 'none'} fillOpacity={SHAPE_FILL} />
      {head && <path d={head} fill="currentColor" />}
      <path d={outline} fill="none" stroke="transparent" strokeWidth={18} />
    </svg>
  );
}

/**
 * Without a URL an icon stands in, labelled with the same name as the picture would be.
 */
export function ItemPicture({ it, set }: { it: BoardItem; set: string }) {
  const url = useAssetUrl(set, field(it, 'src'));
  if (url) return <img className="board-picture" src={url} alt={displayName(it)} draggable={false} />;
  return <ImageOff className="board-no-picture" aria-label={displayName(it)} />;
}

function Still({ it }: { it: BoardItem }) {
  const url = useThumbnails((all) => thumbnailOf(it, all));
  return url ? (
    <img className="board-picture" src={url} alt="" draggable={false} />
  ) : (
    <p className="board-fallback">{field(it, 'fallback')}</p>
  );
}

/** What an item shows while nobody types in it and nothing runs in it. */
function Face({ it, set }: { it: BoardItem; set: string }) {
  const { kind } = it;
  if (kind === 'sticky' || kind === 'text') return <p className="board-words">{field(it, 'text')}</p>;
  if (kind === 'shape') return <ShapeView it={it} />;
  if (kind === 'image') return <ItemPicture it={it} set={set} />;
  if (isLive(it)) return <Still it={it} />;
  // A kind that no case above knows yields false, which React draws as nothing.
  return (
    kind === 'file' && (
      <p className="board-file">
        <b>{displayName(it)}</b>
        <small>{field(it, 'path')}</small>
      </p>
    )
  );
}

/**
 * Being memoised, an item is drawn again only when its object or the set is another one, so edits
 * must replace a changed item and not mutate it.
 */
export const StillItem = memo(function StillItem({ it, set }: { it: BoardItem; set: string }) {
  return (
    <div className="board-item" data-kind={it.kind} style={{ ...placeStyle(it), ...colorStyle(it) }}>
      {hasHead(it) && (
        <div className="board-head">
          <span>{displayName(it)}</span>
        </div>
      )}
      <Face it={it} set={set} />
    </div>
  );
});

interface ItemViewProps {
  it: BoardItem;
  board: Board;
  /** Its place in the stacking order. */
  rank: number;
  selected: boolean;
  /** Too small on the screen for a title. */
  headless: boolean;
  /** The item as it was when typing in it began, or when the typing last rested. */
  edited?: BoardItem;
  /** Given while a widget or web page is to run; else a still picture stands for it. */
  Widget?: WidgetComponent;
  /** What runs in it takes the pointer and the wheel. */
  interactive: boolean;
}

/**
 * An item with a head is typed in there, others where their Face would be. A headless item gets
 * its head back while selected, and with it the place for the editor.
 */
export const ItemView = memo(function ItemView({
  it,
  board,
  rank,
  selected,
  headless,
  edited,
  Widget,
  interactive,
}: ItemViewProps) {
  const { kind, id } = it;
  const enlarge = () => board.view.setState({ enlarged: id });
  // Saves the words, then moves `editing` on: to null when the edit is done, or to a copy with the
  // saved text when it rests. That copy is the base of the next merge, so words already saved
  // don't count as newly typed. If another edit has begun meanwhile, the comparison leaves it
  // alone. The height comes in pixels and is stored in board units.
  const write = (from: BoardItem, text: string, height: number, next: BoardItem | null) => {
    board.update((doc) => withWords(doc, from, text, height / INK_UNITS), tx('在白板上写字'));
    board.view.setState(({ editing }) => ({ editing: editing === from ? next : editing }));
  };
  // `initial` only seeds the field, so the new `edited` after each rest disturbs neither text nor
  // caret. An item given as `edited` must be of a kind that has a words field.
  const editor = edited && (
    <BoardTextEditor
      initial={field(edited, wordsField(edited)!)}
      oneLine={kind === 'frame'}
      onDone={(text, height) => write(edited, text, height, null)}
      onRest={(text, height) =>
        write(edited, text, height, { ...edited, data: { ...edited.data, [wordsField(edited)!]: text } })
      }
    />
  );
  // The id in data-item is what itemAt looks for on a press. A widget that isn't interactive is
  // inert, so the press lands on the item around it and can move it.
  return (
    <div
      className="board-item"
      data-item={id}
      data-kind={kind}
      data-selected={selected || undefined}
      style={{ ...placeStyle(it), ...colorStyle(it), zIndex: rank }}
    >
      {hasHead(it) && (!headless || selected) && (
        <div className="board-head">
          {editor || <span>{displayName(it)}</span>}
          {isLive(it) && (
            <IconButton label={tx('放大查看')} tabIndex={selected ? 0 : -1} onClick={enlarge}>
              <Maximize2 aria-hidden />
            </IconButton>
          )}
        </div>
      )}
      {isLive(it) && Widget ? (
        <div className="board-live nowheel" inert={!interactive}>
          <ErrorBoundary label={displayName(it)}>
            <Widget
              snap={widgetOf(it)}
              onSave={(snap) => {
                // As it gives way to what was changed in its large view, its own state is the older one.
                if (board.view.getState().outdated !== id) saveWidget(board, id, snap);
              }}
              onEnlarge={enlarge}
            />
          </ErrorBoundary>
        </div>
      ) : (
        (!hasHead(it) && editor) || <Face it={it} set={board.set} />
      )}
    </div>
  );
});
