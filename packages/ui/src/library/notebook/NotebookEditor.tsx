/*
 * Joins three things into the notebook editor: the edited file, the runner that sends its cells to
 * a kernel, and the actions that change cells or start runs. Each has its own store, and the
 * component subscribes only to the parts it draws, then hands every cell its share as plain props.
 * Without a kernel the runner is undefined and cells can still be edited. The toolbar appears once
 * the notebook has loaded and its language is known.
 */
import './notebook.css';
import { tx } from '@lumivane/core/i18n';
import type { SourceEntry, Vault } from '@lumivane/core/library';
import { FastForward, Plus, Power, RotateCcw, Square, Type, Undo2 } from 'lucide-react';
import { useMemo } from 'react';
import { createStore, useStore } from 'zustand';
import { useAppStore } from '../../frame/app/index.ts';
import { IconButton } from '../../kit/controls/index.ts';
import { EditedSource, EditorFrame } from '../source-editing/index.ts';
import { CellView } from './CellView.tsx';
import { type CellActions, createCellActions } from './cell-actions.ts';
import { notebookFormat } from './edits.ts';
import type { Notebook } from './notebook-file.ts';
import { languageOf } from './notebook-html.ts';
import { Runner, type RunnerState } from './runner.ts';

/**
 * Stands in for the runner's store when there is no runner, because the `useStore` hook has to be
 * called on every render. It lives outside the component so that each render subscribes to the
 * same store.
 */
const noRuns = createStore<RunnerState>(() => ({ queue: [] }));

interface NotebookEditorProps {
  vault: Vault;
  source: SourceEntry;
  onDone: () => void;
}

/** The cells of a notebook, to edit and to run. */
export default function NotebookEditor({ vault, source: { set, path }, onDone }: NotebookEditorProps) {
  // The computer runs nothing for a phone.
  const kernels = useAppStore(({ platform }) => (platform?.viaRemote ? undefined : platform?.kernel));
  // `of` is called on every render and has to give the same object for the same source; otherwise
  // the memo below would make new actions each time.
  const edited = EditedSource.of(vault, set, path, notebookFormat);
  const runner = kernels && Runner.of(edited, kernels);
  // The actions go to every memoized cell and own the store read on the next line, so a new object
  // would render all cells again and switch that store.
  const actions = useMemo(() => createCellActions(edited, runner), [edited, runner]);
  const { selected, opened } = useStore(actions.store);
  const { queue, failure } = useStore(runner?.store ?? noRuns);
  // Undefined until the file has been read, which also keeps the toolbar hidden. Selecting only
  // the language spares this component a render from edits that leave it unchanged.
  const language = useStore(edited.store, ({ value }) => value && languageOf(value));
  const canRun = runner !== undefined && language === 'python';

  const tools = language && (
    <>
      <CellTools actions={actions} edited={edited} />
      {canRun && <KernelTools runner={runner} onRunAll={actions.runAll} />}
      {runner && !canRun && <span className="nb-kernel">{tx('只有 Python 笔记本能在这里运行')}</span>}
    </>
  );
  // React's `onBlur` bubbles, so the one handler on the list saves when focus leaves any field in
  // it, even for another cell. Cells get booleans rather than the selected id: a new selection
  // alone changes the props of just the cell that was left and the one that was entered.
  return (
    <EditorFrame source={edited} tools={tools} onDone={onDone}>
      {({ cells }) => (
        <>
          {failure && (
            <p className="nb-failure" role="alert">
              {failure}
            </p>
          )}
          {/* biome-ignore lint/a11y/noStaticElementInteractions: it only hears of the focus leaving its fields */}
          <div className="nb-cells" onBlur={actions.save}>
            {cells.map((cell) => (
              <CellView
                key={cell.id}
                cell={cell}
                set={set}
                language={language}
                actions={actions}
                canRun={canRun}
                isSelected={cell.id === selected}
                isOpened={cell.id === opened}
                isQueued={queue.includes(cell.id)}
              />
            ))}
          </div>
        </>
      )}
    </EditorFrame>
  );
}

function CellTools({ actions, edited }: { actions: CellActions; edited: EditedSource<Notebook> }) {
  // The value is not used, but the subscription is needed: `canRestore` is worked out again on
  // each render, and an edit may change its answer without touching the actions' own store.
  useStore(edited.store);
  const canRestore = useStore(actions.store, actions.canRestore);
  return (
    <>
      <IconButton label={tx('添加代码单元格')} onClick={() => actions.add('code')}>
        <Plus size={17} aria-hidden />
      </IconButton>
      <IconButton label={tx('添加文字单元格')} onClick={() => actions.add('markdown')}>
        <Type size={16} aria-hidden />
      </IconButton>
      <IconButton label={tx('恢复删除的单元格')} disabled={!canRestore} onClick={actions.restore}>
        <Undo2 size={16} aria-hidden />
      </IconButton>
    </>
  );
}

function KernelTools({ runner, onRunAll }: { runner: Runner; onRunAll: () => void }) {
  const { queue, version } = useStore(runner.store);
  // The version is empty until Python has started, so a queue without a version means it is still
  // starting. With an empty queue the status reads, for version `3`, `Python 3`, or nothing before
  // a start.
  const working = version ? tx('单元格运行中…') : tx('正在启动 Python…');
  return (
    <>
      <span className="nb-gap" />
      <IconButton label={tx('全部运行')} onClick={onRunAll}>
        <FastForward size={16} aria-hidden />
      </IconButton>
      <IconButton label={tx('中断运行')} onClick={() => runner.interrupt()}>
        <Square size={14} aria-hidden />
      </IconButton>
      <IconButton label={tx('重启内核（清空变量）')} onClick={() => runner.restart()}>
        <RotateCcw size={16} aria-hidden />
      </IconButton>
      <IconButton label={tx('关闭内核')} onClick={() => runner.shutdown()}>
        <Power size={16} aria-hidden />
      </IconButton>
      <span className="nb-kernel" role="status">
        {queue.length > 0 ? working : version && `Python ${version}`}
      </span>
    </>
  );
}
