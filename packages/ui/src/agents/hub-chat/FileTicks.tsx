/*
 * Shows files as a list of checkboxes with one choice for all of them on top. rowsOf decides which
 * files share a folder row, and each row ends in a Tick for one or several paths. The selection
 * belongs to the caller: ticks pass up paths with the wanted state through onChange and are
 * redrawn from chosen.
 */
import type { PlanFile } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { type ReactNode, useState } from 'react';
import { Caret, Choice } from '../thread/index.ts';

/** With fewer files each has a row of its own. */
const FOLDS_FROM = 12;
/**
 * Both limits must be met. Of 13 files, six in src/ are folded while four in docs/ keep their own
 * rows; of 11 files none are folded.
 */
const FOLDER_FROM = 5;

interface Ticks {
  chosen: ReadonlySet<string>;
  onChange(paths: string[], on: boolean): void;
}

/**
 * Ticked only if all its paths are chosen. A click on a partly chosen folder therefore chooses the
 * rest, and the next click clears it.
 */
function Tick({ label, paths, chosen, onChange }: Ticks & { label: string; paths: string[] }) {
  const count = paths.filter((path) => chosen.has(path)).length;
  const isWhole = count === paths.length;
  return (
    <input
      type="checkbox"
      aria-label={label}
      checked={isWhole}
      ref={(box) => {
        // HTML has no attribute for the mixed state, so it is set on the element. The inline ref
        // is a new function at each render, so React calls it again and the state stays current.
        if (box) box.indeterminate = count > 0 && !isWhole;
      }}
      onChange={() => onChange(paths, !isWhole)}
    />
  );
}

function FileRow({ file: { path, status }, ...ticks }: Ticks & { file: PlanFile }) {
  return (
    <li title={path}>
      <Tick label={path} paths={[path]} {...ticks} />
      <span>{path}</span>
      {status === 'D' && <span className="chat-tag">{tx('将删除')}</span>}
    </li>
  );
}

function FolderRow({ name, files, ...ticks }: Ticks & { name: string; files: PlanFile[] }) {
  const [open, setOpen] = useState(false);
  return (
    <>
      <li>
        <Tick label={name} paths={files.map(({ path }) => path)} {...ticks} />
        <button type="button" className="hub-folder" aria-expanded={open} onClick={() => setOpen(!open)}>
          <Caret />
          {name}
        </button>
        <span className="chat-tag">{tx('{n} 个文件', { n: files.length })}</span>
      </li>
      {open && files.map((file) => <FileRow key={file.path} file={file} {...ticks} />)}
    </>
  );
}

/** Of many files, those in one folder share a row that can be opened. */
function rowsOf(files: PlanFile[], ticks: Ticks): ReactNode {
  // Groups by the first path segment alone: "src/a/b.ts" falls under "src/". A path without a
  // slash gives '', which is never folded.
  const folders = Map.groupBy(files, ({ path }) => path.slice(0, path.indexOf('/') + 1));
  const isFolded = (name: string) =>
    name !== '' && files.length >= FOLDS_FROM && folders.get(name)!.length >= FOLDER_FROM;
  return Array.from(folders, ([name, inside]) =>
    isFolded(name) ? (
      <FolderRow key={name} name={name} files={inside} {...ticks} />
    ) : (
      inside.map((file) => <FileRow key={file.path} file={file} {...ticks} />)
    ),
  );
}

/** Files that can be chosen one by one, by folders, or all at once. */
export function FileTicks({
  label,
  note,
  files,
  ...ticks
}: Ticks & { label: string; note: string; files: PlanFile[] }) {
  // Counted from the files shown, since chosen may also hold paths that aren't in this list.
  const count = files.filter(({ path }) => ticks.chosen.has(path)).length;
  if (files.length === 0) return null;
  return (
    <>
      <Choice
        label={label}
        note={note}
        checked={count === files.length}
        partly={count > 0 && count < files.length}
        onChange={() =>
          ticks.onChange(
            files.map(({ path }) => path),
            count < files.length,
          )
        }
      />
      <ul className="rewind-files hub-file-ticks">{rowsOf(files, ticks)}</ul>
    </>
  );
}
