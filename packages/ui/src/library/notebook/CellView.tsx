/*
 * Shows one notebook cell: a markdown cell as typeset text until it is opened, any other cell in
 * the editor, with outputs below code. Everything the user does goes out through `actions` with
 * the cell's id; the cell, its selection and its place in the queue come back as props. Focus is
 * handed over through the shared `actions.focusMe` ref, which the shown text takes up here and the
 * editor is given as well. Outputs are built as DOM nodes outside React and swapped in whole
 * whenever they change.
 */
import { tx } from '@lumivane/core/i18n';
import { tailOf } from '@lumivane/core/text';
import { ArrowDown, ArrowUp, Check, Code, PencilLine, Play, Trash2, Type } from 'lucide-react';
import { type KeyboardEvent, memo, useEffect, useLayoutEffect, useRef } from 'react';
import { IconButton } from '../../kit/controls/index.ts';
import { MarkdownView } from '../../text/markdown/index.ts';
import { divideTables } from '../documents/index.ts';
import { useWebPictures } from '../reading/index.ts';
import { showHtml } from '../source-editing/index.ts';
import type { CellActions } from './cell-actions.ts';
import { NotebookCellEditor } from './cell-editor.tsx';
import { joined, type NotebookCell, type OutputFile } from './notebook-file.ts';
import { markdownOf, notebookOutputHtml } from './notebook-html.ts';

interface CellViewProps {
  cell: NotebookCell;
  set: string;
  language?: string;
  actions: CellActions;
  canRun: boolean;
  isSelected: boolean;
  /** A markdown cell shows its source. */
  isOpened: boolean;
  /** It runs, or waits for its turn. */
  isQueued: boolean;
}

/** One cell in the editor, with its outputs and its buttons. */
export const CellView = memo(function CellView(props: CellViewProps) {
  const { cell, language, actions, isSelected, isOpened, isQueued } = props;
  const { id, cell_type } = cell;
  const isMarkdown = cell_type === 'markdown';
  // An unknown cell type counts as code here and gets a prompt and outputs. The buttons below test
  // for `code` itself, so such a cell gets no run button.
  const isCode = !isMarkdown && cell_type !== 'raw';
  const frame = useRef<HTMLDivElement>(null);
  useEffect(() => {
    // A cell under the pointer stays where it is, since scrolling on a click would move it away
    // from under the mouse. Selection by keyboard or button still brings the cell into view, and
    // `nearest` moves nothing that is already fully visible.
    if (isSelected && !frame.current?.matches(':hover')) frame.current?.scrollIntoView({ block: 'nearest' });
  }, [isSelected]);
  return (
    <div ref={frame} className={isSelected ? 'nb-edit-cell selected' : 'nb-edit-cell'} aria-busy={isQueued}>
      <div className="nb-prompt">{isCode && `[${isQueued ? '*' : (cell.execution_count ?? ' ')}]`}</div>
      <div className="nb-body">
        {isMarkdown && !isOpened ? (
          <ShownMarkdown {...props} />
        ) : (
          <NotebookCellEditor
            cell={cell}
            language={language}
            selected={isSelected}
            editingMd={isMarkdown}
            focusMe={actions.focusMe}
            onSource={(text) => actions.write(id, text)}
            onSelect={() => actions.select(id)}
            onRun={() => actions.run(id)}
            onRunAdvance={(inserts) => actions.runAndAdvance(id, inserts)}
          />
        )}
        {isCode && cell.outputs.length > 0 && (
          <div className="nb-outputs md">
            {cell.outputs.map((output, index) => (
              <Output key={index} output={output} isGrowing={isQueued} />
            ))}
          </div>
        )}
      </div>
      <CellButtons {...props} />
    </div>
  );
});

