/*
 * Draws the checkboxes of the rewind dialog, and below a box for files the list of those files.
 * The choices keep no state: the caller passes `checked` and hears of changes through `onChange`.
 * Each listed file is tagged if it was edited later, or if it did not exist before and will
 * therefore be deleted.
 */
import { tx } from '@lumivane/core/i18n';
import { ExactCode } from '../ExactText.tsx';
import { pathInProject } from '../paths.ts';
import type { Restorable } from './turn-files.ts';
import './turns.css';

export function Choice(props: {
  label: string;
  note: string;
  checked: boolean;
  /** Holds for some of what it stands for. */
  partly?: boolean;
  disabled?: boolean;
  onChange: (on: boolean) => void;
}) {
  const { label, note, partly = false, onChange, ...box } = props;
  return (
    <label className="rewind-choice">
      <input
        type="checkbox"
        {...box}
        ref={(input) => {
          // HTML has no attribute for this state, so it must be set on the element. The inline ref
          // is a new function on each render, so React runs it again and the state follows
          // `partly`.
          if (input) input.indeterminate = partly;
        }}
        onChange={(event) => onChange(event.target.checked)}
      />
      <span className="row-text">
        {label}
        <span className="row-note">{note}</span>
      </span>
    </label>
  );
}

interface FilesProps {
  files: Restorable['files'];
  root?: string;
  checked: boolean;
  onChange: (on: boolean) => void;
}

export function FilesChoice(props: FilesProps & { label: string; note: string }) {
  // The rest holds the label, note, `checked` and `onChange`, which go to the box unchanged.
  const { files, root, ...choice } = props;
  return (
    <>
      <Choice {...choice} disabled={files.length === 0} />
      {files.length > 0 && (
        <ul className="rewind-files" data-chosen={choice.checked}>
          {files.map(({ path, existed, edited }) => (
            <li key={path} title={path}>
              <span>
                <ExactCode text={pathInProject(root, path)} />
              </span>
              {edited && <span className="chat-tag">{tx('之后又改过')}</span>}
              {!existed && <span className="chat-tag">{tx('将删除')}</span>}
            </li>
          ))}
        </ul>
      )}
    </>
  );
}

export const OthersChoice = (props: FilesProps) => (
  <FilesChoice
    {...props}
    label={tx('也恢复不再显示的消息改过的文件')}
    note={tx('这些消息已经收回，或在别的分支上，但它们的改动还在。之后对这些文件的改动也会丢掉。')}
  />
);