function ShownMarkdown({ cell, set, actions }: CellViewProps) {
  const { id } = cell;
  const { held } = useWebPictures();
  const box = useRef<HTMLDivElement>(null);
  // This has no dependency list on purpose: setting a ref causes no render and could not be listed
  // as a change, so each render checks whether the focus is meant for this cell. The request is
  // cleared before focusing, because focusing calls `select` and may render again.
  useEffect(() => {
    if (actions.focusMe.current !== id) return;
    actions.focusMe.current = null;
    box.current?.focus();
  });
  const onKeyDown = (event: KeyboardEvent) => {
    // Key presses bubble up from links and other elements inside the text. Only Enter on the box
    // itself counts, so Enter on a link still follows the link.
    if (event.key !== 'Enter' || event.target !== event.currentTarget) return;
    event.preventDefault();
    event.stopPropagation();
    // Shift+Enter runs and advances; Alt+Enter does the same but passes `true` for `inserts`, also
    // when Shift is held. Plain Enter opens the source.
    if (event.shiftKey || event.altKey) actions.runAndAdvance(id, event.altKey);
    else actions.open(id);
  };
  return (
    // biome-ignore lint/a11y: Enter opens it as a double click does
    <div
      ref={box}
      className="nb-shown"
      // biome-ignore lint/a11y/noNoninteractiveTabindex: as above
      tabIndex={0}
      onFocus={() => actions.select(id)}
      onDoubleClick={() => actions.open(id)}
      onKeyDown={onKeyDown}
    >
      {cell.source.trim() ? (
        <MarkdownView text={markdownOf(cell)} set={set} webImages={!held} />
      ) : (
        <span className="nb-hint">{tx('双击写文字')}</span>
      )}
    </div>
  );
}

/** How much of a printed text is shown while more is coming, in characters. */
const GROWING_TAIL = 4000;

const Output = memo(function Output({ output, isGrowing }: { output: OutputFile; isGrowing: boolean }) {
  const box = useRef<HTMLDivElement>(null);
  const { held, onHeld } = useWebPictures();
  // A layout effect swaps the content before the browser paints, so neither an empty box nor a
  // jump in the scroll position shows. The scroll position has to be measured before the swap, as
  // the new content changes `scrollHeight`. A finished output that is drawn for the first time has
  // no child nodes yet and therefore starts at its top.
  useLayoutEffect(() => {
    const element = box.current;
    if (!element) return;
    // Text that grows is followed, unless the user has scrolled back in it.
    const follows =
      (isGrowing || element.hasChildNodes()) && element.scrollTop + element.clientHeight >= element.scrollHeight - 4;
    // Each new piece of output rebuilds the whole box, so a long text would cost more with every
    // piece. Of 10,000 characters about the last 4,000 show while the cell is queued; when
    // `isGrowing` turns false the effect runs again with the full text.
    const shown = isGrowing ? { ...output, text: tailOf(joined(output.text), GROWING_TAIL) } : output;
    const content = showHtml(notebookOutputHtml(shown), held ? onHeld : undefined);
    divideTables(content);
    element.replaceChildren(content);
    if (follows) element.scrollTop = element.scrollHeight;
  }, [output, isGrowing, held, onHeld]);
  return <div ref={box} className={output.output_type === 'stream' ? 'nb-output nb-scrolls' : 'nb-output'} />;
});

function CellButtons({ cell: { id, cell_type }, actions, canRun, isOpened }: CellViewProps) {
  const isCode = cell_type === 'code';
  // Entries that do not apply are `false` and are skipped when drawn. A raw cell gets neither of
  // the first two, only moving, changing to code and deleting. The label doubles as the React key,
  // so labels must differ within one cell.
  const buttons = [
    isCode && canRun && { label: tx('运行这个单元格'), Icon: Play, act: () => actions.run(id) },
    cell_type === 'markdown' &&
      (isOpened
        ? { label: tx('显示排版效果'), Icon: Check, act: () => actions.run(id) }
        : { label: tx('编辑这个单元格'), Icon: PencilLine, act: () => actions.open(id) }),
    { label: tx('上移'), Icon: ArrowUp, act: () => actions.move(id, -1) },
    { label: tx('下移'), Icon: ArrowDown, act: () => actions.move(id, 1) },
    isCode
      ? { label: tx('改为文字单元格'), Icon: Type, act: () => actions.setType(id, 'markdown') }
      : { label: tx('改为代码单元格'), Icon: Code, act: () => actions.setType(id, 'code') },
    { label: tx('删除单元格'), Icon: Trash2, act: () => actions.remove(id) },
  ];
  return (
    <div className="nb-buttons">
      {buttons.map(
        (button) =>
          button && (
            <IconButton key={button.label} label={button.label} onClick={button.act}>
              <button.Icon size={14} aria-hidden />
            </IconButton>
          ),
      )}
    </div>
  );
}
